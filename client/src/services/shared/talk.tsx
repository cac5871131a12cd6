import type { DealFileRef } from "@contract/deals.ts"
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { scrollerOf } from "@/core/hooks/scroller-of.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { shortFileName } from "@/core/media/file-name.ts"
import { ApiError, type ApiOptions, api } from "@/core/net/api.ts"
import { isAnswered, oneEffect } from "@/core/net/one-effect.ts"
import { withLimit } from "@/core/net/uploads.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn, Spinner } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { AttachmentPreview } from "./attachment-preview.tsx"
import { heicToJpeg } from "./deal-files.ts"
import css from "./talk.module.css"

// What the two sides of a deal say to each other, with pictures and PDF.

interface MessageProps {
  own: boolean
  author?: string
  /** Written by whoever decides between the two. */
  isJudge?: boolean
  text?: string
  file?: DealFileRef | null
  /** API path of the file. */
  path: string
  /** What the file is. */
  note?: string
  time: ReactNode
}

export function TalkMessage({ own, author, isJudge, text, file, path, note, time }: MessageProps) {
  return (
    <div className={cls(css.message, own && css.own)}>
      {author && <b className={cls(isJudge && css.judge)}>{author}</b>}
      {text && <p>{text}</p>}
      {file && <AttachmentPreview path={path} file={file} />}
      <span className={css.meta}>
        {note && <i>{note}</i>}
        <time>{time}</time>
      </span>
    </div>
  )
}

/**
 * The talk grows with each message. That moves neither the older ones that somebody reads, nor the field below it while
 * they write: it would go over the edge of the window. `keep` is called for what has changed without changing the height.
 */
function keepPlaces(list: HTMLElement): { keep: () => void; stop: () => void } {
  const content = list.firstElementChild!
  const topOf = (row: Element) => row.getBoundingClientRect().top - list.getBoundingClientRect().top
  /** However far the list is scrolled: only what comes below the message changes it. */
  const placeOf = (row: Element) => topOf(row) + list.scrollTop
  /** The first message in sight, unless the newest one is. */
  let read: { row: Element; place: number } | undefined
  const note = () => {
    const row = list.scrollTop < 0 && [...content.children].find((row) => topOf(row) >= 0)
    read = row ? { row, place: placeOf(row) } : undefined
  }
  const keep = () => {
    if (!read?.row.isConnected) return
    const moved = placeOf(read.row) - read.place
    read.place += moved
    list.scrollTop += moved
  }

  let height = list.offsetHeight
  const watch = new ResizeObserver(() => {
    keep()
    const grown = list.offsetHeight - height
    height += grown
    const field = document.activeElement!
    if (grown <= 0 || !list.parentElement!.contains(field)) return
    const page = scrollerOf(list.parentElement) ?? document.documentElement
    const edge = Math.min(page.getBoundingClientRect().bottom, innerHeight)
    if (field.getBoundingClientRect().top - grown < edge) page.scrollTop += grown
  })
  watch.observe(list)
  watch.observe(content)
  list.addEventListener("scroll", note)
  const stop = () => {
    watch.disconnect()
    list.removeEventListener("scroll", note)
  }
  return { keep, stop }
}

interface ListProps<T> {
  /** Oldest first. */
  messages: T[]
  isOwn: (message: T) => boolean
  draw: (message: T, own: boolean) => ReactNode
  /** Below the newest message. */
  children?: ReactNode
}

/** What was said: it opens at the newest message, and stays there until somebody reads older ones. */
export function TalkList<T>({ messages, isOwn, draw, children }: ListProps<T>) {
  const list = useRef<HTMLDivElement>(null)
  const [shown, more] = useLongList(messages, true)
  const places = useRef<ReturnType<typeof keepPlaces>>(undefined)
  useLayoutEffect(() => {
    places.current = keepPlaces(list.current!)
    return places.current.stop
  }, [])
  useLayoutEffect(() => places.current?.keep())
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever says something wants to see it
  useLayoutEffect(() => {
    const newest = messages.at(-1)
    if (newest && isOwn(newest)) list.current!.scrollTo(0, 0)
  }, [messages.length])
  return (
    <div ref={list} className={css.scroller}>
      <div className={css.list}>
        {more}
        {shown.map((message) => draw(message, isOwn(message)))}
        {children}
      </div>
    </div>
  )
}

/** What waits in a talk until it is sent, also while the deal is closed. */
interface Waiting {
  once: ReturnType<typeof oneEffect>
  file?: File
}
const waitingIn = new Map<string, Waiting>()
onAccountWipe(() => waitingIn.clear())
askBeforeLoss(() => [...waitingIn.values()].some(({ file }) => file))

function waitingOf(name: string): Waiting {
  const waiting = waitingIn.get(name) ?? { once: oneEffect() }
  waitingIn.set(name, waiting)
  return waiting
}

/** What is left in the field once these words have arrived. */
const withoutWords = (text: string, sent: string) =>
  `${text} `.startsWith(`${sent} `) ? text.slice(sent.length).trimStart() : text

const SILENCE_MS = 60_000
const MAX_TEXT = 2000

export interface TalkFieldProps<Reply> {
  /** Under it the draft is kept: one for each deal. */
  name: string
  /** API path that the message is sent to. */
  path: string
  placeholder: string
  attach: { label?: string; title: string }
  /** Fields that go with a file. */
  withFile?: Record<string, string>
  /** Words alone go out as JSON. */
  json?: boolean
  onSent: (reply: Reply) => void
}

export function TalkField<Reply>({ name, path, placeholder, attach, withFile, json, onSent }: TalkFieldProps<Reply>) {
  const [text, setText] = useDraft(name)
  const waiting = waitingOf(name)
  const [file, showFile] = useState(waiting.file)
  const setFile = (next: File | undefined) => {
    waiting.file = next
    showFile(next)
  }

  const contentOf = (words: string, ready: File | null): ApiOptions => {
    if (json && !ready) return { body: { text: words } }
    const formData = new FormData()
    if (words) formData.set("text", words)
    if (ready) formData.set("file", ready)
    if (ready) for (const [field, value] of Object.entries(withFile ?? {})) formData.set(field, value)
    return { formData }
  }
  /** Resolves to the words that have arrived. */
  const post = async (typed: string, picked?: File): Promise<string> => {
    // A file may have arrived although its answer was lost. It goes out again with its first words: with others it would
    // be another message, and arrive twice.
    const asked = picked ? [picked.name, picked.size, picked.lastModified] : typed
    const [reply, words] = await waiting.once(
      asked,
      async (idemKey, { words, ready }) => {
        const send = (signal: AbortSignal, onUpload: ApiOptions["onUpload"]) =>
          api<Reply>(path, { method: "POST", ...contentOf(words, ready), idemKey, signal, onUpload })
        return [await withLimit(SILENCE_MS, undefined, send), words] as const
      },
      async () => ({ words: typed, ready: picked ? await heicToJpeg(picked) : null }),
    )
    // What was typed since stays.
    setText((now) => withoutWords(now.trimStart(), words))
    onSent(reply)
    return words
  }
  const [send, busy] = useAction(async (picked: File | undefined) => {
    const words = text.trim()
    if (!picked) return words && post(words)
    let sent: string
    try {
      sent = await post(words, picked)
      setFile(undefined)
    } catch (error) {
      // Without an answer it waits for the next try; what was refused would be refused again.
      if (!(error instanceof ApiError) || isAnswered(error)) setFile(undefined)
      throw error
    }
    const more = withoutWords(words, sent)
    if (more) await post(more)
  })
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
        <label className={`btn ghost sm ${css.attach}`} title={attach.title} aria-disabled={busy}>
          <Icon name="attach" size={18} />
          {attach.label && <span>{attach.label}</span>}
          <input
            type="file"
            accept="image/*,.heic,.heif,application/pdf"
            aria-label={attach.title}
            disabled={busy}
            onChange={onFiles(([picked]) => {
              setFile(picked)
              void send(picked)
            })}
          />
        </label>
        <input
          className="input"
          value={text}
          onChange={({ target }) => {
            // The person has gone on: said again, the same words are another message.
            if (!target.value.trim() && !file) waiting.once = oneEffect()
            setText(target.value)
          }}
          onKeyDown={onKeyDown}
          placeholder={placeholder}
          aria-label={placeholder}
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
          // The person goes on writing: the keyboard stays open.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => void send(file)}
        >
          {busy ? "…" : "Отпр."}
        </button>
      </div>
    </>
  )
}
