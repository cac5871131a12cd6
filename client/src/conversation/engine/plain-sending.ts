import type { MessageReply } from "@contract/message.ts"
import { runSerial } from "@/core/base/async.ts"
import { messageOf } from "@/core/chats/message-of.ts"
import { ApiError, api } from "@/core/net/api.ts"
import { hasChatKey } from "@/core/vault/chat-keys.ts"
import type { ConversationActions, SendOptions } from "./conversation.ts"
import type { OpenChat } from "./open-chat.ts"
import { prepareMedia } from "./prepare-media.ts"
import type { Uploads } from "./uploads.ts"
import { formFields, paidPostFields, wireFields } from "./wire-fields.ts"

/** Sends of bot chats and channels, which carry plain messages. They show what the server has taken, and nothing before. */
export function createPlainSending(chat: OpenChat, { track }: Uploads) {
  const post = async (options: object) => {
    if (await hasChatKey(chat.id)) throw new ApiError("Ключ чата недоступен", { status: 409 })
    chat.checkAccount()
    chat.add(messageOf(await api<MessageReply>(`/api/chats/${chat.id}/messages`, { method: "POST", ...options })))
  }

  // Side by side, two quick ones could change places.
  const inTurn = runSerial()

  return {
    sendPlainText: (content: string, options: SendOptions) =>
      inTurn(() =>
        post({
          body: { type: "text", content, ...wireFields(options), ...paidPostFields(options.access) },
          idemKey: options.sendId,
        }),
      ),

    sendPlainPoll: (content: string, poll: object, { access, sendId }: Pick<SendOptions, "access" | "sendId">) =>
      post({ body: { type: "text", content, poll, ...paidPostFields(access) }, idemKey: sendId }),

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
        const { replyToId, forwardFrom, silent, album, album_i = 0, access } = options
        const inChannel = type === "channel" && { ...(album && { album, album_i }), ...paidPostFields(access) }
        const fields = {
          type: "text",
          content: caption,
          ...wireFields({ replyToId, forwardFrom, silent }),
          ...inChannel,
        }
        const form = new FormData()
        for (const [name, value] of Object.entries(formFields(fields))) form.set(name, value)
        // A picture that can't be opened here would be shown to everybody as a broken one.
        const isNoPicture = media.kind === "file" && type === "channel" && file.type.startsWith("image/")
        form.set("file", isNoPicture ? new Blob([media.blob]) : media.blob, media.name || file.name || "photo.jpg")
        await post({
          formData: form,
          signal,
          idemKey: options.sendId,
          onUpload: (done: number) => report(0.3 + 0.7 * done),
        })
      })
    },
  } satisfies Record<string, unknown> & Pick<ConversationActions, "sendBotFile">
}
