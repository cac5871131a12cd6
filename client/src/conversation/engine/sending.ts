import type { PollState } from "@contract/message.ts"
import { pictureSize } from "@/core/media/pictures.ts"
import { newSendId } from "@/core/net/api.ts"
import { type ChatMessage, type MediaPayload, type MessagePayload, paymentSendId } from "../shared/message.ts"
import type { CardFields, ConversationActions, MediaToSend, SendOptions } from "./conversation.ts"
import type { OpenChat } from "./open-chat.ts"
import { isOutboxRefusal } from "./outbox.ts"
import { fileKind } from "./prepare-media.ts"
import type { Letter, SealedSend, Upload } from "./sealed-send.ts"
import type { Uploads } from "./uploads.ts"
import { waveformOf } from "./waveform.ts"
import { paidPostFields, wireFields } from "./wire-fields.ts"

type Sends = Pick<
  ConversationActions,
  | "sendText"
  | "sendFile"
  | "sendBlob"
  | "sendBotFile"
  | "sendVoice"
  | "sendCard"
  | "sendPoll"
  | "sendPayment"
  | "sendGiveaway"
  | "editMessage"
  | "retryMessage"
>

const quoteOf = ({ replyPreview }: SendOptions): Partial<ChatMessage> => (replyPreview ? { replyTo: replyPreview } : {})

/** What a poll shows until the server has it. */
function emptyPoll({ n, multi = false, anon = true, quiz }: NonNullable<CardFields["poll"]>): PollState {
  const counts = new Array<number>(n).fill(0)
  return { n, multi, anon, quiz: quiz !== undefined, counts, total: 0, mine: [], closed: false }
}

/** What can't be opened here is shown as the file that it is sent as. For one view it is refused instead. */
async function lookAt(picture: File, { once }: SendOptions): Promise<Partial<MediaPayload>> {
  const size = await pictureSize(picture)
  return size.w || once ? size : { t: "file" }
}

/** Words, files and cards. Those for bots and channels aren't sealed. */
export function createSending(chat: OpenChat, { send, edit, retry, drop }: SealedSend, { track }: Uploads) {
  /** `raw`: as it was picked. What is sent of it is made when its turn comes. */
  const sendMedia = async (
    media: MediaToSend & SendOptions & Pick<Letter, "raw" | "look">,
    upload: Upload,
  ): Promise<void> => {
    const { blob, mime, kind, thumb, album, album_i = 0, round, wave, raw, look } = media
    const canBeOnce = chat.isSealed && (kind === "image" || kind === "video") && !album && !round
    const once = canBeOnce && media.once ? kind : undefined
    const payload: MediaPayload = {
      t: kind,
      name: media.name,
      mime,
      size: blob.size,
      w: media.w,
      h: media.h,
      duration_ms: media.duration_ms,
      // What may be seen once has no small picture: that would be a second look.
      thumb: once ? undefined : (thumb ?? undefined),
      text: media.caption ?? "",
      ...(round && { round }),
      ...(wave?.length && { wave }),
      ...(once && { once: true }),
    }
    const place = album ? { album, album_i } : {}
    const fields = { ...wireFields(media), ephemeral: media.ephemeral, ...place, once, ...paidPostFields(media.access) }
    const file = blob.type === mime ? blob : new Blob([blob], { type: mime })
    const meta = once ? { once } : place
    await send(
      { payload, fields, blob: file, raw, look },
      { more: { localBlob: file, meta, ...quoteOf(media) }, upload, sendId: media.sendId },
    )
  }

  const actions: Sends = {
    async sendText(text, options = {}) {
      if (!text.trim()) return
      const fields = { ...wireFields(options), ...paidPostFields(options.access) }
      // Bots and channels are sent no card of an address.
      const preview = (chat.isSealed && options.preview) || undefined
      const payload = { t: "text" as const, text, preview }
      await send({ payload, fields }, { more: quoteOf(options), sendId: options.sendId })
    },

    sendFile: (file, options = {}) =>
      track((upload) => {
        upload.report(0)
        const mime = file.type || "application/octet-stream"
        const kind = fileKind(file)
        const raw = kind === "image" || (kind === "video" && !options.round)
        const look = kind === "image" ? lookAt(file, options) : undefined
        return sendMedia({ ...options, blob: file, mime, kind, name: file.name, raw, look }, upload)
      }),

    async sendBotFile(file, caption = "", options = {}) {
      const isBot = chat.record().type === "bot"
      if (chat.isSealed) throw new Error("Только для ботов и каналов")
      if (isBot && !/^(image|video)\//.test(file.type)) throw new Error("Боту можно отправить фото или видео")
      await actions.sendFile(file, { ...options, caption, ...(isBot && { album: undefined, access: undefined }) })
    },

    sendBlob: (media) => track((upload) => sendMedia(media, upload)),

    sendVoice(blob, mime, duration_ms, ephemeral, replyToId, wave, topicId) {
      const ending = mime.includes("ogg") ? "ogg" : mime.includes("mp4") ? "m4a" : "webm"
      const name = `voice-${Date.now()}.${ending}`
      const reply = replyToId ? { replyToId } : {}
      // A long recording takes a moment to measure, and must be safe by then.
      const look = wave ? undefined : waveformOf(blob).then((bars) => (bars.length ? { wave: bars } : {}))
      const media = { blob, mime, kind: "voice" as const, name, duration_ms, ephemeral, wave, look, topicId, ...reply }
      return track((upload) => sendMedia(media, upload))
    },

    async sendCard(payload, { sendId = newSendId(), ...fields } = {}) {
      const more = fields.poll && { poll: emptyPoll(fields.poll) }
      try {
        return await send({ payload, fields }, { more, sendId })
      } catch (error) {
        // It waits in the outbox and goes out by itself. Only a place to follow must not: it would be an old one by then.
        if (!fields.live && !isOutboxRefusal(error)) return null
        void drop(sendId)
        throw error
      }
    },

    async sendPoll({ q, options, multi, anon, quiz, access, sendId }) {
      const settings = { n: options.length, multi, anon: anon !== false, ...(quiz != null && { quiz }) }
      const poll = chat.isSealed ? settings : { ...settings, q, options }
      await actions.sendCard({ t: "poll", q, options }, { poll, sendId, ...paidPostFields(access) })
    },

    // Two presses may have been one payment, and both bring its answer: it has one card.
    async sendPayment({ note = "", ...payment }) {
      const payload = { t: "vlm" as const, note, ...payment }
      const sendId = payment.tx_id === undefined ? undefined : paymentSendId(payment.tx_id)
      if (chat.isSealed) await send({ payload, fields: {} }, { sendId }).catch(() => {})
    },
    async sendGiveaway({ id, total, count, mode, note }) {
      const payload = { t: "giveaway" as const, id, total, count, mode, note: note ?? "" }
      if (chat.isSealed) await send({ payload, fields: {} }, { sendId: `giveaway-${id}` }).catch(() => {})
    },

    async editMessage({ id, payload }, newText, sendId) {
      const text = newText.trim()
      if (!text) throw new Error("Пустое сообщение")
      await edit(Number(id), { ...payload, text } as MessagePayload, sendId)
    },
    async retryMessage({ client_id: sendId, failed, localBlob }) {
      if (!sendId || !failed) return
      const run = localBlob ? track((upload) => retry(sendId, upload)) : retry(sendId)
      // The new failure is marked on the message.
      await run.catch(() => {})
    },
  }

  return actions
}
