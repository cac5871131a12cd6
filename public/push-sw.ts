import "../client/src/core/base/old-browsers.ts"
import type { PushData, PushPayload, SwOpenMessage } from "../contract/push.ts"

declare const self: ServiceWorkerScope

/** TypeScript's own options lack those that only notifications of a worker have. */
interface Options extends NotificationOptions {
  renotify?: boolean
  vibrate?: number[]
}

function readPayload({ data }: PushEvent): PushPayload {
  if (!data) return {}
  try {
    const payload = data.json()
    if (typeof payload === "object" && payload !== null) return payload
  } catch {}
  return { body: data.text() }
}

const callTag = (chatId: PushData["chat_id"] = "") => `call-${chatId}`

function tagOf({ type, chat_id, order_id, silent }: PushData): string | undefined {
  // That a call was answered elsewhere must not take the place of the chat's unread messages.
  if (type === "call" || (type === "call_end" && silent)) return callTag(chat_id)
  if (chat_id) return `chat-${chat_id}`
  return order_id ? `p2p-${order_id}` : undefined
}

function optionsOf({ body = "", data = {} }: PushPayload): Options {
  const tag = tagOf(data)
  const isCall = data.type === "call"
  const silent = Boolean(data.silent)
  const options: Options = { body, data, silent, icon: "/pwa-192x192.png", badge: "/pwa-64x64.png" }
  options.requireInteraction = isCall
  // Browsers refuse a notification that renews nothing, and a silent one that vibrates.
  if (tag) Object.assign(options, { tag, renotify: !silent })
  if (!silent) options.vibrate = isCall ? [500, 200, 500, 200, 500] : [120]
  return options
}

/** Pages that the site serves beside the client: they show no messages and take nobody to a chat. */
const SITE_PAGE = /^\/(get|assistant|pay|email|play)(\/|$)|\.html$/

/** The casino's site shows deals of the exchange, but neither chats nor calls. */
const CASINO = /^\/casino(\/|$)/

/** Those that can show what it is about. */
async function windowsFor(about: PushData): Promise<WindowClient[]> {
  const windows = await self.clients.matchAll({ type: "window", includeUncontrolled: true })
  const [{ type }] = targetOf(about)
  return windows.filter(({ url, frameType }) => {
    const { pathname } = new URL(url)
    return frameType !== "nested" && !SITE_PAGE.test(pathname) && (type === "vm:open-p2p" || !CASINO.test(pathname))
  })
}

async function onPush(event: PushEvent) {
  const payload = readPayload(event)
  const { data = {} } = payload
  const { type, chat_id } = data
  if (type !== "call" && chat_id) {
    // Whatever else comes from the chat: its call no longer rings.
    for (const ringing of await self.registration.getNotifications({ tag: callTag(chat_id) })) ringing.close()
  }
  if ((await windowsFor(data)).some((window) => window.visibilityState === "visible")) return
  await self.registration.showNotification(payload.title ?? "Vellomirk", optionsOf(payload))
}

function linkIn(address = ""): string | undefined {
  if (!URL.canParse(address)) return undefined
  const { pathname } = new URL(address)
  return pathname.startsWith("/p/") ? pathname : undefined
}

/** Where a tap leads: as a message to an open window, and as the address of a new one. */
function targetOf({ open, chat_id, order_id, p2p_case }: PushData): [message: SwOpenMessage, address: string] {
  const url = linkIn(open)
  if (url) return [{ type: "vm:open-link", url }, url]
  if (chat_id) return [{ type: "vm:open-chat", chat_id }, `/?chat=${encodeURIComponent(chat_id)}`]
  if (!order_id) return [{ type: "vm:open-chat", chat_id: null }, "/"]
  const order = encodeURIComponent(order_id)
  return p2p_case
    ? [{ type: "vm:open-case", order_id }, `/?p2pcase=${order}`]
    : [{ type: "vm:open-p2p", order_id }, `/?p2p=${order}`]
}

async function onTap({ notification }: NotificationEvent) {
  notification.close()
  const about = notification.data ?? {}
  const [message, address] = targetOf(about)
  for (const window of await windowsFor(about)) {
    try {
      const focused = await window.focus()
      return focused.postMessage(message)
    } catch {
      // It closed in the meantime, or the browser keeps it where it is.
    }
  }
  await self.clients.openWindow(address)
}

self.addEventListener("push", (event) => event.waitUntil(onPush(event)))
self.addEventListener("notificationclick", (event) => event.waitUntil(onTap(event)))
