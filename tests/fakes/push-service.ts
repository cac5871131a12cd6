/*
 * Plays both ends of web push for tests. A local HTTP server takes the sealed messages, opens them
 * with the browser's private key and records the payload under the name in the path. On the page's
 * side, a ready subscription replaces the browser's own, and payloads go straight to the service
 * worker through DevTools. The two halves meet only in the subscription object that the caller
 * passes from one to the other.
 */
import { createDecipheriv, createECDH, hkdfSync, randomBytes } from "node:crypto"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import type { Page } from "playwright/test"
import type { PushPayload } from "../../contract/push.ts"

/** Stands in for a browser's push service, which can't be reached from here. */
export async function openPushService() {
  const browser = createECDH("prime256v1")
  const own = browser.generateKeys()
  const auth = randomBytes(16)
  const derive = (secret: Buffer, salt: Buffer, info: string | Buffer, size: number) =>
    Buffer.from(hkdfSync("sha256", secret, salt, info, size))

  /** As a browser does it: RFC 8291. */
  const open = (sealed: Buffer): PushPayload => {
    // The header is 16 bytes of salt, 4 of record size, 1 of key length and the sender's 65-byte
    // public key: 16 + 4 + 1 = 21, and 21 + 65 = 86. The rest is read as a single record.
    const [salt, sender, text] = [sealed.subarray(0, 16), sealed.subarray(21, 86), sealed.subarray(86)]
    const info = Buffer.concat([Buffer.from("WebPush: info\0"), own, sender])
    const secret = derive(browser.computeSecret(sender), auth, info, 32)
    const key = derive(secret, salt, "Content-Encoding: aes128gcm\0", 16)
    const cipher = createDecipheriv("aes-128-gcm", key, derive(secret, salt, "Content-Encoding: nonce\0", 12))
    cipher.setAuthTag(text.subarray(-16))
    const padded = Buffer.concat([cipher.update(text.subarray(0, -16)), cipher.final()])
    // A byte 2 ends the text and zeros may pad it. JSON escapes control characters, so the last 2
    // is that mark.
    return JSON.parse(padded.toString("utf8", 0, padded.lastIndexOf(2)))
  }

  const received: { to: string; payload: PushPayload }[] = []
  const gone = new Set<string>()
  const server = createServer(async (request, answer) => {
    const to = request.url!.slice(1)
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part)
    received.push({ to, payload: open(Buffer.concat(parts)) })
    // A forgotten name gets 410, the sign that the subscription is over, yet its message is still
    // recorded above.
    answer.writeHead(gone.has(to) ? 410 : 201).end()
  })
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done))
  const origin = `http://localhost:${(server.address() as AddressInfo).port}`
  return {
    received,
    /** What a browser of that name hands to the service. */
    subscription: (name: string) => ({
      endpoint: `${origin}/${name}`,
      keys: { p256dh: own.toString("base64url"), auth: auth.toString("base64url") },
    }),
    /** That browser has dropped its subscription. */
    forget: (name: string) => gone.add(name),
    close: () => new Promise((done) => server.close(done)),
  }
}

/**
 * The tests' browser gives out no subscriptions and shows no notifications. Call it before the page is opened; what it
 * returns hands a push to the page's worker and tells what that shows.
 */
export async function takePushes(page: Page, subscription: object) {
  await page.addInitScript((subscription) => {
    Object.defineProperty(Notification, "permission", { get: () => "granted" })
    PushManager.prototype.subscribe = async () => subscription as PushSubscription
  }, subscription)
  const context = page.context()
  const devTools = await context.newCDPSession(page)
  // Listens before the domain is enabled below, so that the first report isn't missed. Reports
  // without a registration are passed over, and the first id found serves every later push.
  const registration = new Promise<string>((resolve) =>
    devTools.on(
      "ServiceWorker.workerRegistrationUpdated",
      ({ registrations: [worker] }) => worker && resolve(worker.registrationId),
    ),
  )
  await devTools.send("ServiceWorker.enable")

  return async (payload: PushPayload) => {
    const registrationId = await registration
    const worker = context.serviceWorkers()[0]!
    // The trap must be set before the push is delivered. Its promise is parked on the worker's
    // global, not returned, since evaluate would otherwise wait here for a notification that can't
    // come yet. Each push gets a new promise, which the last evaluate awaits for the title and
    // options.
    await worker.evaluate(() => {
      const shown = new Promise((resolve) => {
        ServiceWorkerRegistration.prototype.showNotification = async (...notice) => resolve(notice)
      })
      Object.assign(globalThis, { shown })
    })
    const push = { origin: new URL(worker.url()).origin, registrationId, data: JSON.stringify(payload) }
    await devTools.send("ServiceWorker.deliverPushMessage", push)
    return worker.evaluate(() => (globalThis as { shown?: unknown }).shown)
  }
}
