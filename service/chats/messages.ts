/*
 * Registers the HTTP routes that send, list, find by date, edit, delete and hide messages and take
 * reports of finished downloads, plus a sweep each second that removes expired ones. A request
 * first goes through openChat or openMessage, which yield the caller's own membership along with
 * the chat, and the replies are built for that membership by messageFor. A send gathers a draft
 * from form fields, a finished upload and the settings in meta, then hands it to postMessage in
 * one go. Edits and deletions change the store first and announce afterwards, so what others
 * receive is built from the new state.
 */
import type { MessageAtReply, MessageReply, MessagesReply } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { serverTime } from "../base/clock.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import { fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import type { Service } from "../base/service.ts"
import { botHears } from "./bots.ts"
import {
  announce,
  announceChat,
  checkMayWrite,
  DEVICES_MS,
  keepOwn,
  openChat,
  openMessage,
  postMessage,
  releaseFile,
  removeMessages,
} from "./chat-ops.ts"
import type { Draft, MessageRecord } from "./chat-records.ts"
import { hasRight, isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { messageFor, personOf } from "./chat-views.ts"
import { noteAction } from "./group-log.ts"
import {
  checkPace,
  checkRights,
  checkSealed,
  isPlain,
  LONGEST_TEXT,
  readContent,
  readFields,
  readMeta,
} from "./message-fields.ts"
import { pollFrom } from "./polls.ts"
import { topicFor } from "./topics.ts"
import { checkSize, finishedUpload, largestForm } from "./uploads.ts"

/**
 * Used when no limit is given, and also when the given one isn't a number or comes out as 0.
 */
const PAGE = 60

/**
 * Looked up by the part of the mime type before the slash: "audio/ogg" gives "voice", while
 * "application/pdf" finds no entry and falls back to "file".
 */
const KINDS: Record<string, string> = { image: "image", video: "video", audio: "voice" }
const kindOf = (mime: string) => KINDS[mime.split("/")[0]!] ?? "file"

export function messages(app: Service) {
  const { http, clock, state } = app
  const store = chatStore(app)

  // Everything that can refuse the message comes before the upload is taken or the bytes are kept,
  // and postMessage gets a complete draft. Keep new checks above that point, or a refused send
  // leaves a file behind with no message.
  async function send(call: Call): Promise<MessageReply> {
    const fields = readFields(call)
    const formFile = fields.file
    const bytes = formFile && new Uint8Array(await formFile.arrayBuffer())
    // From here on nothing waits: two tries of one message at once can't both find it missing.
    const clientId = fields.id("client_id")
    // A retry is answered before rights and pace are checked, so a message that went through once
    // isn't refused or counted when its reply got lost.
    const stored = clientId && store.sentBy(call.user.id, clientId)
    if (stored) return repeated(call.user, stored)

    const entry = openChat(app, call.user.id, call.params.id)
    const { chat, me } = entry
    const uploadId = fields.text("upload_id")
    const hasFile = Boolean(bytes || uploadId)
    const content = readContent(chat, fields, hasFile)
    checkRights(app, entry, hasFile)
    checkPace(app, entry, fields.text("album"))
    // The upload is merely looked up here. Its take() waits until the checks below have passed, so
    // a send they refuse hasn't used it up.
    const upload = uploadId ? finishedUpload(app, call.user.id, uploadId) : null
    if (bytes) checkSize(app, call.user, bytes.length)
    const meta = readMeta(entry, fields, { clientId, author: call.user.display_name, now: clock.now() })
    const poll = pollFrom(fields.parsed("poll"), isPlain(chat))
    // The texts of the options travel in meta, while votes and settings live in the poll record. A
    // poll in a chat that isn't plain has no readable options, so meta.poll stays unset.
    if (poll?.options) meta.poll = { options: poll.options }
    const replyTo = store.message(fields.number("reply_to_id") ?? 0)

    const draft: Draft = {
      ...content,
      meta,
      poll: poll?.record,
      topic_id: topicFor(app, entry, fields.number("topic_id")),
    }
    // A reply to a message of another chat, or to one the sender can't see, isn't refused: it is
    // posted without the link, so nothing about the other message gets out.
    if (replyTo?.chat_id === chat.id && store.sees(me, replyTo)) draft.reply_to_id = replyTo.id
    // Whoever has paid for an album has paid for what is still on its way.
    if (meta.album && meta.access?.price) {
      // Takes the sender's latest earlier part of the same album. If three photos are sent and
      // somebody pays after the first, the second takes over the first one's unlocked_by, and the
      // third that of the second.
      const before = store
        .lineOf(chat.id)
        .findLast((before) => before.meta.album === meta.album && before.sender_id === me.user_id)
      draft.unlocked_by = before?.unlocked_by
    }
    // When a request has both an upload and form bytes, the upload goes first.
    const file = upload?.take() ?? (bytes && keepFile(state, bytes))
    if (file) {
      draft.file = file
      const members = store.membersOf(chat.id).map((member) => member.user_id)
      // With members 1, 2 and 3 and sender 1, a message for one view awaits 2 and 3. An ephemeral
      // one awaits all three, along with the ids of their sessions, because the sender's other
      // devices need the file too. If both settings are on, the one-view rule wins.
      if (meta.once) draft.awaiting = members.filter((id) => id !== me.user_id)
      // In the chat with oneself it stays, for every device to come.
      else if (meta.ephemeral && members.length > 1) {
        draft.awaiting = members
        draft.devices = members.flatMap((id) => app.accounts.sessionsOf(id)).map(({ id }) => id)
      }
      if (isPlain(chat)) {
        // A form file of unknown type has an empty string here, not undefined, so ?? would let it
        // through.
        const mime = formFile?.type || "application/octet-stream"
        const size = upload?.size ?? bytes?.length
        meta.external = { url: fileUrl(file), kind: kindOf(mime), name: formFile?.name ?? "file", mime, size }
      }
    }
    const message = postMessage(app, chat, call.user.id, draft)
    if (draft.devices?.length) {
      // The message is looked up again when the time is up, since it may have been removed while
      // the timer ran.
      clock.after(DEVICES_MS, () => {
        const kept = store.message(message.id)
        if (kept) releaseFile(app, kept, 0)
      })
    }
    if (chat.type === "bot") botHears(app, chat, message)
    return { message: messageFor(app, me, message) }
  }

  // Answers a send whose client id is already known. If the message was removed since, or the
  // sender has left the chat, the retry gets 410 and nothing is posted a second time.
  const repeated = (user: UserRecord, message: MessageRecord): MessageReply => {
    const member = store.member(message.chat_id, user.id)
    if (message.gone || !member) throw new Failure(410, "Сообщение уже удалено", "MESSAGE_GONE")
    return { message: messageFor(app, member, message) }
  }

  http.post("/api/chats/:id{[0-9]+}/messages", send, {
    limit: largestForm(app),
    hasEnded: ({ message }: MessageReply) => !store.message(message.id),
  })

  http.get("/api/chats/:id{[0-9]+}/messages", ({ user, params, query }): MessagesReply => {
    const { me } = openChat(app, user.id, params.id)
    // Keeps the page between 1 and 200 whole messages: "abc" and 0 give 60, -5 gives 1, 12.7 gives
    // 12 and 500 gives 200.
    const limit = Math.min(Math.max(Math.trunc(Number(query.limit ?? PAGE)) || PAGE, 1), 200)
    // A missing value stays undefined, which asks for no bound, while an unreadable one becomes 0
    // and is passed on as a bound.
    const before = query.before === undefined ? undefined : Number(query.before) || 0
    const page = store.history(me, { limit, before, files: query.files === "1" })
    return { messages: page.map((message) => messageFor(app, me, message)) }
  })

  http.get("/api/chats/:id{[0-9]+}/messages/at", ({ user, params, query }): MessageAtReply => {
    const { me } = openChat(app, user.id, params.id)
    const time = Date.parse(query.t ?? "")
    if (Number.isNaN(time)) throw badInput("Неверная дата")
    // Dates before 1970 count as the start of 1970. When no message is found the reply is an empty
    // object, not an error.
    return store.messageAt(me, serverTime(Math.max(time, 0))) ?? {}
  })

  http.patch("/api/messages/:id{[0-9]+}", ({ user, params, body }): MessageReply => {
    const entry = openMessage(app, user.id, params.id)
    const { chat, me, message } = entry
    // In a channel an admin may edit posts that others wrote. System messages can't be edited by
    // anyone.
    const ownPost = message.sender_id === user.id || (chat.type === "channel" && isAdmin(me))
    if (!ownPost || message.type === "system") throw forbidden("Изменить можно только своё сообщение")
    checkMayWrite(app, entry)
    if (message.type === "e2e") {
      // Without a key version in the request the message keeps its own, or 1 if it has none. The
      // check runs before either field is assigned, so a refused edit leaves text and version
      // matching each other.
      const keyVersion = Number(body.key_version ?? message.key_version ?? 1)
      message.content = checkSealed(chat, body.content, keyVersion)
      message.key_version = keyVersion
    } else {
      // Trimming comes first, so a text of spaces counts as empty and spaces at the ends don't
      // count towards the longest length.
      const text = typeof body.content === "string" ? body.content.trim() : ""
      if (!text) throw badInput("Пустое сообщение")
      if (text.length > LONGEST_TEXT) throw badInput("Слишком длинное сообщение")
      message.content = text
    }
    message.edited_at = clock.stamp()
    store.saveMessage(message)
    announce(app, chat, "message:edited", (viewer) => messageFor(app, viewer, message))
    announceChat(app, chat)
    return { message: messageFor(app, me, message) }
  })

  http.delete("/api/messages/:id{[0-9]+}", ({ user, params }) => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    const shared = chat.type === "group" || chat.type === "channel"
    // Outside groups and channels nobody but the sender can delete for everybody, whatever rights
    // a member has.
    if (message.sender_id !== user.id && !(shared && hasRight(chat, me, "delete"))) {
      throw forbidden("Удалить у всех можно только своё сообщение")
    }
    removeMessages(app, chat, [message])
    // Goes into the group's log just when somebody else's message was removed; taking back one's
    // own leaves no entry.
    if (chat.type === "group" && message.sender_id !== user.id) {
      const { display_name } = personOf(app, user.id, message.sender_id)
      noteAction(app, chat.id, user.id, `удалил(а) сообщение участника: ${display_name}`)
    }
    announce(app, chat, "message:deleted", () => ({ chat_id: chat.id, message_id: message.id }))
    announceChat(app, chat)
  })

  // Hides the message from this person alone. Their own sockets get the same event as for a real
  // deletion, so their other devices drop it too, and their claim on the file is released.
  http.post("/api/messages/:id{[0-9]+}/hide", ({ user, params }) => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    store.hideMessage(me, message)
    releaseFile(app, message, user.id)
    const gone = { chat_id: chat.id, message_id: message.id }
    app.sockets.sendTo(user.id, "message:deleted", () => gone)
    keepOwn(app, me)
  })

  // The session id is passed on so that the file is released for this one device. For messages
  // that aren't ephemeral, or a person who keeps media, the report changes nothing.
  http.post("/api/messages/:id{[0-9]+}/downloaded", ({ user, session, params }) => {
    const { message } = openMessage(app, user.id, params.id)
    // In no-trace mode all of the person's devices are to find it here; one of them may not have heard of it yet.
    if (message.meta.ephemeral && !app.accounts.logins.get(user.id)?.keep_media) {
      releaseFile(app, message, user.id, session.id)
    }
  })

  clock.everySecond(() => {
    const expired = store.expired(clock.stamp())
    // Grouped by chat, so that five messages expiring together in two chats cause two removals and
    // two chat updates rather than five.
    for (const chatId of new Set(expired.map((message) => message.chat_id))) {
      const chat = store.chats.get(chatId)!
      removeMessages(
        app,
        chat,
        expired.filter((message) => message.chat_id === chatId),
      )
      announceChat(app, chat)
    }
  })
}
