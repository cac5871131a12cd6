import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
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
  startBrowser,
}) => {
  const { page: boris, user } = await person("Борис Ли")
  const before = await startBrowser("anna")
  await signIn(before, await newPerson(service.origin, { name: "Анна Соколова" }))
  await raise(before, "vm:open-handle", user.username)
  await say(before, "Увидимся в метро")
  await boris.getByText("Анна Соколова").click()
  await expect(list(before).getByTitle("Прочитано")).toBeVisible()
  await before.evaluate(() => navigator.serviceWorker.ready)
  const devTools = await before.context().newCDPSession(before)
  expect(await devTools.send("Page.getInstallabilityErrors")).toEqual({ installabilityErrors: [] })
  await before.context().close()

  await service.stop()
  const anna = await startBrowser("anna")
  await anna.goto("/")
  await anna.getByText("Борис Ли").click()
  await expect(list(anna).getByText("Увидимся в метро")).toBeVisible()
  await say(anna, "Я уже в тоннеле")
  await expect(list(anna).getByText("отправится само")).toBeVisible({ timeout: 40_000 })
  await service.startAgain()
  await expect(list(boris).getByText("Я уже в тоннеле")).toBeVisible({ timeout: 40_000 })
})
