import { test as base, expect, type Page } from "playwright/test"
import type { User } from "../../contract/user.ts"
import { newPerson } from "./people.ts"
import { openService, type TestService } from "./service.ts"

export interface Person {
  page: Page
  user: User
  login: string
  password: string
}

interface Fixtures {
  /** Each test has its own, with the built client: a page of any context finds it under "/". */
  service: TestService
  /** Somebody new, signed in, in a browser of their own: a phone's size, or a computer's. */
  person: (name: string, screen?: "phone" | "desktop") => Promise<Person>
}

/** The way in for somebody who has an account, in a browser that knows nobody. */
export async function signIn(page: Page, { login, password }: Pick<Person, "login" | "password">): Promise<void> {
  await page.goto("/")
  // Its offer would cover whatever a test does next.
  await page.evaluate(() => localStorage.setItem("vm_webpush_seen", "1"))
  await page.getByRole("button", { name: "Войти", exact: true }).first().click()
  await page.getByLabel("Логин").fill(login)
  await page.getByLabel("Пароль", { exact: true }).fill(password)
  await page.keyboard.press("Enter")
  // A busy machine takes its time to make the keys of a password.
  await expect(page.getByRole("heading", { name: "Чаты" })).toBeVisible({ timeout: 40_000 })
}

export const test = base.extend<Fixtures>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads from it what a fixture needs
  service: async ({}, use) => {
    const service = await openService({ siteDir: process.env.VM_SITE_DIR ?? "dist" })
    await use(service)
    await service.close()
  },
  baseURL: ({ service }, use) => use(service.origin),
  person: async ({ browser, service }, use) => {
    const pages: Page[] = []
    const errors: Error[] = []
    await use(async (name, screen = "phone") => {
      const { login, password, user } = await newPerson(service.origin, { name })
      const size = screen === "desktop" ? { viewport: { width: 1280, height: 800 } } : {}
      const page = await (await browser.newContext(size)).newPage()
      pages.push(page)
      page.on("pageerror", (error) => errors.push(error))
      await signIn(page, { login, password })
      return { page, user, login, password }
    })
    for (const page of pages) await page.context().close()
    expect(errors, "what nobody caught in the pages").toEqual([])
  },
})

export { expect }
