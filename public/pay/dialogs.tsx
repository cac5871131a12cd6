/** @jsxImportSource hono/jsx/dom */
import { useLayoutEffect, useRef } from "hono/jsx/dom"
import { copy } from "./copy-button.tsx"
import { change } from "./order.ts"
import { keepText, texts } from "./texts.ts"

interface Question {
  text: string
  confirm: string
  cancel?: string
  danger?: boolean
  /** Asks for words, which are kept until they were sent. */
  wantsText?: boolean
}

interface Picture {
  url: string
  name: string
}

let question: (Question & { answer: (value: string | null) => void }) | null = null
let picture: Picture | null = null

/** Null when it was called off; else the words that were asked for. The browser's own questions fail in a frame. */
export function ask(asked: Question): Promise<string | null> {
  question?.answer(null)
  return new Promise((done) => {
    const answer = (value: string | null) => {
      question = null
      change()
      done(value)
    }
    question = { ...asked, answer }
    change()
  })
}

export function viewPicture(shown: Picture | null): void {
  picture = shown
  change()
}

export function download({ url, name }: Picture): void {
  const link = document.createElement("a")
  Object.assign(link, { href: url, download: name || "file" })
  link.click()
  if (!isEmbedded) return
  setTimeout(async () => {
    const wants = await ask({
      text: "Если файл не скачался — магазин запретил скачивание в своём окне. Откройте страницу оплаты отдельно и скачайте там.",
      confirm: "Скопировать ссылку",
      cancel: "Понятно",
    })
    if (wants !== null) await copy(ownAddress())
  }, 600)
}

const EMBED = /(^|&)embed=1(?=&|$)/
export const isEmbedded = EMBED.test(location.search.slice(1))
/** Of the page by itself, outside the shop's frame. */
export function ownAddress(): string {
  const query = location.search.slice(1).replace(EMBED, "").replace(/^&/, "")
  return location.origin + location.pathname + (query && `?${query}`)
}

/** A frame may be longer than the screen: then its middle is nowhere near what was pressed. */
let pressedAt = 0
const notePress = ({ clientY }: PointerEvent) => {
  pressedAt = clientY
}
addEventListener("pointerdown", notePress, true)

function place(dialog: HTMLDialogElement) {
  const high = Math.min(innerHeight, screen.availHeight || innerHeight)
  const top = Math.max(0, Math.min(pressedAt - high / 2, innerHeight - high))
  dialog.style.top = `${top}px`
  dialog.style.height = `${high}px`
  // Its first button would have the focus, and Safari frames it as if somebody had chosen it by the keyboard.
  dialog.autofocus = true
  dialog.showModal()
}

function Ask({ text, confirm, cancel = "Отмена", danger, wantsText, answer }: NonNullable<typeof question>) {
  const box = useRef<HTMLDialogElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  useLayoutEffect(() => {
    if (box.current) place(box.current)
    field.current?.focus()
  }, [])
  const say = () => {
    const words = texts.appeal.trim()
    if (wantsText && !words) return field.current?.focus()
    answer(wantsText ? words : "")
  }
  return (
    <dialog ref={box} aria-label={text} onClose={() => answer(null)}>
      <div class="card">
        <p>{text}</p>
        {wantsText && (
          <textarea
            ref={field}
            class="input"
            rows={3}
            maxlength={1000}
            aria-label={text}
            value={texts.appeal}
            onInput={({ target }: Event) => {
              keepText("appeal", (target as HTMLTextAreaElement).value)
              change()
            }}
          />
        )}
        <button type="button" class={danger ? "button danger" : "button"} onClick={say}>
          {confirm}
        </button>
        <button type="button" class="link" onClick={() => answer(null)}>
          {cancel}
        </button>
      </div>
    </dialog>
  )
}

function Viewer({ url, name }: Picture) {
  const box = useRef<HTMLDialogElement>(null)
  useLayoutEffect(() => void (box.current && place(box.current)), [])
  const close = () => viewPicture(null)
  return (
    <dialog ref={box} class="viewer" aria-label={name || "Фото"} onClose={close}>
      <header>
        <b class="name">{name || "Фото"}</b>
        <button type="button" onClick={() => download({ url, name })}>
          Сохранить
        </button>
        <button type="button" onClick={close}>
          ✕ Закрыть
        </button>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button above and Escape do the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button above and Escape do the same */}
      <div onClick={({ target, currentTarget }: MouseEvent) => target === currentTarget && close()}>
        <img src={url} alt={name || "Фото"} />
      </div>
    </dialog>
  )
}

export const Dialogs = () => (
  <>
    {picture && <Viewer {...picture} />}
    {question && <Ask key={question.text} {...question} />}
  </>
)
