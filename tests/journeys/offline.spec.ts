import { join } from "node:path"
import type { Page } from "playwright/test"
import { expect, signIn, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"

test.use({ serviceWorkers: "allow" })

const field = (page: Page) => page.getByRole("textbox", { name: "Сообщение" })
const list = (page: Page) => page.getByRole("log", { name: "Сообщения" })

async function say(page: Page, text: string) {
  await field(page).fill(text)
  await field(page).press("Enter")
}

test("installed and started without the service, the app has its chats, and what is written goes out later", async ({
  person,
  service,
  playwright,
  launchOptions,
  baseURL,
}) => {
  // It starts a browser of its own, twice.
  test.slow()
  const start = () => {
    const profile = join(service.folder, "browser")
    return playwright.chromium.launchPersistentContext(profile, { ...launchOptions, baseURL })
  }
  const { page: boris, user } = await person("Борис Ли")
  let browser = await start()
  const before = browser.pages()[0]!
  await signIn(before, await newPerson(service.origin, { name: "Анна Соколова" }))
  await before.evaluate((name) => dispatchEvent(new CustomEvent("vm:open-handle", { detail: name })), user.username)
  await say(before, "Увидимся в метро")
  await boris.getByText("Анна Соколова").click()
  await expect(list(before).getByTitle("Прочитано")).toBeVisible()
  await before.evaluate(() => navigator.serviceWorker.ready)
  const devTools = await browser.newCDPSession(before)
  expect(await devTools.send("Page.getInstallabilityErrors")).toEqual({ installabilityErrors: [] })
  await browser.close()

  await service.stop()
  browser = await start()
  const anna = browser.pages()[0]!
  await anna.goto("/")
  await anna.getByText("Борис Ли").click()
  await expect(list(anna).getByText("Увидимся в метро")).toBeVisible()
  await say(anna, "Я уже в тоннеле")
  await expect(list(anna).getByText("отправится само")).toBeVisible({ timeout: 40_000 })
  await service.startAgain()
  await expect(list(boris).getByText("Я уже в тоннеле")).toBeVisible({ timeout: 40_000 })
  await browser.close()
})
