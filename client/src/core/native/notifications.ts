/*
 * Takes a chat's notifications off the device, or all of them on an iPhone, and hands out the
 * plugins for push and for the Android notification bridge. Clearing by chat picks its way by
 * host: the service worker in a browser, the push plugin in the app. Clearing everything on an
 * iPhone goes through the `clearPending` flag, which stays set until the plugin has confirmed, so
 * that `retryIosNotificationClear` can be called again at any time.
 */
import { isNative, runtimePlatform } from "../base/platform.ts"
import { plugin, tell } from "./plugin.ts"

export interface NotifyLaunch {
  link?: string
  chat?: string | number
  draft?: string
  what?: string
  call_type?: string
}

export interface NotifyBridge {
  setup(access: { key: string; base: string }): Promise<void>
  soundOf(chat: { chat_id: string | number }): Promise<{ title: string }>
  pickSound(chat: { chat_id: string | number }): Promise<{ changed: boolean; title: string }>
  takeLaunch(): Promise<{ launch?: NotifyLaunch | null }>
  replyDone(reply: { tag: string; chat_id: string; ok: boolean; text?: string }): Promise<void>
}

interface ShownNotification {
  id: string | number
  tag?: string
  data?: Record<string, unknown>
}

interface PushPlugin {
  checkPermissions(): Promise<{ receive: string }>
  requestPermissions(): Promise<{ receive: string }>
  register(): Promise<void>
  unregister(): Promise<void>
  createChannel(channel: object): Promise<void>
  getDeliveredNotifications(): Promise<{ notifications: ShownNotification[] }>
  removeDeliveredNotifications(shown: { notifications: ShownNotification[] }): Promise<void>
  removeAllDeliveredNotifications(): Promise<void>
}

export const pushPlugin = () => plugin<PushPlugin>("PushNotifications")

/** Not to be returned from an async function, like every plugin handle. */
export const notifyBridge = (): NotifyBridge | null => plugin<NotifyBridge>("NotifyBridge", "android")

/** Takes the chats' notifications off the screen of this device. */
export async function clearChatNotifications(
  chatIds: string | number | null | undefined | readonly (string | number)[],
): Promise<void> {
  // One id, a list or nothing all become a set of strings: 5 and [5, "5"] both give {"5"}, and
  // null gives an empty set.
  const ids = new Set([chatIds ?? []].flat().map(String).filter(Boolean))
  if (ids.size === 0) return
  // The tag "chat-12" yields "12". Any other tag yields "", which is never in the set because
  // empty ids were filtered out.
  const ofChats = (tag: string | undefined) => ids.has(/^chat-(.+)$/.exec(tag ?? "")?.[1] ?? "")

  await tell(async () => {
    if (!isNative) {
      const worker = await navigator.serviceWorker?.getRegistration()
      for (const shown of (await worker?.getNotifications()) ?? []) if (ofChats(shown.tag)) shown.close()
      return
    }
    const push = pushPlugin()
    const { notifications } = (await push?.getDeliveredNotifications()) ?? { notifications: [] }
    // On iOS the chat is read from the notification's data, elsewhere from its tag.
    const old = notifications.filter((shown) =>
      runtimePlatform === "ios" ? ids.has(String(shown.data?.chat_id ?? "")) : ofChats(shown.tag),
    )
    if (old.length > 0) await push?.removeDeliveredNotifications({ notifications: old })
  })
}

let clearPending = false

/** Everything is read: an iPhone keeps old notifications until it is told. */
export async function clearIosNotifications(): Promise<void> {
  if (!isNative || runtimePlatform !== "ios") return
  // Set before the first try, so a failure leaves the work marked as still to be done.
  clearPending = true
  await retryIosNotificationClear()
}

export async function retryIosNotificationClear(): Promise<void> {
  if (!clearPending) return
  await tell(async () => {
    const push = pushPlugin()
    if (!push) return
    await push.removeAllDeliveredNotifications()
    // Reached only after the removal succeeded; a missing plugin or an error leaves the flag set
    // for the next retry.
    clearPending = false
  })
}
