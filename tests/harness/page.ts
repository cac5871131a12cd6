import { join } from "node:path"
import { type BrowserContext, test as base, expect, type Page } from "playwright/test"
import { type Mirror, openMirror } from "../fakes/mirror.ts"
import { newPerson, type Person as Registered } from "./people.ts"
import { openService, type TestService } from "./service.ts"
import { enterScript, sites, writeStartPage } from "./sites.ts"

export interface Person extends Registered {
  page: Page
}

interface Options {
  /**
   * What a page of any context finds under "/": the built client, the shell with stand-ins for its areas, or the
   * session and one chat without any screen (`window.vm`, `window.talk`), which live on while the service is down.
   */
  screens: "all" | "stand-ins" | "none"
  /** How many addresses of the service the pages without screens know. */
  mirrorCount: number
  maxFileMb: number | undefined
}

interface Fixtures {
  siteDir: string
  /** Each test has its own. */
  service: TestService
  mirrors: Mirror[]
  /** Somebody new, signed in, in a browser of their own: a phone's size, or a computer's. */
  person: (name: string, screen?: "phone" | "desktop") => Promise<Person>
  /** A browser that keeps its storage under that name: closed and started again, it is the same one. */
  startBrowser: (name: string) => Promise<Page>
}

/** Keys are derived before, and another device may have to allow it. */
const atHome = (page: Page) => expect(page.getByRole("heading", { name: "Чаты" })).toBeVisible({ timeout: 120_000 })
export const connected = (page: Page) => page.waitForFunction(() => window.vm?.app().ready && window.vm.app().connected)

declare global {
  interface Window {
    /** What toasts and other marks that go by themselves have said since the page was loaded. */
    said?: Set<string>
  }
}

const keepWords = (page: Page) =>
  page.addInitScript(() => {
    const said = new Set<string>()
    window.said = said
    const look = () => {
      for (const { textContent } of document.querySelectorAll("[role=status]"))
        said.add((textContent ?? "").replace(/\s+/g, " "))
    }
    new MutationObserver(look).observe(document, { childList: true, characterData: true, subtree: true })
  })

/** For what goes by itself: a busy machine looks too seldom to see it. */
export const hasSaid = (page: Page, text: string | RegExp) =>
  expect.poll(() => page.evaluate(() => [...(window.said ?? [])].join("\n"))).toMatch(text)

type Login = Pick<Person, "login" | "password">

/** The sign-in form, for somebody who has an account, in a browser that knows nobody. */
export async function signIn(page: Page, person: Login): Promise<void> {
  await keepWords(page)
  await fillSignIn(page, person)
}

/** The same in a page that nothing was put into. */
export async function fillSignIn(page: Page, { login, password }: Login): Promise<void> {
  await page.goto("/")
  // Its offer would cover whatever a test does next.
  await page.evaluate(() => localStorage.setItem("vm_webpush_seen", "1"))
  await page.getByRole("button", { name: "Войти", exact: true }).first().click()
  await page.getByLabel("Логин").fill(login)
  await page.getByLabel("Пароль", { exact: true }).fill(password)
  await page.keyboard.press("Enter")
  await atHome(page)
}

/** What the form leaves behind, in half the time. */
export async function enter(page: Page, { tokens, identity }: Registered): Promise<void> {
  await keepWords(page)
  const script = (await enterScript()).replaceAll("</script", "<\\/script")
  const start = { contentType: "text/html", body: `<!doctype html><script type="module">${script}</script>` }
  await page.route("/enter", (route) => route.fulfill(start))
  await page.goto("/enter")
  await page.evaluate(
    async ([tokens, identity]) => {
      for (const name of ["vm_webpush_seen", "vm_welcome_seen"]) localStorage.setItem(name, "1")
      await window.startSession(tokens, identity)
    },
    [tokens, identity.priv] as const,
  )
  await page.unroute("/enter")
  await page.goto("/")
}

/** Another tab beside this page. */
export async function openTab(beside: Page): Promise<Page> {
  const page = await beside.context().newPage()
  await page.goto("/")
  return page
}

export async function openSettings(page: Page): Promise<void> {
  await page.getByRole("navigation").getByRole("button", { name: "Настройки" }).click()
  await expect(page.getByRole("heading", { name: "Настройки" })).toBeVisible()
}

export async function setPin({ page }: { page: Page }, pin: string): Promise<void> {
  await openSettings(page)
  await page.getByRole("switch", { name: "PIN-код на вход" }).click()
  await page.keyboard.type(pin + pin)
  await hasSaid(page, "PIN включён")
}

/** Has the PIN stand before the app. */
export async function lockApp(page: Page): Promise<void> {
  for (const state of ["hidden", "visible"]) {
    await page.evaluate((state) => {
      Object.defineProperty(document, "visibilityState", { value: state, configurable: true })
      document.dispatchEvent(new Event("visibilitychange"))
    }, state)
  }
  await expect(page.getByText("Введите PIN-код")).toBeVisible()
}

/** PIN "1234", asked for as soon as the page was out of sight. */
export async function lockAtOnce(person: { page: Page }): Promise<void> {
  const { page } = person
  await setPin(person, "1234")
  await page.getByLabel("Автоблокировка").selectOption("0")
  // Stored.
  await expect(page.getByLabel("Автоблокировка")).toHaveValue("0")
  await page.getByRole("navigation").getByRole("button", { name: "Чаты" }).click()
}

/** The next thing that the page sends there arrives, and it never learns so. */
export async function loseAnswer(page: Page, url: string | RegExp): Promise<void> {
  let isLost = false
  await page.route(url, async (route) => {
    if (isLost || route.request().method() === "GET") return route.fallback()
    isLost = true
    await route.fetch()
    await route.abort()
  })
}

/** The next payment there is made, whatever is asked before, and the page never learns so. */
export async function losePaid(page: Page, url: string): Promise<void> {
  let isLost = false
  await page.route(url, async (route) => {
    const response = await route.fetch()
    if (isLost || !response.ok()) return route.fulfill({ response })
    isLost = true
    await route.abort()
  })
}

export const test = base.extend<Options & Fixtures>({
  screens: ["all", { option: true }],
  mirrorCount: [1, { option: true }],
  maxFileMb: [undefined, { option: true }],
  siteDir: async ({ screens }, use) => use(screens === "all" ? process.env.VM_SITE_DIR! : await sites[screens]()),
  service: async ({ siteDir, maxFileMb }, use) => {
    const service = await openService({ siteDir, maxFileMb })
    await use(service)
    await service.close()
  },
  mirrors: async ({ service, mirrorCount }, use) => {
    const port = Number(new URL(service.origin).port)
    const mirrors = await Promise.all(Array.from({ length: mirrorCount }, () => openMirror(port)))
    await use(mirrors)
    await Promise.all(mirrors.map((mirror) => mirror.down()))
  },
  baseURL: async ({ screens, siteDir, service, mirrors }, use) => {
    if (screens !== "none") return use(service.origin)
    const origins = mirrors.map(({ origin }) => origin)
    writeStartPage(siteDir, origins)
    // Only its files are used: the pages ask the service that the test has in its hands.
    const host = await openService({ siteDir })
    await use(host.origin)
    await host.close()
  },
  person: async ({ browser, screens, service }, use) => {
    const pages: Page[] = []
    const errors: Error[] = []
    await use(async (name, screen = "phone") => {
      const someone = await newPerson(service.origin, { name })
      const size = screen === "desktop" ? { viewport: { width: 1280, height: 800 } } : {}
      const page = await (await browser.newContext(size)).newPage()
      pages.push(page)
      page.on("pageerror", (error) => errors.push(error))
      await enter(page, someone)
      await (screens === "none" ? connected : atHome)(page)
      return { ...someone, page }
    })
    for (const page of pages) await page.context().close()
    expect(errors, "what nobody caught in the pages").toEqual([])
  },
  page: async ({ page }, use) => {
    await keepWords(page)
    await use(page)
  },
  startBrowser: async ({ playwright, service }, use) => {
    const started: BrowserContext[] = []
    await use(async (name) => {
      const browser = await playwright.chromium.launchPersistentContext(join(service.folder, name))
      started.push(browser)
      return browser.pages()[0]!
    })
    for (const browser of started) await browser.close()
  },
})

export { expect }
