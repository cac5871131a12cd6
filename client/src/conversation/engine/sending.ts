import type { Message, PollState } from "@contract/message.ts"
import { ApiError, api } from "@/core/api.ts"
import { runSerial } from "@/core/async.ts"
import { encryptPayload } from "@/core/chat-keys.ts"
import { openFile, sealFile } from "@/core/file-sealer.ts"
import { storeMedia } from "@/core/media-vault.ts"
import { checkFileSize } from "@/core/uploads.ts"
import { mapMessage } from "../shared/decode.ts"
import { type ChatMessage, hasServerId, type MediaPayload, type MessagePayload } from "../shared/message.ts"
import { makeImageThumb } from "../shared/pictures.ts"
import { prepareMedia } from "../shared/prepare-media.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import { makeVideoThumb } from "../shared/videos.ts"
import type { ChatKeyHolder } from "./chat-key.ts"
import { claimSend, releaseSend } from "./claims.ts"
import type { CardFields, ConversationActions, MediaToSend, SendOptions } from "./conversation.ts"
import { changeMessage, removeMessages, replaceMessage, sendIdOf } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"
import { announceSends, isOutboxRefusal, resendOutboxItem, sendInOrder } from "./outbox.ts"
import {
  type OutboxItem,
  outboxFile,
  outboxItem,
  outboxList,
  outboxPatch,
  outboxPut,
  outboxRemove,
} from "./outbox-store.ts"
import { uploadCancelled } from "./resumable-upload.ts"
import type { ProgressRun, UploadProgress } from "./upload-progress.ts"

/** What a message is sealed from. Kept until it is in the outbox. */
interface Letter {
  /** Milliseconds since 1970. */
  at: number
  payload: MessagePayload
  /** Wire fields as JSON has them. */
  fields: Record<string, unknown>
  /** The plain file. */
  blob?: Blob
}

/** One that is being prepared or sent, and can be called off. */
interface Upload {
  stop: AbortController
  progress: ProgressRun
}

const newClientId = () => Math.random().toString(36).slice(2) + Date.now().toString(36)

let lastMoment = 0
/** Never the same twice: the outbox sends in this order. */
function nextMoment(): number {
  lastMoment = Math.max(Date.now(), lastMoment + 1)
  return lastMoment
}

/** In a form every value is a text; empty ones are left out. */
export function formFields(fields: Record<string, unknown>): Record<string, string> {
  const texts: Record<string, string> = {}
  for (const [name, value] of Object.entries(fields)) {
    if (value === undefined || value === null || value === "" || value === false) continue
    // The one flag that goes out as a word.
    const yes = name === "access_subs" ? "true" : "1"
    texts[name] = value === true ? yes : typeof value === "object" ? JSON.stringify(value) : String(value)
  }
  return texts
}

export const wireFields = ({ replyToId, forwardFrom, mentions, mentionAll, silent }: SendOptions) => ({
  reply_to_id: replyToId,
  forward_from: forwardFrom || undefined,
  mentions: mentions?.length ? mentions : undefined,
  mention_all: mentionAll || undefined,
  silent: silent || undefined,
})

type SealedActions = Pick<
  ConversationActions,
  | "sendFile"
  | "sendBlob"
  | "sendVoice"
  | "sendCard"
  | "sendPayment"
  | "sendGiveaway"
  | "editMessage"
  | "retryMessage"
  | "removeLocal"
  | "setTopic"
>

/** Sends of sealed chats. Each shows its copy at once; from then on it is in the list, whatever happens. */
export function createSending(chat: OpenChat, keys: ChatKeyHolder, progress: UploadProgress) {
  const letters = new Map<string, Letter>()
  const uploads = new Set<Upload>()
  let topic: number | null = null

  // Sealing takes its time, and the words have to stay in order.
  const inTurn = runSerial()

  const localId = (clientId: string) => `tmp-${clientId}`
  const changeCopy = (clientId: string, patch: Partial<ChatMessage>) =>
    chat.change((list) => changeMessage(list, localId(clientId), (copy) => ({ ...copy, ...patch })))
  const dropCopy = (clientId: string) => {
    letters.delete(clientId)
    chat.change((list) => removeMessages(list, ({ id }) => id === localId(clientId)))
  }
  const isOwnSend = (message: ChatMessage, clientId: string) =>
    sendIdOf(message) === clientId && message.sender_id === chat.app().user.id
  const localCopy = (clientId: string, at: number, more: Partial<ChatMessage>): ChatMessage => {
    const { user } = chat.app()
    return {
      id: localId(clientId),
      client_id: clientId,
      chat_id: chat.id,
      sender_id: user.id,
      sender: user,
      type: "e2e",
      content: "",
      meta: {},
      created_at: new Date(at).toISOString(),
      reads: [],
      reactions: [],
      pending: true,
      payload: { t: "text", text: "" },
      ...more,
    }
  }

  const track = async <T>(job: (upload: Upload) => Promise<T>): Promise<T> => {
    const upload = { stop: new AbortController(), progress: progress.begin() }
    uploads.add(upload)
    try {
      return await job(upload)
    } catch (error) {
      throw upload.stop.signal.aborted ? uploadCancelled() : error
    } finally {
      uploads.delete(upload)
      upload.progress.end()
    }
  }

  const seal = async (clientId: string, letter: Letter, upload?: Upload): Promise<OutboxItem> => {
    const { at, payload, blob } = letter
    const key = await keys.require()
    upload?.progress.report(0.05)
    const file = blob && (await sealFile(key, blob, upload?.stop.signal))
    upload?.progress.report(0.3)
    const body = {
      type: "e2e",
      content: encryptPayload(key, payload),
      key_version: Math.max(key.version, 1),
      client_id: clientId,
      ...letter.fields,
    }
    const head = { client_id: clientId, chat_id: chat.id, sender_id: chat.app().user.id, at }
    return file
      ? { ...head, kind: "form", fields: formFields(body), file, mime: blob.type }
      : { ...head, kind: "json", body }
  }

  /** The item of the outbox. What is not there yet is sealed and put there first: from then on it can't be lost. */
  const takeItem = async (clientId: string, upload?: Upload): Promise<OutboxItem> => {
    const letter = letters.get(clientId)
    if (letter) {
      const item = await seal(clientId, letter, upload)
      await outboxPut(item)
      letters.delete(clientId)
      return item
    }
    const stored = await outboxItem(chat.id, clientId)
    if (!stored) throw new ApiError("Файл уже недоступен — отправьте заново", { status: 410 })
    if (stored.refused) await outboxPatch(stored, { refused: undefined })
    return { ...stored, refused: undefined, file: await outboxFile(stored) }
  }

  /** The own message as the server has it, when its echo was faster than the answer. */
  const findEcho = (clientId: string) => {
    const { messages } = chat.store.getState()
    return messages.find((message) => hasServerId(message) && isOwnSend(message, clientId)) as Message | undefined
  }

  /** One try. Answers the server's message; null when another try runs already. */
  const attempt = async (clientId: string, upload?: Upload): Promise<Message | null> => {
    let claimed = false
    let queued = false
    const take = async () => {
      claimed = await claimSend(clientId)
      return claimed ? takeItem(clientId, upload) : null
    }
    try {
      const item = await (upload ? take() : inTurn(take))
      if (!item) return null
      queued = true
      if (!upload) return await sendInOrder(item)
      const onProgress = (done: number) => upload.progress.report(0.3 + 0.7 * done)
      return await resendOutboxItem(item, { signal: upload.stop.signal, onProgress })
    } catch (error) {
      if (upload?.stop.signal.aborted) {
        dropCopy(clientId)
        throw error
      }
      const echo = findEcho(clientId)
      if (echo) {
        // Only the answer was lost.
        await outboxRemove({ chat_id: chat.id, client_id: clientId })
        return echo
      }
      changeCopy(clientId, {
        pending: false,
        failed: (error as Error).message || "Не отправлено",
        netFail: queued && !isOutboxRefusal(error),
      })
      throw error
    } finally {
      if (claimed) releaseSend(clientId)
    }
  }

  /** The answer, or the echo that was faster, takes the copy's place. */
  const settle = async (clientId: string, row: Message): Promise<ChatMessage> => {
    const copy = chat.store.getState().messages.find((message) => isOwnSend(message, clientId))
    const message = mapMessage(row, chat.store.getState().chatKey)
    announceSends.onSent({ chat_id: chat.id, client_id: clientId, kind: "" }, row)
    // So that the sender never downloads the own file: the server may hold it for the others only.
    const file = copy?.localBlob
    if (file && !isViewOnce(message)) await storeMedia(row.id, file, file.type, chat.id)
    return message
  }

  const send = async (
    letter: Omit<Letter, "at">,
    more: Partial<ChatMessage> = {},
    upload?: Upload,
  ): Promise<ChatMessage> => {
    if (!chat.isSealed) throw new ApiError("Ключ чата недоступен", { status: 409 })
    const clientId = newClientId()
    const at = nextMoment()
    letters.set(clientId, { ...letter, at, fields: { ...letter.fields, topic_id: topic ?? undefined } })
    const copy = localCopy(clientId, at, { payload: letter.payload, topic_id: topic, ...more })
    chat.change((list) => [...list, copy])
    const row = await attempt(clientId, upload)
    return settle(clientId, row!)
  }

  const sendMedia = async (media: MediaToSend & SendOptions, upload: Upload): Promise<void> => {
    const { blob, mime, kind, name, w, h, duration_ms, thumb, caption = "", album, album_i = 0, round, wave } = media
    await checkFileSize(`/api/chats/${chat.id}/messages`, blob.size)
    const canBeOnce = (kind === "image" || kind === "video") && !album && !round
    const once = canBeOnce && media.once ? kind : undefined
    const payload: MediaPayload = {
      t: kind,
      name,
      mime,
      size: blob.size,
      w,
      h,
      duration_ms,
      thumb: once ? undefined : (thumb ?? undefined),
      text: caption,
      ...(round && { round }),
      ...(wave?.length && { wave }),
      ...(once && { once: true }),
    }
    const fields = {
      ...wireFields(media),
      ephemeral: media.ephemeral,
      ...(album && { album, album_i }),
      once,
    }
    const file = blob.type === mime ? blob : new Blob([blob], { type: mime })
    const meta = album ? { album, album_i } : once ? { once } : {}
    await send({ payload, fields, blob: file }, { localBlob: file, meta, ...quote(media) }, upload)
  }

  const actions: SealedActions = {
    setTopic(id) {
      topic = id
    },

    sendFile: (file, options = {}) =>
      track(async (upload) => {
        const { signal } = upload.stop
        const { round = false, once } = options
        const onProgress = (done: number) => upload.progress.report(done * 0.3)
        upload.progress.report(0)
        const media: MediaToSend = await prepareMedia(file, { keepVideo: round, onProgress, signal })
        if (media.kind === "image" && !once) media.thumb = await makeImageThumb(file)
        if (media.kind === "video" && !round) {
          const { thumb, ...size } = await makeVideoThumb(file)
          Object.assign(media, size, !once && { thumb })
        }
        signal.throwIfAborted()
        const duration_ms = options.duration_ms ?? media.duration_ms
        await sendMedia({ ...media, ...options, duration_ms }, upload)
      }),

    sendBlob: (media) => track((upload) => sendMedia(media, upload)),

    sendVoice(blob, mime, duration_ms, ephemeral, replyToId, wave) {
      const ending = mime.includes("ogg") ? "ogg" : mime.includes("mp4") ? "m4a" : "webm"
      const name = `voice-${Date.now()}.${ending}`
      const reply = replyToId ? { replyToId } : {}
      return actions.sendBlob({ blob, mime, kind: "voice", name, duration_ms, ephemeral, wave, ...reply })
    },

    sendCard(payload, fields: CardFields = {}) {
      return send({ payload, fields: { ...fields } }, { poll: fields.poll ? emptyPoll(fields.poll) : undefined })
    },

    async sendPayment({ amount, asset, note = "", tx_id }) {
      if (!chat.isSealed) return
      await send({ payload: { t: "vlm", amount, asset, note, tx_id }, fields: {} }).catch(() => {})
    },

    async sendGiveaway({ id, total, count, mode, note }) {
      if (!chat.isSealed) return
      await send({ payload: { t: "giveaway", id, total, count, mode, note }, fields: {} }).catch(() => {})
    },

    async editMessage({ id, type, payload }, newText) {
      const text = newText.trim()
      if (!text) throw new Error("Пустое сообщение")
      let body: object = { content: text }
      if (chat.isSealed && type === "e2e") {
        const key = await keys.require()
        body = { content: encryptPayload(key, { ...payload, text }), key_version: Math.max(key.version, 1) }
      }
      const { message: row } = await api<{ message: Message }>(`/api/messages/${id}`, { method: "PATCH", body })
      const message = mapMessage(row, chat.store.getState().chatKey) as ChatMessage & { id: number }
      chat.change((list) => replaceMessage(list, message))
    },

    async retryMessage({ client_id: clientId, failed, localBlob }) {
      if (!clientId || !failed) return
      changeCopy(clientId, { pending: true, failed: null, netFail: false })
      const run = async (upload?: Upload) => {
        const row = await attempt(clientId, upload)
        if (row) await settle(clientId, row)
      }
      // The new failure is marked on the message.
      await (localBlob ? track(run) : run()).catch(() => {})
    },

    removeLocal(id) {
      const copy = chat.store.getState().messages.find((message) => message.id === id)
      if (!copy?.client_id || hasServerId(copy)) return
      dropCopy(copy.client_id)
      void outboxRemove({ chat_id: chat.id, client_id: copy.client_id })
    },
  }

  return {
    ...actions,

    sendSealedText: (text: string, options: SendOptions) =>
      send(
        { payload: { t: "text", text, preview: options.preview ?? undefined }, fields: wireFields(options) },
        quote(options),
      ),

    track,

    markRefused: (clientId: string, failed: string) =>
      changeCopy(clientId, { pending: false, failed: failed || "Не отправлено", netFail: false }),

    cancelUploads() {
      for (const { stop } of uploads) stop.abort(uploadCancelled())
      progress.hide()
    },

    /** Shows what still waits on this device from before. */
    async restoreWaiting() {
      const { messages, chatKey } = chat.store.getState()
      const { user } = chat.app()
      const loaded = new Map(messages.map((message) => [sendIdOf(message), message]))
      for (const item of await outboxList(chat.id)) {
        const { client_id: clientId, at, fields, body, refused } = item
        const known = loaded.get(clientId)
        if (item.sender_id !== user.id) continue
        if (known) {
          // It was delivered; only the answer was lost.
          if (hasServerId(known)) await outboxRemove(item)
          continue
        }
        const wire = { ...fields, ...body } as Record<string, string | undefined>
        const row = localCopy(clientId, at, {
          content: wire.content ?? "",
          meta: {
            ...(wire.album && { album: wire.album, album_i: Number(wire.album_i ?? 0) }),
            ...(wire.once && { once: wire.once as "image" | "video" }),
          },
          topic_id: Number(wire.topic_id) || null,
          pending: !refused,
          failed: refused ?? null,
          netFail: false,
        })
        const copy = mapMessage(row as Message & ChatMessage, chatKey)
        const sealed = chatKey && (await outboxFile(item))
        const mime = item.mime || ("mime" in copy.payload && copy.payload.mime) || "application/octet-stream"
        const localBlob = sealed ? await openFile(chatKey, sealed, mime).catch(() => undefined) : undefined
        chat.change((list) =>
          list.some((message) => sendIdOf(message) === clientId) ? list : [...list, { ...copy, localBlob }],
        )
      }
    },
  }
}

export type SealedSends = ReturnType<typeof createSending>

const quote = ({ replyPreview }: SendOptions): Partial<ChatMessage> => (replyPreview ? { replyTo: replyPreview } : {})

/** What a poll shows until the server has it. */
function emptyPoll(settings: object): PollState {
  const { n, multi = false, anon = true, quiz } = settings as Partial<PollState> & { n: number; quiz?: unknown }
  return {
    n,
    multi,
    anon,
    quiz: quiz !== undefined,
    counts: new Array<number>(n).fill(0),
    total: 0,
    mine: [],
    closed: false,
  }
}
