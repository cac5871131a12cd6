/*
 * Decides for each reader whether a new message makes a push and what it shows. `pushMessage` goes
 * through the members, skips the sender and those who muted the chat unless the message is meant
 * for them, and hands `sendPush` a function that builds the text from that reader's own settings.
 * Quiet hours don't hold a push back, they only make it silent.
 */
import { serverTime } from "../base/clock.ts"
import type { Service } from "../base/service.ts"
import { type PrivacyRecord, privacyOf } from "../people/person-records.ts"
import { sendPush } from "../people/push.ts"
import type { ChatRecord, MemberRecord, MessageRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { personOf } from "./chat-views.ts"

export const isMuted = (app: Service, member: MemberRecord) =>
  member.notify_mode === "mentions" || (member.muted_until ?? "") > app.clock.stamp()

function isQuiet({ quiet_from: from, quiet_to: to, tz_min }: PrivacyRecord, now: number): boolean {
  if (!from || !to) return false
  // The reader's offset is added before formatting, so the cut-out HH:MM is local time and
  // compares as text.
  const time = serverTime(now + tz_min * 60_000).slice(11, 16)
  // A window over midnight needs "or": with 23:00 to 07:00, 23:30 meets the first half and 06:59
  // the second, while 07:00 is outside. Equal ends give no quiet time.
  return from <= to ? from <= time && time < to : from <= time || time < to
}

/** Notifies the readers of a new message. What it says only they can open, so the notification can't tell. */
export function pushMessage(app: Service, chat: ChatRecord, message: MessageRecord) {
  if (message.type === "system" && !message.meta.gift) return
  const store = chatStore(app)
  const { mentions, mention_all, silent } = message.meta
  const answered = store.message(message.reply_to_id ?? 0)?.sender_id
  for (const member of store.membersOf(chat.id)) {
    const { user_id } = member
    if (user_id === message.sender_id) continue
    // A mention, a call to all or an answer to the reader's own message gets through a mute.
    const isMeant = mention_all || mentions?.includes(user_id) || answered === user_id
    if (isMuted(app, member) && !isMeant) continue
    sendPush(app, user_id, () => {
      const privacy = privacyOf(app, user_id)
      const sender = personOf(app, user_id, message.sender_id)
      return {
        title: privacy.notify_text === "hide" ? undefined : chat.name || sender.alias || sender.display_name,
        body: "Новое сообщение",
        data: { chat_id: chat.id, silent: silent || isQuiet(privacy, app.clock.now()) },
      }
    })
  }
}
