import { makeGroup } from "../harness/deeds.ts"
import { expect, test } from "../harness/page.ts"

test("marks what is selected, means members by name, and sends the card of a link along", async ({ person }) => {
  const [anna, boris] = [await person("Анна", "desktop"), await person("Борис")]
  const { page } = anna
  await makeGroup(anna, "Поход", boris)

  const field = page.getByRole("textbox", { name: "Сообщение" })
  await field.fill("важно")
  await field.selectText()
  await page.getByRole("toolbar", { name: "Оформление" }).getByRole("button", { name: "Жирный" }).click()
  await expect(field).toHaveValue("**важно**")
  // Escape leaves the address, not the chat.
  await page.getByRole("toolbar", { name: "Оформление" }).getByRole("button", { name: "Ссылка" }).click()
  await page.getByPlaceholder("https://…").press("Escape")
  await expect(field).toBeFocused()
  await field.press("End")
  await field.pressSequentially(" @бор")
  await expect(page.getByRole("option", { name: /Борис/ })).toBeVisible()
  await field.press("Enter")
  await expect(field).toHaveValue(`**важно** @${boris.user.username} `)
  await field.pressSequentially("https://example.com/map.")
  await expect(page.getByText("Страница example.com")).toBeVisible()
  await field.press("Enter")

  await boris.page.getByRole("button", { name: /Поход/ }).click()
  const log = boris.page.getByRole("log")
  await expect(log.locator("b, strong").filter({ hasText: "важно" })).toBeVisible()
  await expect(log.getByRole("link", { name: /Страница example.com/ })).toHaveAttribute(
    "href",
    "https://example.com/map",
  )
})

test("a typed letter has no styles reckoned anew but those of the message field", async ({ person, browser }) => {
  const [anna, boris] = [await person("Анна"), await person("Борис")]
  const { page } = anna
  await makeGroup(anna, "Поход", boris)
  // What the start loads last brings the last of the style sheets.
  await Promise.all([page.waitForResponse("**/api/auth/pending"), page.reload()])
  await page.getByRole("button", { name: /Поход/ }).click()
  const field = page.getByRole("textbox", { name: "Сообщение" })
  await field.fill("да")

  await browser.startTracing(page, { categories: ["devtools.timeline"] })
  await field.pressSequentially("а")
  await expect(field).toHaveValue("даа")
  await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => setTimeout(painted))))
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: { name: string; args: { elementCount?: number } }[]
  }
  const counts = traceEvents.flatMap(({ name, args }) => (name === "UpdateLayoutTree" ? (args.elementCount ?? []) : []))
  expect(counts).not.toEqual([])
  // A selector such as `:has(.sheet) :not(.popup)`, wherever it stands, makes it all that the page has.
  expect(Math.max(...counts)).toBeLessThan(30)
})
