/*
 * Draws the unread badge of the desktop shell and turns socket events into system notifications. A
 * new message is first checked for sender, mute and focus, then its text is prepared, and the
 * checks that may have changed meanwhile are made again before it shows. Privacy settings come
 * from the server or from window events and decide whether text appears at all. Open notifications
 * are in one map by tag, which lets a read chat or an account wipe close them; ending the
 * subscription leaves them open.
 */
import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import type { PrivacyReply } from "@contract/privacy.ts"
import type { PushData } from "@contract/push.ts"
import { APP_NAME } from "../base/config.ts"
import { countText } from "../base/format.ts"
import { desktopBridge, desktopFocused } from "../base/platform.ts"
import { listen } from "../base/window-events.ts"
import { onAccountWipe } from "../base/wipe.ts"
import type { SocketActions } from "../chats/app-store.ts"
import { loadConversation } from "../chats/conversation-loader.ts"
import { internalRoute } from "../links/routes.ts"
import { api } from "../net/api.ts"
import { mediaUrl } from "../net/mirrors.ts"
import { isLocked } from "../ui/use-locked.ts"
import { fetchChatKey } from "../vault/chat-keys.ts"
import { type DesktopNotice, inQuietHours, isMuteActive } from "./desktop-notifications.ts"
import { openNotified } from "./open-notified.ts"

/** The unread count as a picture for the taskbar. */
function badgeImage(count: number): string {
  const label = countText(count)
  const canvas = document.createElement("canvas")
  canvas.width = canvas.height = 32
  const draw = canvas.getContext("2d")!
  draw.fillStyle = "#e5484d"
  draw.beginPath()
  draw.arc(16, 16, 16, 0, 2 * Math.PI)
  draw.fill()
  draw.fillStyle = "#fff"
  // One character is drawn at 20 px, two at 17 and three at 13, so that the label stays within the
  // circle of 32 px.
  draw.font = `bold ${[20, 17, 13][label.length - 1]}px "Segoe UI", sans-serif`
  draw.textAlign = "center"
  draw.textBaseline = "middle"
  draw.fillText(label, 16, 17)
  return canvas.toDataURL("image/png")
}

export function showBadge(count: number): void {
  // At zero there is no picture, and null goes to the shell in its place.
  desktopBridge?.setBadge?.(count, count > 0 ? badgeImage(count) : null)
}

interface Notice {
  /**
   * Key in the map of open notifications and also the system's tag: a new notification replaces
   * the one with the same tag.
   */
  tag: string
  icon?: string | null
  silent?: boolean
  /** What a press on it opens; without it only the window comes forward. */
  about?: PushData
}

const chatTag = (chatId: number) => `chat-${chatId}`

/** Where the first button of a service message leads that stays in the app. */
const buttonLink = ({ meta }: Message) => meta?.buttons?.find(({ url }) => url && internalRoute(url))?.url ?? undefined

/**
 * Undefined outside groups and channels, where the notice then carries the text alone. A message
 * without a sender's name falls back to the chat's member list.
 */
function senderName(chat: Chat, message: Message): string | undefined {
  if (chat.type !== "group" && chat.type !== "channel") return undefined
  return message.sender?.display_name || chat.members?.find(({ id }) => id === message.sender_id)?.display_name
}

const shown = new Map<string, Notification>()
// The next person here must not see who wrote.
onAccountWipe(() => {
  // Goes over a copy, because closing a notification also removes it from the map.
  for (const notification of [...shown.values()]) notification.close()
  shown.clear()
})

/** Shows what the socket brings as system notifications, until the returned function is called. */
export function notifyDesktop(
  on: SocketActions["on"],
  myId: number,
  current: () => Pick<DesktopNotice, "chats" | "activeId">,
): () => void {
  /** How often a chat was read here: a message read while its notice is made needs none. */
  const reads = new Map<number, number>()
  /** By chat: somebody's first message comes before the chat itself. */
  const early = new Map<number, Message>()
  // Tells a message whose text is still being prepared that the subscription has ended.
  let running = true
  // The key is "u:" with the caller's id or "g:" with the chat's id, so that the end of one call
  // can't close the notice of another.
  let call: { notification: Notification | null; key: string } | null = null
  // Unknown until the server has answered. Until then no text shows: the person may have hidden it.
  let hideText: boolean | null = null
  // Null means not known yet; an object without bounds means known, and no quiet hours.
  let quiet: { from?: string | null; to?: string | null } | null = null

  if ("Notification" in window && Notification.permission === "default") void Notification.requestPermission()

  async function askPrivacy(): Promise<void> {
    // Runs at the start and at every connection, but asks only while one of the two is unknown.
    if (hideText !== null && quiet) return
    // Without an answer both stay unknown until the next connection.
    const privacy = await api<PrivacyReply>("/api/privacy").catch(() => null)
    if (!privacy) return
    // Fills in only what is still unknown: a setting changed while the request was on its way is
    // newer than this answer.
    hideText ??= privacy.notify_text === "hide"
    quiet ??= { from: privacy.quiet_from, to: privacy.quiet_to }
  }
  void askPrivacy()

  function show(title: string, body: string, { tag, icon, silent, about }: Notice): Notification | null {
    // Without permission the caller gets null, and a call is still tracked without a notification.
    if (!("Notification" in window) || Notification.permission !== "granted") return null
    const notification = new Notification(title, {
      body,
      icon: mediaUrl(icon) ?? "/pwa-192x192.png",
      silent: silent === true,
      tag,
    })
    notification.onclick = () => {
      notification.close()
      desktopBridge?.show?.()
      if (about) void openNotified(about)
    }
    notification.onclose = () => {
      // A newer notification may have taken over the tag by now, and the close of the old one must
      // not remove it.
      if (shown.get(tag) === notification) shown.delete(tag)
    }
    shown.set(tag, notification)
    return notification
  }

  function chatRead(chatId: number): void {
    // A count rather than a flag, so that messageCame can compare before and after its wait: from
    // none to 1, or from 1 to 2, means read meanwhile.
    reads.set(chatId, (reads.get(chatId) ?? 0) + 1)
    const tag = chatTag(chatId)
    shown.get(tag)?.close()
    shown.delete(tag)
  }

  // Fails to the neutral line, never to an error: a missing key or a module that doesn't load
  // still leaves a notice. While the app is locked nothing is decrypted.
  async function preview(chat: Chat, message: Message): Promise<string> {
    const nothing = "Новое сообщение"
    if (isLocked()) return nothing
    try {
      const key = message.type === "e2e" ? await fetchChatKey(chat) : null
      const { mapMessage, previewText } = await loadConversation()
      return previewText(mapMessage(message, key)) || nothing
    } catch {
      return nothing
    }
  }

  async function messageCame(message: Message, newChat?: Chat): Promise<void> {
    const { chats, activeId } = current()
    const chat = newChat ?? chats.find(({ id }) => id === message.chat_id)
    // Waits for chat:updated to bring the chat. A second message before that replaces the first.
    if (!chat) return void early.set(message.chat_id, message)
    if (chat.owner_service || message.sender_id === myId || message.type === "system") return
    const { meta } = message
    // A mention or a reply to one's own message gets through a muted chat and the mentions-only
    // mode.
    const mentioned = meta?.mention_all || meta?.mentions?.includes(myId) || message.reply_to?.sender_id === myId
    if (!mentioned && (isMuteActive(chat) || chat.notify_mode === "mentions")) return
    const focused = desktopFocused()
    // With the window in front, the open chat needs no sign at all, and another chat only asks for
    // attention.
    if (focused && activeId === chat.id) return
    desktopBridge?.attention?.()
    if (focused) return

    const notice: Notice = {
      tag: chatTag(chat.id),
      silent: meta?.silent || inQuietHours(quiet?.from, quiet?.to),
      about: { chat_id: chat.id },
    }
    // Names neither the chat nor the sender and shows no avatar.
    const showHidden = () => show(APP_NAME, chat.service ? "Новое уведомление" : "Новое сообщение", notice)
    // Unknown counts as hidden here, so null takes this way as well as true.
    if (hideText !== false) return void showHidden()

    const readBefore = reads.get(chat.id)
    let text = await preview(chat, message)
    // The subscription ended or the chat was read while the text was prepared: a notice now would
    // come too late.
    if (!running || reads.get(chat.id) !== readBefore) return
    // The person may have hidden the text or locked the app while the message was opened.
    if (hideText) return void showHidden()
    if (isLocked()) text = "Новое сообщение"

    const sender = senderName(chat, message)
    show(chat.name || APP_NAME, sender ? `${sender}: ${text}` : text, {
      ...notice,
      icon: chat.avatar,
      about: { chat_id: chat.id, open: chat.service ? buttonLink(message) : undefined },
    })
  }

  function ring(name: string | undefined, key: string): void {
    desktopBridge?.show?.()
    desktopBridge?.attention?.()
    const notification = show("Входящий звонок", name || APP_NAME, { tag: "call" })
    call = { notification, key }
  }

  // Does nothing when no call is ringing or the key belongs to another one, so repeated end events
  // do no harm.
  function ringEnded(matches: (key: string) => boolean): void {
    if (!call || !matches(call.key)) return
    call.notification?.close()
    call = null
  }

  const stops = [
    listen("vm:socket-connect", () => void askPrivacy()),
    listen("vm:notify-text", (visible) => {
      hideText = visible === false
    }),
    listen("vm:quiet-hours", (hours) => {
      // An empty object, not null: otherwise askPrivacy would take the hours as unknown and ask
      // for them again.
      quiet = hours ?? {}
    }),
    listen("vm:call-ended", () => ringEnded((key) => key.startsWith("u:"))),
    on("message:new", (message) => void messageCame(message)),
    on("message:read", ({ chat_id, user_id }) => {
      // Others reading the chat must not close this person's notice.
      if (user_id === myId) chatRead(chat_id)
    }),
    on("chat:updated", (chat) => {
      // Taken out in either case, so a held message is shown at most once, and only if the chat is
      // still unread.
      const first = early.get(chat.id)
      early.delete(chat.id)
      if (!chat.unread) chatRead(chat.id)
      else if (first) void messageCame(first, chat)
    }),
    on("call:incoming", ({ from_user }) => ring(from_user?.display_name, `u:${from_user?.id}`)),
    on("gcall:ring", ({ chat_id, chat_name, from_user }) =>
      ring([chat_name, from_user?.display_name].filter(Boolean).join(" · "), `g:${chat_id}`),
    ),
    on("call:taken", ({ from_user_id }) => ringEnded((key) => key === `u:${from_user_id}`)),
    on("call:hangup", ({ from_user }) => ringEnded((key) => key === `u:${from_user?.id}`)),
    on("gcall:ended", ({ chat_id }) => ringEnded((key) => key === `g:${chat_id}`)),
    on("p2p:notice", ({ text, quiet: isQuiet, order_id: order, case: isCase }) => {
      // Quiet or empty notices don't even ask for attention.
      if (isQuiet || !text) return
      desktopBridge?.attention?.()
      if (desktopFocused()) return
      show("P2P", text, {
        tag: order ? `p2p-${order}` : "p2p",
        about: { order_id: order ?? 0, p2p_case: isCase },
      })
    }),
  ]
  return () => {
    // Removing the listeners doesn't stop a messageCame that is already waiting; this does.
    running = false
    for (const stop of stops) stop()
  }
}
