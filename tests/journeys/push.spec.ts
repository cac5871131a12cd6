import { openPushService, takePushes } from "../fakes/push-service.ts"
import { raise } from "../harness/deeds.ts"
import { expect, signIn, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"

test.use({ serviceWorkers: "allow" })

test("a message reaches somebody who has no window of the app open", async ({ page, person, service }) => {
  const pushes = await openPushService()
  const deliver = await takePushes(page, pushes.subscription("phone"))

  await page.goto("/")
  await page.evaluate(() => navigator.serviceWorker.ready)
  const { user, ...anna } = await newPerson(service.origin, { name: "Анна" })
  const subscribed = page.waitForResponse("/api/push/token")
  await signIn(page, anna)
  await subscribed
  await page.goto("/privacy.html")

  const { page: boris } = await person("Борис Ли")
  await raise(boris, "vm:open-handle", user.username)
  await boris.getByRole("textbox", { name: "Сообщение" }).fill("Привет!")
  await boris.keyboard.press("Enter")
  await expect.poll(() => pushes.received).toHaveLength(1)

  expect(await deliver(pushes.received[0]!.payload)).toMatchObject(["Борис Ли", { body: "Новое сообщение" }])
  await pushes.close()
})
