/*
 * Sells subscriptions and single posts, and ends subscriptions whose time is over. Both routes
 * check the price that the reader expects, move the money through pay(), store the new right and
 * then send the changed records to the reader and the owner. The stored right must come before
 * these messages, since they are built from the records.
 */
import type { SubscribeReply } from "../../contract/channels.ts"
import type { MessagesReply } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, give, MILLION, take } from "../people/balances.ts"
import { channelOwner, enterChannel } from "./channel-access.ts"
import { OWNER_SHARE } from "./channel-records.ts"
import { openMessage } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { isAdmin, isLocked } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor, messageFor } from "./chat-views.ts"

const SUBSCRIPTION_DAYS = 30

/** What readers pay for in a channel: a subscription, or a single post. */
export function channelSales(app: Service) {
  const { http, clock } = app
  const store = chatStore(app)

  const ownerOf = (chat: ChatRecord) => channelOwner(app, chat)
  // Takes a price in whole units and moves millionths. The reader pays all of it and the owner
  // gets 70 percent: 4.99 becomes 4,990,000 taken and 3,493,000 given. Rounding keeps both sums
  // whole.
  const pay = (chat: ChatRecord, reader: UserRecord, price: number, kind: "subscription" | "post") => {
    const sum = Math.round(price * MILLION)
    take(app, reader.id, { sum, type: "charge", chat_id: chat.id })
    give(app, ownerOf(chat), { sum: Math.round(sum * OWNER_SHARE), type: "payout", kind, chat_id: chat.id })
  }
  /** Their record holds what the channel has earned. */
  const tellOwner = (chat: ChatRecord) => {
    const ownerId = ownerOf(chat)
    app.sockets.sendTo(ownerId, "chat:updated", () => chatFor(app, store.member(chat.id, ownerId)!))
  }

  http.post("/api/channels/:id{[0-9]+}/subscribe", (call): SubscribeReply => {
    const { chat, me } = enterChannel(app, call)
    const { sub_price, adult } = chat.channel
    if (!adult || !sub_price || isAdmin(me)) throw badInput("Подписка в этом канале сейчас недоступна")
    checkPrice(Math.round(sub_price * MILLION), call.body.expected_price)
    pay(chat, call.user, sub_price, "subscription")
    const until = clock.longer(me.sub_until, SUBSCRIPTION_DAYS * DAY)
    // Object.assign changes the member itself, so chatFor below already sees the new date in me.
    store.members.put(Object.assign(me, { sub_until: until }))
    app.sockets.sendTo(call.user.id, "chat:updated", () => chatFor(app, me))
    tellOwner(chat)
    return { until }
  })

  http.post("/api/messages/:id{[0-9]+}/unlock", ({ user, params, body }): MessagesReply => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    // A post's price is stored in millionths, unlike a channel's sub_price, and is brought to
    // whole units because pay() expects them.
    const price = (message.meta.access?.price ?? 0) / MILLION
    const { album } = message.meta
    // An album is several messages with one mark from one sender. They are opened together for a
    // single payment.
    const parts = album
      ? store.lineOf(chat.id).filter(({ meta, sender_id }) => meta.album === album && sender_id === message.sender_id)
      : [message]
    // A post that is open to this reader already skips the payment and is simply returned, so
    // asking again costs nothing.
    if (isLocked(chat, me, message, clock.stamp())) {
      // Locked but without a price of its own: it can't be bought singly.
      if (!price) throw badInput("Этот пост открывает подписка")
      checkPrice(Math.round(price * MILLION), body.expected_price)
      pay(chat, user, price, "post")
      for (const part of parts) {
        part.unlocked_by = [...(part.unlocked_by ?? []), user.id]
        store.saveMessage(part)
        app.sockets.sendTo(user.id, "message:edited", () => messageFor(app, me, part))
      }
      // Their list and the pinned posts show it too.
      app.sockets.sendTo(user.id, "chat:updated", () => chatFor(app, me))
      tellOwner(chat)
    }
    return { messages: parts.map((part) => messageFor(app, me, part)) }
  })

  // The screens don't look at the clock: they are told when a subscription ends.
  clock.everySecond(() => {
    const now = clock.stamp()
    for (const member of store.members.values()) {
      if (!member.sub_until || member.sub_until > now) continue
      // Clearing the date also keeps the member from being told again in the next second. A
      // subscription that ends exactly now counts as over.
      store.members.put(Object.assign(member, { sub_until: null }))
      app.sockets.sendTo(member.user_id, "chat:updated", () => chatFor(app, member))
    }
  })
}
