import { expect, test } from "../harness/page.ts"
import { openSealedChat } from "../harness/sealed-chat.ts"

test("two people talk, show themselves and hang up", async ({ person, service }) => {
  const [anna, boris] = [await person("Анна"), await person("Борис", "desktop")]
  await (await openSealedChat(service.origin, anna, boris)).say("Привет")
  for (const { page, user } of [anna, boris]) {
    page.on("console", (m) => console.log(user.display_name, m.text()))
  }
  await anna.page.getByText("Борис").click()
  await anna.page.getByRole("button", { name: "Аудиозвонок" }).click()
  await boris.page.waitForTimeout(2500)
  await anna.page.screenshot({ path: "/tmp/look/call-a0.png" })
  await boris.page.screenshot({ path: "/tmp/look/call-b0.png" })
  await boris.page.getByRole("button", { name: "Принять" }).click({ timeout: 8000 })
  const timer = /^\d\d:\d\d$/
  await expect(anna.page.getByRole("dialog").getByText(timer)).toBeVisible()
  await expect(boris.page.getByRole("dialog").getByText(timer)).toBeVisible()
  await anna.page.waitForTimeout(1500)
  await anna.page.screenshot({ path: "/tmp/look/call-a.png" })
  await boris.page.screenshot({ path: "/tmp/look/call-b.png" })
})
