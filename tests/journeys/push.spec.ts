import { expect, signIn, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"
import { openPushService } from "../harness/push-service.ts"

test("a message reaches somebody who has no window of the app open", async ({ context, page, person, service }) => {
  const pushes = await openPushService()
  await context.grantPermissions(["notifications"])
  // No browser gives out subscriptions here.
  await page.addInitScript((subscription) => {
    PushManager.prototype.subscribe = async () => subscription as unknown as PushSubscription
  }, pushes.subscription("phone"))
  const devTools = await context.newCDPSession(page)
  const registration = new Promise<string>((resolve) =>
    devTools.on(
      "ServiceWorker.workerRegistrationUpdated",
      ({ registrations: [one] }) => one && resolve(one.registrationId),
    ),
  )
  await devTools.send("ServiceWorker.enable")

  const { user, ...anna } = await newPerson(service.origin, { name: "Анна" })
  const subscribed = page.waitForResponse("/api/push/token")
  await signIn(page, anna)
  await subscribed
  await page.goto("/privacy.html")

  const { page: boris } = await person("Борис Ли")
  await boris.evaluate((name) => dispatchEvent(new CustomEvent("vm:open-handle", { detail: name })), user.username)
  await boris.getByRole("textbox", { name: "Сообщение" }).fill("Привет!")
  await boris.keyboard.press("Enter")
  await expect.poll(() => pushes.received).toHaveLength(1)
  const data = JSON.stringify(pushes.received[0]!.payload)
  await devTools.send("ServiceWorker.deliverPushMessage", {
    origin: service.origin,
    registrationId: await registration,
    data,
  })
  const shown = () =>
    page.evaluate(async () => {
      const worker = await navigator.serviceWorker.ready
      return (await worker.getNotifications()).map(({ title, body }) => [title, body])
    })
  await expect.poll(shown).toEqual([["Борис Ли", "Новое сообщение"]])
  await pushes.close()
})
