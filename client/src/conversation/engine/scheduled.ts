import type { MessageReply } from "@contract/message.ts"
import type { ScheduledListReply, ScheduledMessage, ScheduledReply } from "@contract/scheduled.ts"
import { messageOf } from "@/core/chats/message-of.ts"
import { ApiError, api, newSendId } from "@/core/net/api.ts"
import { toServiceTime } from "@/core/net/service-clock.ts"
import { NO_ANSWER } from "@/core/net/transport.ts"
import { decryptPayload, encryptPayload } from "@/core/vault/chat-keys.ts"
import { sealFile } from "@/core/vault/file-sealer.ts"
import type { MessagePayload } from "../shared/message.ts"
import { readPayload } from "../shared/payload.ts"
import type { ChatKeyHolder } from "./chat-key.ts"
import type { ConversationActions, SendOptions } from "./conversation.ts"
import { prepareFile } from "./make-ready.ts"
import type { OpenChat } from "./open-chat.ts"
import { rerun } from "./rerun.ts"
import type { SealedSend } from "./sealed-send.ts"
import type { Uploads } from "./uploads.ts"
import { formFields, wireFields } from "./wire-fields.ts"

const byTime = (a: ScheduledMessage, b: ScheduledMessage) =>
  a.send_at === b.send_at ? a.id - b.id : a.send_at < b.send_at ? -1 : 1

type Actions = Pick<
  ConversationActions,
  "schedPayload" | "scheduleText" | "scheduleFile" | "cancelScheduled" | "sendScheduledNow"
>

/** Messages that the service keeps, sealed, and sends at their time. */
export function createScheduled(chat: OpenChat, keys: ChatKeyHolder, { topicFor }: SealedSend, { track }: Uploads) {
  const path = `/api/chats/${chat.id}/scheduled`
  const change = (edit: (list: ScheduledMessage[]) => ScheduledMessage[]) =>
    chat.store.setState(({ scheduled }) => ({ scheduled: edit(scheduled).sort(byTime) }))
  const without = (id: number) => (list: ScheduledMessage[]) => list.filter((message) => message.id !== id)
  const take = ({ scheduled }: Partial<ScheduledReply>) => {
    if (typeof scheduled?.id !== "number") throw new ApiError(NO_ANSWER)
    change((list) => [...without(scheduled.id)(list), scheduled])
    return scheduled
  }

  const seal = async (payload: MessagePayload, date: Date, { sendId = newSendId(), ...options }: SendOptions) => {
    const fields = wireFields(options)
    const topic_id = topicFor(fields)
    const key = await keys.require()
    chat.checkAccount()
    return {
      content: encryptPayload(key, payload),
      key_version: Math.max(key.version, 1),
      send_at: toServiceTime(date),
      client_id: sendId,
      ...fields,
      topic_id,
    }
  }

  const actions: Actions = {
    schedPayload({ content }) {
      const { chatKey } = chat.store.getState()
      return chatKey ? readPayload(decryptPayload(chatKey, content)) : { t: "error", text: "Нет ключа чата" }
    },

    async scheduleText(typed, date, options = {}) {
      const text = typed.trim()
      if (!text) throw new ApiError("Пустое сообщение", { status: 400 })
      const body = await seal({ t: "text", text, preview: options.preview ?? undefined }, date, options)
      return take(await api<ScheduledReply>(path, { method: "POST", body }))
    },

    scheduleFile: (file, date, options = {}) =>
      track(async ({ stop: { signal }, report }) => {
        report(0.05)
        const key = await keys.require()
        const onProgress = (done: number) => report(done * 0.3)
        const { blob, payload } = await prepareFile(file, { text: options.caption ?? "" }, path, { signal, onProgress })
        const sealed = await sealFile(key, blob, signal)
        const form = new FormData()
        for (const [name, value] of Object.entries(formFields(await seal(payload, date, options))))
          form.set(name, value)
        form.set("file", sealed, "blob.bin")
        const onUpload = (done: number) => report(0.3 + 0.7 * done)
        return take(await api<ScheduledReply>(path, { method: "POST", formData: form, signal, onUpload }))
      }),

    async cancelScheduled(id) {
      await api(`/api/scheduled/${id}`, { method: "DELETE" })
      change(without(id))
    },

    async sendScheduledNow(id) {
      const message = messageOf(await api<MessageReply>(`/api/scheduled/${id}/send`, { method: "POST" }))
      change(without(id))
      chat.add(message)
    },
  }

  return {
    actions,
    /** Bot chats and channels have none. */
    load: rerun(async () => {
      if (!chat.isSealed) return
      const reply = await api<Partial<ScheduledListReply>>(path).catch(() => null)
      if (reply) change(() => reply.scheduled ?? [])
    }),
  }
}
