import type { Message } from "@contract/message.ts"
import { runSerial } from "@/core/base/async.ts"
import { ApiError } from "@/core/net/api.ts"
import { encryptPayload } from "@/core/vault/chat-keys.ts"
import { openFile, sealFile } from "@/core/vault/file-sealer.ts"
import { storeMedia } from "@/core/vault/media-vault.ts"
import { mapMessage } from "../shared/decode.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import type { ChatKeyHolder } from "./chat-key.ts"
import { claimSend, releaseSend, withClaim } from "./claims.ts"
import { type Letter, letters, type WrittenLetter } from "./letters.ts"
import { addCopy, changeMessage, removeMessages, sendIdOf } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"
import { announceSends, callOff, isOutboxRefusal, NOT_SENT, resendOutboxItem, sendInOrder } from "./outbox.ts"
import {
  type OutboxItem,
  outboxFile,
  outboxItem,
  outboxList,
  outboxPatch,
  outboxPut,
  outboxRemove,
} from "./outbox-store.ts"
import { formFields } from "./wire-fields.ts"

/** A file on its way, which can be called off. */
export interface Upload {
  stop: AbortController
  /** 0 to 1 */
  report(done: number): void
}

const newClientId = () => Math.random().toString(36).slice(2) + Date.now().toString(36)

let lastMoment = 0
/** Milliseconds since 1970, never the same twice: the outbox sends in this order. */
function nextMoment(): number {
  lastMoment = Math.max(Date.now(), lastMoment + 1)
  return lastMoment
}

/** Messages of sealed chats on their way out. Each shows its copy at once, and that stays until the server's takes its place. */
export function createSealedSend(chat: OpenChat, keys: ChatKeyHolder) {
  // Sealing takes its time, and the words have to stay in order.
  const inTurn = runSerial()
  let topic: number | null = null

  const localId = (clientId: string) => `tmp-${clientId}`
  const show = (copy: ChatMessage) => chat.change((list) => addCopy(list, copy))
  const changeCopy = (clientId: string, patch: Partial<ChatMessage>) => {
    const letter = letters.get(clientId)
    if (letter) letter.copy = { ...letter.copy, ...patch }
    chat.change((list) => changeMessage(list, localId(clientId), (copy) => ({ ...copy, ...patch })))
  }

  /** The copy or, once it is there, the server's message. */
  const findSent = (clientId: string) => {
    const me = chat.app().user.id
    const { messages } = chat.store.getState()
    return messages.findLast((message) => sendIdOf(message) === clientId && message.sender_id === me)
  }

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

  const dropCopy = (clientId: string) => {
    letters.delete(clientId)
    chat.change((list) => removeMessages(list, ({ id }) => id === localId(clientId)))
  }
  const drop = async (clientId: string) => {
    dropCopy(clientId)
    await callOff({ chat_id: chat.id, client_id: clientId })
  }

  const seal = async (clientId: string, letter: WrittenLetter, upload?: Upload): Promise<OutboxItem> => {
    const { at, payload, fields, blob } = letter
    const key = await keys.require()
    upload?.report(0.05)
    const file = blob && (await sealFile(key, blob, upload?.stop.signal))
    upload?.report(0.3)
    const content = encryptPayload(key, payload)
    const body = { type: "e2e", content, key_version: Math.max(key.version, 1), client_id: clientId, ...fields }
    const head = { client_id: clientId, chat_id: chat.id, sender_id: letter.copy.sender_id, at }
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

  /** Every open view of the chat puts the server's message in the copy's place. */
  const settle = async (clientId: string, row: Message): Promise<void> => {
    const copy = findSent(clientId)
    const file = copy && !isViewOnce(copy) && copy.localBlob
    announceSends.onSent({ chat_id: chat.id, client_id: clientId }, row)
    // So that the sender never downloads the own file: the server may hold it for the others only.
    if (file) await storeMedia(row.id, file, file.type, chat.id)
  }

  /** One try. Answers the server's message; null when another try runs already. */
  const attempt = async (clientId: string, upload?: Upload): Promise<Message | null> => {
    let claimed = false
    let queued = false
    const onSent = (row: Message) => settle(clientId, row)
    const take = async () => {
      claimed = await claimSend(clientId)
      return claimed ? takeItem(clientId, upload) : null
    }
    try {
      const item = await (upload ? take() : inTurn(take))
      if (!item) return null
      queued = true
      if (item.kind === "json") return await sendInOrder(item, onSent)
      const onProgress = (done: number) => upload?.report(0.3 + 0.7 * done)
      return await resendOutboxItem(item, onSent, { stop: upload?.stop, onProgress })
    } catch (error) {
      if (upload?.stop.signal.aborted) {
        await drop(clientId)
        throw error
      }
      const sent = findSent(clientId)
      if (sent && hasServerId(sent)) {
        // Only the answer was lost: the socket has told of the message.
        await onSent(sent)
        await outboxRemove({ chat_id: chat.id, client_id: clientId })
        return sent
      }
      const netFail = queued && !isOutboxRefusal(error)
      changeCopy(clientId, { pending: false, failed: (error as Error).message || NOT_SENT, netFail })
      // The chat may have been closed and opened again since.
      if (!netFail) announceSends.onRefused({ chat_id: chat.id, client_id: clientId }, error as Error)
      throw error
    } finally {
      if (claimed) releaseSend(clientId)
    }
  }

  /** The plain file of an item that has one. */
  const openItem = async (item: OutboxItem): Promise<Blob | undefined> => {
    const file = item.kind === "form" && (await outboxFile(item))
    return file ? openFile(await keys.require(), file, item.mime || "application/octet-stream") : undefined
  }

  /** It was delivered; only the answer was lost. */
  const finish = (item: OutboxItem, id: number) =>
    // Whoever sends it at this moment hears the answer.
    withClaim(item.client_id, async () => {
      const file = item.fields?.once ? undefined : await openItem(item)
      if (file) await storeMedia(id, file, file.type, chat.id)
      await outboxRemove(item)
    })

  return {
    setTopic(id: number | null) {
      topic = id
    },

    /** `more`: what the copy shows beside its payload. */
    async send(letter: Letter, more: Partial<ChatMessage> = {}, upload?: Upload): Promise<ChatMessage> {
      if (!chat.isSealed) throw new ApiError("Ключ чата недоступен", { status: 409 })
      const clientId = newClientId()
      const at = nextMoment()
      const copy = localCopy(clientId, at, { payload: letter.payload, topic_id: topic, ...more })
      letters.set(clientId, { ...letter, at, copy, fields: { ...letter.fields, topic_id: topic ?? undefined } })
      show(copy)
      return mapMessage((await attempt(clientId, upload))!, chat.store.getState().chatKey)
    },

    async retry(clientId: string, upload?: Upload): Promise<void> {
      changeCopy(clientId, { pending: true, failed: null, netFail: false })
      await attempt(clientId, upload)
    },

    removeLocal(id: number | string) {
      const copy = chat.store.getState().messages.find((message) => message.id === id)
      if (copy?.client_id && !hasServerId(copy)) void drop(copy.client_id)
    },

    markRefused(clientId: string, failed: string, isGone: boolean) {
      if (isGone) dropCopy(clientId)
      else changeCopy(clientId, { pending: false, failed: failed || NOT_SENT, netFail: false })
    },

    /** Shows what still waits on this device from before. */
    async restoreWaiting(): Promise<void> {
      for (const { copy } of letters.values()) if (copy.chat_id === chat.id) show(copy)
      for (const item of await outboxList(chat.id)) {
        const { client_id: clientId, sender_id, at, fields, body, refused } = item
        if (sender_id !== chat.app().user.id) continue
        const known = findSent(clientId)
        if (known) {
          if (hasServerId(known)) finish(item, known.id).catch(() => {})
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
        show(mapMessage(row as Message & ChatMessage, chat.store.getState().chatKey))
        openItem(item)
          .then((localBlob) => localBlob && changeCopy(clientId, { localBlob }))
          .catch(() => {})
      }
    },
  }
}

export type SealedSend = ReturnType<typeof createSealedSend>
