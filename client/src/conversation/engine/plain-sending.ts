import type { MessageReply } from "@contract/message.ts"
import { raise } from "@/core/base/window-events.ts"
import { messageOf } from "@/core/chats/message-of.ts"
import { ApiError, api, newSendId } from "@/core/net/api.ts"
import { hasChatKey } from "@/core/vault/chat-keys.ts"
import type { ConversationActions, SendOptions } from "./conversation.ts"
import type { OpenChat } from "./open-chat.ts"
import { sendPlain } from "./outbox.ts"
import { prepareMedia } from "./prepare-media.ts"
import { letters, type SealedSend } from "./sealed-send.ts"
import type { Uploads } from "./uploads.ts"
import { formFields, paidPostFields, wireFields } from "./wire-fields.ts"

/** Sends of bot chats and channels, which carry plain messages. Of files they show what the server has taken. */
export function createPlainSending(chat: OpenChat, { begin }: SealedSend, { track }: Uploads) {
  const post = async (options: object) => {
    if (await hasChatKey(chat.id)) throw new ApiError("Ключ чата недоступен", { status: 409 })
    chat.checkAccount()
    return messageOf(await api<MessageReply>(`/api/chats/${chat.id}/messages`, { method: "POST", ...options }))
  }

  return {
    async sendPlainText(content: string, { sendId = newSendId(), ...options }: SendOptions) {
      const name = { chat_id: chat.id, client_id: sendId }
      const fields = { ...wireFields(options), ...paidPostFields(options.access) }
      const body = { type: "text", content, client_id: sendId, ...fields }
      begin(sendId, { payload: { t: "text", text: content }, fields }, { type: "text", replyTo: options.replyPreview })
      try {
        const message = await sendPlain(name, (signal) => post({ body, idemKey: sendId, signal }))
        raise("vm:outbox-sent", { ...name, message })
      } catch (error) {
        raise("vm:outbox-back", name)
        throw error
      } finally {
        letters.delete(sendId)
      }
    },

    async sendPlainPoll(content: string, poll: object, { access, sendId }: Pick<SendOptions, "access" | "sendId">) {
      chat.add(await post({ body: { type: "text", content, poll, ...paidPostFields(access) }, idemKey: sendId }))
    },

    async sendBotFile(file, caption = "", options = {}) {
      const { type } = chat.record()
      if (chat.isSealed) throw new Error("Только для ботов и каналов")
      chat.checkAccount()
      if (type === "bot" && !/^(image|video)\//.test(file.type)) {
        throw new Error("Боту можно отправить фото или видео")
      }
      await track(async ({ stop: { signal }, report }) => {
        const onProgress = (done: number) => report(done * 0.3)
        const ready = options.kind && { blob: file, kind: options.kind, name: file.name }
        const media = ready ?? (await prepareMedia(file, { onProgress, signal }))
        signal.throwIfAborted()
        const { replyToId, forwardFrom, silent, album, album_i = 0, access, sendId } = options
        const inChannel = type === "channel" && { ...(album && { album, album_i }), ...paidPostFields(access) }
        const fields = {
          type: "text",
          content: caption,
          client_id: sendId,
          ...wireFields({ replyToId, forwardFrom, silent }),
          ...inChannel,
        }
        const form = new FormData()
        for (const [name, value] of Object.entries(formFields(fields))) form.set(name, value)
        // A picture that can't be opened here would be shown to everybody as a broken one.
        const isNoPicture = media.kind === "file" && type === "channel" && file.type.startsWith("image/")
        form.set("file", isNoPicture ? new Blob([media.blob]) : media.blob, media.name || file.name || "photo.jpg")
        const onUpload = (done: number) => report(0.3 + 0.7 * done)
        chat.add(await post({ formData: form, signal, idemKey: sendId, onUpload }))
      })
    },
  } satisfies Record<string, unknown> & Pick<ConversationActions, "sendBotFile">
}
