import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, signIn, test } from "../harness/page.ts"

const field = (page: Page) => page.getByRole("textbox", { name: "Сообщение" })
const rows = (page: Page) => page.getByRole("log", { name: "Сообщения" }).locator("[id^=msg-]")

test("a page that goes with the press loses no word, and none comes twice", async ({ browser, baseURL, person }) => {
  const [anna, { user, page: boris }] = await Promise.all([person("Анна Соколова"), person("Борис Ли")])
  const context = await browser.newContext({ baseURL })
  const first = await context.newPage()
  await signIn(first, anna)
  await raise(first, "vm:open-handle", user.username)
  await field(first).fill("начали")
  await field(first).press("Enter")
  await boris.getByText("Анна Соколова").click()

  const said = ["начали"]
  const expectAll = (page: Page) => expect(rows(page)).toHaveText(said.map((text) => new RegExp(text)))
  await expectAll(first)
  for (const leave of ["close", "elsewhere", "reload", "elsewhere"]) {
    const tab = await context.newPage()
    await tab.goto("/")
    await tab.getByText("Борис Ли").click()
    await expectAll(tab)
    await expect(field(tab)).toHaveValue("")
    said.push(`${said.length}: ${leave}`)
    await field(tab).fill(said.at(-1)!)
    const press = (leave: string) => {
      document.querySelector("textarea")!.form!.requestSubmit()
      if (leave === "reload") location.reload()
      if (leave === "elsewhere") location.href = "about:blank"
    }
    // Nothing that takes time may be needed.
    const left = leave !== "close" && tab.waitForEvent("load")
    await tab.evaluate(press, leave).catch(() => {})
    // The browser may hang when a tab is closed in the middle of it.
    await left
    await tab.close()
  }
  await first.reload()
  await first.getByText("Борис Ли").click()
  for (const page of [first, boris]) await expectAll(page)
  await expect(field(first)).toHaveValue("")
  await context.close()
})
