import { openPushService } from "../fakes/push-service.ts"
import { expect, signIn, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"

test.use({ serviceWorkers: "allow" })

test("a message reaches somebody who has no window of the app open", async ({ context, page, person, service }) => {
  const pushes = await openPushService()
  // The tests' browser gives out no subscriptions and shows no notifications.
  await page.addInitScript((subscription) => {
    Object.defineProperty(Notification, "permission", { get: () => "granted" })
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

  await page.goto("/")
  await page.evaluate(() => navigator.serviceWorker.ready)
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

  const worker = context.serviceWorkers()[0]!
  await worker.evaluate(() => {
    const shown = new Promise((resolve) => {
      ServiceWorkerRegistration.prototype.showNotification = async (...notice) => resolve(notice)
    })
    Object.assign(globalThis, { shown })
  })
  const data = JSON.stringify(pushes.received[0]!.payload)
  const registrationId = await registration
  await devTools.send("ServiceWorker.deliverPushMessage", { origin: service.origin, registrationId, data })
  const shown = await worker.evaluate(() => (globalThis as { shown?: unknown }).shown)
  expect(shown).toMatchObject(["Борис Ли", { body: "Новое сообщение" }])
  await pushes.close()
})
