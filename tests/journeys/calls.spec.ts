import { expect, openTab, test } from "../harness/page.ts"
import { openSealedChat } from "../harness/sealed-chat.ts"

test("two people talk, show themselves and hang up", async ({ person, service }) => {
  const [anna, boris] = [await person("Анна"), await person("Борис", "desktop")]
  await (await openSealedChat(service.origin, anna, boris)).say("Привет")
  const other = await openTab(boris.page)
  const callOn = (page: typeof other) => page.getByRole("dialog", { name: /^Звонок/ })
  const calls = [anna.page, boris.page].map(callOn)

  await anna.page.getByText("Борис").click()
  await anna.page.getByRole("button", { name: "Аудиозвонок" }).click()
  await expect(callOn(other).getByText("Входящий звонок")).toBeVisible()
  await callOn(boris.page).getByRole("button", { name: "Принять" }).click()
  await expect(callOn(other)).toBeHidden()
  for (const call of calls) await expect(call.getByText(/^\d\d:\d\d$/)).toBeVisible()

  await callOn(anna.page).getByRole("button", { name: "Включить камеру" }).click()
  // Both see Anna, and no empty frame beside her.
  for (const { page } of [anna, boris]) {
    const picture = page.locator("video:visible")
    await expect.poll(() => picture.evaluate((video: HTMLVideoElement) => video.videoWidth)).toBeGreaterThan(0)
  }
  await callOn(anna.page).getByRole("button", { name: "Выключить камеру" }).click()
  for (const { page } of [anna, boris]) await expect(page.locator("video:visible")).toHaveCount(0)

  await callOn(boris.page).getByRole("button", { name: "Завершить" }).click()
  for (const call of calls) await expect(call).toBeHidden()
  await expect(anna.page.getByText("Исходящий звонок")).toBeVisible()
})
