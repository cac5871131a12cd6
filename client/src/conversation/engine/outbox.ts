import type { Message, MessageReply } from "@contract/message.ts"
import { runSerial } from "@/core/base/async.ts"
import { raise } from "@/core/base/window-events.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import type { OutboxCallbacks } from "@/core/chats/conversation-link.ts"
import { ApiError, api } from "@/core/net/api.ts"
import { NO_CONNECTION } from "@/core/net/transport.ts"
import { withClaim } from "./claims.ts"
import {
  isMine,
  type OutboxItem,
  outboxChats,
  outboxFile,
  outboxItem,
  outboxList,
  outboxPatch,
  outboxRemove,
} from "./outbox-store.ts"
import {
  RESUMABLE_UPLOAD_MIN,
  resumableUpload,
  type UploadOptions,
  uploadCancelled,
  withLimit,
} from "./resumable-upload.ts"

const POST_TIMEOUT_MS = 30_000
const OTHER_TABS_MS = 10_000
export const NOT_SENT = "Не отправлено"
/** The server took the message once, and it was deleted since. */
export const MESSAGE_GONE = "MESSAGE_GONE"

type SendControl = Pick<UploadOptions, "onProgress"> & { stop?: AbortController }

/** A final refusal, never repeated by itself. Without a status nobody has refused anything yet. */
export function isOutboxRefusal(error: unknown): boolean {
  const { code, status = 0 } = error as Partial<ApiError>
  return code === "SLOW_MODE" || (status > 0 && status < 500 && status !== 429)
}

type SendName = Pick<OutboxItem, "chat_id" | "client_id">

/** What an open chat hears of a send that ended, whoever made it. */
export const announceSends = {
  onSent({ chat_id, client_id }: SendName, message: Message) {
    raise("vm:outbox-sent", { chat_id, client_id, message })
  },
  onRefused({ chat_id, client_id }: SendName, { message: error, code }: Error & { code?: string }) {
    raise("vm:outbox-refused", { chat_id, client_id, error: error || NOT_SENT, code })
  },
} satisfies OutboxCallbacks

export function outboxForm({ fields = {}, file }: OutboxItem, uploadId?: string): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) if (value) form.set(name, value)
  form.set("retry", "1")
  if (uploadId) form.set("upload_id", uploadId)
  else if (file) form.set("file", file, "blob.bin")
  return form
}

async function post(item: OutboxItem, signal: AbortSignal, { onProgress }: SendControl): Promise<Message> {
  const path = `/api/chats/${item.chat_id}/messages`
  const send = (options: object) =>
    withLimit(POST_TIMEOUT_MS, signal, async (limit, goOn) => {
      const onUpload = (done: number) => {
        goOn()
        onProgress?.(done)
      }
      const form = "formData" in options && { onUpload }
      return (await api<MessageReply>(path, { method: "POST", ...options, ...form, signal: limit })).message
    })
  if (item.kind === "json") return send({ body: { ...item.body, retry: true } })
  if (!item.file) throw new ApiError("Файл уже недоступен — отправьте заново", { status: 410 })
  if (item.file.size <= RESUMABLE_UPLOAD_MIN) return send({ formData: outboxForm(item) })
  const uploadId = await resumableUpload(item.file, {
    signal,
    onProgress,
    uploadId: item.upload_id,
    onId: (upload_id) => outboxPatch(item, { upload_id }),
  })
  return send({ formData: outboxForm(item, uploadId) })
}

/** What is on its way, by send id. */
const stops = new Map<string, AbortController>()
onAccountWipe(() => {
  for (const stop of stops.values()) stop.abort(uploadCancelled())
})

/** Takes a message out of the outbox, also while it is being sent: nobody wants it to arrive any more. */
export async function callOff(name: SendName): Promise<void> {
  stops.get(name.client_id)?.abort(uploadCancelled())
  await outboxRemove(name)
}

type TakeSent = (message: Message) => void | Promise<void>

/** Sends a stored item that nobody else sends. It goes after `onSent`: until then nothing else may hold the sender's file. */
export async function resendOutboxItem(
  item: OutboxItem,
  onSent: TakeSent,
  control: SendControl = {},
): Promise<Message> {
  // Whoever has signed in since must not say what the person before wanted to say.
  if (!isMine(item)) throw new ApiError(NO_CONNECTION)
  const { stop = new AbortController() } = control
  stops.set(item.client_id, stop)
  let message: Message
  try {
    message = await post(item, stop.signal, control)
  } catch (error) {
    const { code, message: refused } = error as ApiError
    if (code === "CANCELLED" || code === MESSAGE_GONE) await outboxRemove(item)
    else if (isOutboxRefusal(error)) await outboxPatch(item, { refused: refused || NOT_SENT })
    throw error
  } finally {
    stops.delete(item.client_id)
  }
  await onSent(message)
  await outboxRemove(item)
  return message
}

/** Fails only where another try may help. */
async function sendWaiting({ chat_id, client_id }: OutboxItem, { onSent, onRefused }: OutboxCallbacks): Promise<void> {
  // Another tab may have sent it since the list was read.
  const stored = await outboxItem(chat_id, client_id)
  if (!stored || stored.refused) return
  const item = { ...stored, file: await outboxFile(stored) }
  try {
    await resendOutboxItem(item, (message) => onSent(item, message))
  } catch (error) {
    if (!isOutboxRefusal(error)) throw error
    if ((error as ApiError).code !== "CANCELLED") onRefused(item, error as Error)
  }
}

const lines = new Map<number, ReturnType<typeof runSerial>>()

/** After the same of another tab, unless that one has fallen asleep over it. */
async function afterOtherTabs<T>(name: string, job: () => Promise<T>): Promise<T> {
  if (!navigator.locks) return job()
  let begun = false
  const begin = () => {
    begun = true
    return job()
  }
  return navigator.locks
    .request(name, { signal: AbortSignal.timeout(OTHER_TABS_MS) }, begin)
    .catch((error) => (begun ? Promise.reject(error) : job())) as Promise<T>
}

/**
 * Words of one chat go out one after another: the others read them in the order in which they were written. Nothing else
 * keeps them apart: who holds a claim may stand in the line behind what was written later.
 */
function inLine<T>(chatId: number, job: () => Promise<T>): Promise<T> {
  const line = lines.get(chatId) ?? runSerial()
  lines.set(chatId, line)
  return line(() => afterOtherTabs(`vm-line:${chatId}`, job))
}

const waitingIn = async (chatId: number, kind: OutboxItem["kind"]) =>
  (await outboxList(chatId)).filter((item) => item.kind === kind && !item.refused && isMine(item))

/** Sends a stored text after those that were written before it. */
export const sendInOrder = (item: OutboxItem, onSent: TakeSent): Promise<Message> =>
  inLine(item.chat_id, async () => {
    for (const older of await waitingIn(item.chat_id, "json")) {
      if (older.at >= item.at) break
      try {
        await sendWaiting(older, announceSends)
      } catch (error) {
        // The server is there: what it can't digest must not hold up the rest for ever.
        if (!(error as ApiError).status) throw error
      }
    }
    return resendOutboxItem(item, onSent)
  })

const running = new Set<OutboxItem["kind"]>()

async function pass(kind: OutboxItem["kind"], callbacks: OutboxCallbacks): Promise<void> {
  if (running.has(kind)) return
  running.add(kind)
  try {
    for (const chatId of await outboxChats()) {
      for (const item of await waitingIn(chatId, kind)) {
        const send = () => sendWaiting(item, callbacks)
        try {
          await (kind === "json" ? inLine(chatId, send) : withClaim(item.client_id, send))
        } catch (error) {
          if (!(error as ApiError).status) return
          break
        }
      }
    }
  } finally {
    running.delete(kind)
  }
}

/** Sends what waits on this device, oldest first. Words don't wait for files. */
export async function flushOutbox(callbacks: OutboxCallbacks): Promise<void> {
  await Promise.all([pass("json", callbacks), pass("form", callbacks)])
}
