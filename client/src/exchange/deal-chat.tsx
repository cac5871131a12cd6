import type { OrderMessageReply, P2PMessage, P2POrder, P2PRole } from "@contract/p2p.ts"
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react"
import { useDraft } from "@/conversation/shared/use-draft.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { shortFileName } from "@/core/media/file-name.ts"
import { ApiError, api } from "@/core/net/api.ts"
import { isAnswered, oneEffect } from "@/core/net/one-effect.ts"
import { withLimit } from "@/core/net/uploads.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn, Spinner } from "@/core/ui/kit.ts"
import { AttachmentPreview } from "@/services/shared/attachment-preview.tsx"
import { heicToJpeg } from "@/services/shared/deal-files.ts"
import css from "./deal-chat.module.css"
import { isClosedDeal, senderName } from "./order-texts.ts"
import { orderTimeMs } from "./shared/p2p-marks.ts"

export interface DealChatProps {
  order: P2POrder
  role: P2PRole
  /** Oldest first. */
  messages: P2PMessage[]
  onSent: (message: P2PMessage) => void
  filePath: (messageId: number) => string
  sendPath: string
  /** Without it nobody is offered a moderator. */
  onInvite?: () => void
}

/** What waits in a deal's chat until it is sent, also while the chat is closed. */
interface Waiting {
  once: ReturnType<typeof oneEffect>
  file?: File
}
const waitingIn = new Map<number, Waiting>()
onAccountWipe(() => waitingIn.clear())
askBeforeLoss(() => [...waitingIn.values()].some(({ file }) => file))

function waitingOf(id: number): Waiting {
  const waiting = waitingIn.get(id) ?? { once: oneEffect() }
  waitingIn.set(id, waiting)
  return waiting
}

const SILENCE_MS = 60_000
const NEAR_END = 60
const MAX_TEXT = 2000
const ATTACH: Record<P2PRole, [label: string, title: string]> = {
  operator: ["Выписка", "Приложить выписку"],
  customer: ["Чек", "Приложить чек перевода"],
  moderator: ["Файл", "Приложить файл"],
}

const canWrite = (order: P2POrder) =>
  Boolean(order.can.chat) && (!isClosedDeal(order) || orderTimeMs(order.appeal_until) > orderTimeMs(order.now))

/** The two have talked and not agreed. */
function needsModerator({ can, status, invite_after = 4 }: P2POrder, messages: P2PMessage[]): boolean {
  if (!can.invite) return false
  const ofSeller = messages.filter(({ sender }) => sender === "operator").length
  const ofBuyer = messages.filter(({ sender }) => sender === "customer" || sender === "merchant").length
  return status === "disputed" || (ofSeller > 0 && ofBuyer > 0 && ofSeller + ofBuyer >= invite_after)
}

/** The chat of one deal: what a moderator reads when the two don't agree. */
export function DealChat({ order, role, messages, onSent, filePath, sendPath, onInvite }: DealChatProps) {
  const list = useRef<HTMLDivElement>(null)
  const atEnd = useRef(true)
  const toEnd = () => list.current?.scrollTo(0, list.current.scrollHeight)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message is what it follows
  useLayoutEffect(() => {
    atEnd.current = true
    toEnd()
  }, [messages.length])
  const onScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = list.current!
    atEnd.current = scrollHeight - scrollTop - clientHeight < NEAR_END
  }

  return (
    <section className={`card ${css.chat}`} aria-label="Переписка по сделке">
      <div ref={list} className={css.list} onScroll={onScroll}>
        {messages.map((message) => (
          <Message
            key={message.id}
            message={message}
            own={message.sender === role}
            path={filePath(message.id)}
            onLoaded={() => atEnd.current && toEnd()}
          />
        ))}
        {onInvite && needsModerator(order, messages) && (
          <div className={css.invite}>
            <p>Не получается договориться сами? Пригласите модератора — он прочитает всю переписку и поможет решить.</p>
            <button type="button" className="btn outline sm" onClick={onInvite}>
              <Icon name="shield" size={16} />
              Пригласить модератора
            </button>
          </div>
        )}
      </div>
      {canWrite(order) ? (
        <MessageField key={order.id} orderId={order.id} role={role} sendPath={sendPath} onSent={onSent} />
      ) : (
        <p className={css.note}>Сделка закрыта. Переписка сохранена — её можно открыть здесь в любой момент.</p>
      )}
      <p className={css.note}>
        Переписка по сделке видна модератору, если откроется спор. Договорённости в личных сообщениях не защищены.
      </p>
    </section>
  )
}

interface MessageProps {
  message: P2PMessage
  own: boolean
  path: string
  onLoaded: () => void
}

function Message({ message, own, path, onLoaded }: MessageProps) {
  const { sender, text, file, kind, created_at } = message
  if (sender === "system") {
    return (
      <p className={css.system}>
        {text} <time>{formatListTime(created_at)}</time>
      </p>
    )
  }
  return (
    <div className={cls(css.message, own && css.own)}>
      {!own && <b className={cls(sender === "moderator" && css.moderator)}>{senderName(sender)}</b>}
      {text && <p>{text}</p>}
      {file && <AttachmentPreview path={path} file={file} onLoaded={onLoaded} />}
      <span className={css.meta}>
        {kind && <i>{kind === "receipt" ? "чек" : "выписка"}</i>}
        <time>{formatListTime(created_at)}</time>
      </span>
    </div>
  )
}

type FieldProps = Pick<DealChatProps, "role" | "sendPath" | "onSent"> & { orderId: number }

function MessageField({ orderId, role, sendPath, onSent }: FieldProps) {
  const [text, setText] = useDraft(`p2p_${orderId}`)
  const waiting = waitingOf(orderId)
  const [file, showFile] = useState(waiting.file)
  const setFile = (next: File | undefined) => {
    waiting.file = next
    showFile(next)
  }
  const [label, title] = ATTACH[role]

  const post = (idemKey: string, words: string, ready: File | null) => {
    const formData = new FormData()
    if (words) formData.set("text", words)
    if (ready) formData.set("file", ready)
    if (ready && role === "customer") formData.set("receipt", "1")
    return withLimit(SILENCE_MS, undefined, (signal, onUpload) =>
      api<OrderMessageReply>(sendPath, { method: "POST", formData, idemKey, signal, onUpload }),
    )
  }
  const [send, busy] = useAction(async (picked: File | undefined) => {
    const words = text.trim()
    if (!words && !picked) return
    const asked = [words, picked?.name, picked?.size, picked?.lastModified]
    try {
      const { message } = await waiting.once(
        asked,
        (idemKey, ready: File | null) => post(idemKey, words, ready),
        async () => (picked ? heicToJpeg(picked) : null),
      )
      // What was typed since stays.
      setText((now) => (now.trimStart().startsWith(words) ? now.trimStart().slice(words.length).trimStart() : now))
      setFile(undefined)
      onSent(message)
    } catch (error) {
      // Without an answer it waits for the next try; what was refused would be refused again.
      if (!(error instanceof ApiError) || isAnswered(error)) setFile(undefined)
      throw error
    }
  })
  const pick = (picked: File | undefined) => {
    if (!picked) return
    setFile(picked)
    void send(picked)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Enter" && !event.shiftKey && !event.nativeEvent.isComposing) void send(file)
  }

  return (
    <>
      {file && (
        <div className={css.file}>
          {busy ? <Spinner size={18} /> : <Icon name="warn" size={18} />}
          <span>
            {shortFileName(file.name)}
            <small>{busy ? "отправляется…" : "не отправлено"}</small>
          </span>
          {!busy && (
            <>
              <button type="button" className="btn sm" onClick={() => void send(file)}>
                Повторить
              </button>
              <IconBtn name="close" size={18} title="Убрать файл" onClick={() => setFile(undefined)} />
            </>
          )}
        </div>
      )}
      <div className={css.field}>
        <label className={`btn ghost sm ${css.attach}`} title={title} aria-disabled={busy}>
          <Icon name="attach" size={18} />
          <span>{label}</span>
          <input
            type="file"
            accept="image/*,.heic,.heif,application/pdf"
            aria-label={title}
            disabled={busy}
            onChange={({ target }) => {
              const [picked] = target.files ?? []
              // The same file can be picked again.
              target.value = ""
              pick(picked)
            }}
          />
        </label>
        <input
          className="input"
          value={text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={onKeyDown}
          placeholder="Сообщение"
          aria-label="Сообщение"
          maxLength={MAX_TEXT}
          spellCheck={false}
          autoCorrect="off"
          autoComplete="off"
        />
        <button
          type="button"
          className="btn primary sm"
          disabled={busy || !text.trim()}
          aria-label="Отправить"
          onClick={() => void send(file)}
        >
          {busy ? "…" : "Отпр."}
        </button>
      </div>
    </>
  )
}
