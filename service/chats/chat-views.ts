/*
 * Turns stored chat, member and message records into the shapes one particular reader receives.
 * chatFor builds the chat entry and passes its last and pinned messages through messageFor, which
 * in turn adds the sender, reactions, poll and quote. Nothing is written here: the records come
 * from the app's chat store and accounts, and the clock decides whether a lock, mute or
 * subscription still holds. The viewer's own member record goes through nearly all of it, because
 * visibility, locks, keys and rights differ from member to member, so a result built for one
 * reader must not be sent to another.
 */
import type { Chat } from "../../contract/chat.ts"
import type { LockedPost, Message, PollState, QuotedMessage, Reaction } from "../../contract/message.ts"
import type { User } from "../../contract/user.ts"
import { fileUrl } from "../base/files.ts"
import type { Service } from "../base/service.ts"
import { isBlocked } from "../people/blocks.ts"
import { personFor } from "../people/people.ts"
import { commentCount, paidStats } from "./channel-records.ts"
import type { ChatRecord, MemberRecord, MessageRecord } from "./chat-records.ts"
import { ADMIN_RIGHTS, hasRight, isAdmin, isLocked } from "./chat-rights.ts"
import { chatStore, hadFile } from "./chat-store.ts"

/** A person of a chat; a deleted account keeps its place in the history. */
export function personOf(app: Service, readerId: number, userId: number): User {
  const user = app.accounts.users.get(userId)
  if (user) return personFor(app, readerId, user)
  // Accounts that are gone may still have their public key under departed; with no entry there the
  // field is undefined and just the placeholder name remains.
  const identity_pub = app.accounts.departed.get(userId)?.identity_pub
  return { id: userId, username: "", display_name: "Удалённый аккаунт", identity_pub }
}

/**
 * Groups the flat list by emoji, in the order each emoji first appears, since a Map keeps
 * insertion order. For reader 7, reactions 5:👍, 7:❤️, 7:👍 become 👍 with count 2 and ❤️ with count
 * 1, both with me set.
 */
export function reactionsFor(readerId: number, message: MessageRecord): Reaction[] {
  const byEmoji = new Map<string, Reaction>()
  for (const { user_id, emoji } of message.reactions) {
    const reaction = byEmoji.get(emoji) ?? { emoji, count: 0, me: false }
    reaction.count++
    if (user_id === readerId) reaction.me = true
    byEmoji.set(emoji, reaction)
  }
  return [...byEmoji.values()]
}

/**
 * Tallies options and voters separately, because a voter may pick several options. With n = 3 and
 * votes {7: [0, 2], 9: [2]}, counts is [1, 0, 2] while total is 2.
 */
export function pollFor(readerId: number, { poll }: MessageRecord): PollState | null {
  if (!poll) return null
  const counts = new Array<number>(poll.n).fill(0)
  // Each stored option must be an index below n: a larger one would hit an empty slot and turn
  // into NaN instead of a count.
  for (const options of Object.values(poll.votes)) for (const option of options) counts[option]!++
  const mine = poll.votes[readerId] ?? []
  return {
    n: poll.n,
    multi: poll.multi,
    anon: poll.anon,
    quiz: poll.correct !== null,
    counts,
    total: Object.keys(poll.votes).length,
    mine,
    closed: poll.closed,
    // Known before the vote, the right answer would be no question.
    correct: mine.length > 0 || poll.closed ? poll.correct : null,
  }
}

/**
 * External posts have no file address even when a file is set. A view-once file is addressed by
 * message id through its own route, so the ordinary file address isn't handed out for it.
 */
function fileUrlOf(message: MessageRecord): string | null {
  if (!message.file || message.meta.external) return null
  return message.meta.once ? `/api/once/${message.id}` : fileUrl(message.file)
}

/**
 * A quote must not show more than the original would: it becomes null when the message is gone,
 * out of the viewer's sight or locked for them. Content and meta can therefore be copied whole
 * further down.
 */
function quoteFor(app: Service, viewer: MemberRecord, id: number): QuotedMessage | null {
  const store = chatStore(app)
  const quoted = store.message(id)
  if (!quoted || !store.sees(viewer, quoted) || isClosed(app, viewer, quoted)) return null
  return {
    id,
    sender_id: quoted.sender_id,
    sender_name: personOf(app, viewer.user_id, quoted.sender_id).display_name,
    type: quoted.type,
    content: quoted.content,
    meta: quoted.meta,
    has_file: hadFile(quoted),
  }
}

/**
 * Asks about this viewer at this moment, so the answer can change with time alone. The post's chat
 * has to be in the store, as the lookup is not checked.
 */
const isClosed = (app: Service, viewer: MemberRecord, post: MessageRecord) =>
  isLocked(chatStore(app).chats.get(post.chat_id)!, viewer, post, app.clock.stamp())

/**
 * What a reader may know of a post still closed to them: its kind and its prices. A poll takes
 * precedence over an external kind, and a post with neither counts as text. A stored price of
 * 2_500_000 is sent as 2.5; without access data it is 0.
 */
function lockedPost({ channel }: ChatRecord, { meta, poll }: MessageRecord): LockedPost {
  const { price = 0 } = meta.access ?? {}
  const kind = poll ? "poll" : (meta.external?.kind ?? "text")
  return { kind, price: price / 1_000_000, sub_price: channel?.sub_price }
}

/**
 * Counts the keys of seen_at, so somebody who looks twice is counted once; a message without the
 * map has 0 views.
 */
export const viewsOf = ({ seen_at = {} }: MessageRecord) => Object.keys(seen_at).length

export function messageFor(app: Service, viewer: MemberRecord, message: MessageRecord): Message {
  const readerId = viewer.user_id
  const chat = chatStore(app).chats.get(message.chat_id)!
  // Decided once and used for all the parts that depend on it. For a closed post content is
  // emptied, poll and file address are null, and meta shrinks to four fields. A new field that
  // reveals the content needs the same check.
  const closed = isClosed(app, viewer, message)
  const { album, album_i, author, access } = message.meta
  return {
    ...(closed && { locked: lockedPost(chat, message) }),
    id: message.id,
    chat_id: message.chat_id,
    sender_id: message.sender_id,
    sender: personOf(app, readerId, message.sender_id),
    type: message.type,
    content: closed ? "" : message.content,
    key_version: message.key_version,
    meta: closed
      ? { album, album_i, author, access }
      : { ...message.meta, ...(message.unlocked_by?.includes(readerId) && { paid: true }) },
    created_at: message.created_at,
    edited_at: message.edited_at ?? null,
    expires_at: message.expires_at ?? null,
    reads: message.reads,
    reactions: reactionsFor(readerId, message),
    played_by: message.played_by ?? [],
    once_opened: message.once_opened ?? [],
    live_last: message.live_last ?? null,
    poll: closed ? null : pollFor(readerId, message),
    views: viewsOf(message),
    comments: chat.channel ? commentCount(app, message.id) : undefined,
    file_url: closed ? null : fileUrlOf(message),
    reply_to: message.reply_to_id ? quoteFor(app, viewer, message.reply_to_id) : null,
    topic_id: message.topic_id ?? null,
  }
}

/** Highest id that reached anybody but the reader. */
export const deliveredFor = (members: MemberRecord[], readerId: number) =>
  members.reduce((most, member) => (member.user_id === readerId ? most : Math.max(most, member.delivered_to)), 0)

/**
 * Adds the viewer's own side to the channel settings. A subscription that has run out is sent as
 * null, so the client needn't compare dates, and the paid statistics are computed just for
 * administrators of an adult channel.
 */
function channelFor(app: Service, chat: ChatRecord, viewer: MemberRecord): Partial<Chat> {
  const { channel } = chat
  if (!channel) return {}
  const subUntil = viewer.sub_until ?? null
  return {
    ...channel,
    sub_until: subUntil && subUntil > app.clock.stamp() ? subUntil : null,
    can_buy: channel.adult && channel.sub_price > 0 && !isAdmin(viewer) && channel.adult_status === "approved",
    paid_stats: channel.adult && isAdmin(viewer) ? paidStats(app, chat.id) : undefined,
  }
}

export function chatFor(app: Service, viewer: MemberRecord): Chat {
  const store = chatStore(app)
  const readerId = viewer.user_id
  const chat = store.chats.get(viewer.chat_id)!
  const members = store.membersOf(chat.id)
  const group = chat.type === "group"
  const channel = chat.type === "channel"
  // In a direct chat the peer is the other member. When nobody else is in it, as in a chat with
  // oneself, the viewer stands in as peer, so the lookup doesn't fail.
  const peerId = group || channel ? null : (members.find((member) => member.user_id !== readerId) ?? viewer).user_id
  const peer = peerId === null ? null : personOf(app, readerId, peerId)
  const { unread, mentions } = store.unreadCount(viewer)
  // A banned chat stays in the result but without messages: no last one here, and an empty pinned
  // list below.
  const last = chat.banned ? undefined : store.lastFor(viewer)
  // Picks the copy of the current key sealed for this reader. Without a key version, or without a
  // copy for them, the chat goes out with key null.
  const ownKey = chat.key_version ? store.key(chat.id, chat.key_version)?.sealed[readerId] : undefined
  const mutedUntil = viewer.muted_until ?? null
  // Group members who may invite see both the link and the number of waiting requests; others get
  // null and 0.
  const admits = group && hasRight(chat, viewer, "invite")

  return {
    id: chat.id,
    type: chat.type,
    saved: chat.saved ?? false,
    service: chat.service ?? null,
    name: peer && !chat.saved ? peer.display_name : chat.name,
    avatar: peer ? (peer.avatar ?? null) : (chat.avatar ?? null),
    about: chat.about ?? "",
    official: peer?.official ?? false,
    ...(chat.channel && channelFor(app, chat, viewer)),
    peer,
    // Readers of a channel learn who leads it, and nobody else.
    members: members
      .filter((member) => !channel || member.role === "owner")
      .map((member) => ({ ...personOf(app, readerId, member.user_id), role: member.role })),
    members_count: members.length,
    key: ownKey ? { key_version: chat.key_version, ...ownKey } : null,
    unread,
    mentions,
    cleared_to: viewer.cleared_to,
    last_message: last ? messageFor(app, viewer, last) : null,
    delivered_id: deliveredFor(members, readerId),
    pinned: chat.banned
      ? []
      : chat.pinned.flatMap((id) => {
          // Pins belong to the whole chat, while sight is personal: an id whose message is gone or
          // hidden from this viewer is dropped, so two members can get lists of different length.
          const message = store.message(id)
          return message && store.sees(viewer, message) ? [messageFor(app, viewer, message)] : []
        }),
    pinned_at: viewer.pinned_at ?? null,
    archived: viewer.archived ?? false,
    muted: mutedUntil !== null && mutedUntil > app.clock.stamp(),
    muted_until: mutedUntil,
    notify_mode: viewer.notify_mode ?? "all",
    ttl_sec: chat.ttl_sec ?? 0,
    created_at: chat.created_at,
    my_role: viewer.role,
    my_rights:
      group && isAdmin(viewer)
        ? Object.fromEntries(ADMIN_RIGHTS.map((right) => [right, viewer.rights?.[right] !== false]))
        : undefined,
    perms: chat.perms,
    slow_sec: chat.slow_sec ?? 0,
    can_post: !channel || isAdmin(viewer),
    blocked: peerId !== null && isBlocked(app, readerId, peerId),
    blocked_by: peerId !== null && isBlocked(app, peerId, readerId),
    banned: chat.banned ?? false,
    topics: chat.topics ?? false,
    invite_code: admits || (channel && isAdmin(viewer)) ? (chat.invite_code ?? null) : null,
    auto_join: chat.auto_join ?? false,
    requests: admits ? (chat.requests?.length ?? 0) : 0,
    rekey: chat.rekey ?? false,
    reportable: !chat.saved && !chat.service && !peer?.official && (peer !== null || viewer.role !== "owner"),
  }
}
