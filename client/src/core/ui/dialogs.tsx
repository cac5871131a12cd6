import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useId, useRef, useState } from "react"
import { desktopBridge } from "../base/platform.ts"
import { Backdrop } from "./backdrop.tsx"
import { cls } from "./cls.ts"
import css from "./dialogs.module.css"
import { useLeave } from "./leave.ts"
import { useModalFocus } from "./modal-focus.ts"
import { LEVELS, levelAbove } from "./overlays.ts"
import { unasked } from "./too-soon.ts"
import { useDismiss } from "./use-dismiss.ts"

export interface ConfirmQuestion {
  title?: string
  text?: string
  confirmLabel?: string
  danger?: boolean
  /** Only tells something: there is nothing to refuse. */
  alert?: boolean
  /** It comes without a press. Alerts always may. */
  isUnasked?: boolean
  /** Closes the question when nobody needs the answer any more: what it was about has left the screen. */
  until?: AbortSignal
}

export interface TextQuestion extends ConfirmQuestion {
  initial?: string
  placeholder?: string
  maxLength?: number
  multiline?: boolean
  /** Nothing but blanks can't be confirmed. */
  required?: boolean
  /** Told of every change, for whoever keeps the words of a question that was closed by mistake. */
  onType?: (text: string) => void
}

type DialogRequest = TextQuestion & { key: number } & (
    | { kind: "confirm"; resolve: (answer: boolean) => void }
    | { kind: "text"; resolve: (answer: string | null) => void }
  )

const cancel = (request: DialogRequest | null) =>
  request?.kind === "confirm" ? request.resolve(false) : request?.resolve(null)

let host: ((request: DialogRequest) => void) | null = null
let asked = 0

/** Asks yes or no; a plain text is the question's explanation without a heading. */
export function askConfirm(question: string | ConfirmQuestion): Promise<boolean> {
  const options = typeof question === "string" ? { text: question } : question
  if (!host) {
    const answer = window.confirm(options.text || options.title || "")
    // The blocking box leaves the desktop window without a focus to type in.
    desktopBridge?.refocus?.()
    return Promise.resolve(answer)
  }
  const show = host
  return new Promise((resolve) => show({ ...options, kind: "confirm", key: ++asked, resolve }))
}

/** The entered text, trimmed; null when cancelled. */
export function askText(options: TextQuestion): Promise<string | null> {
  const show = host
  if (!show) return Promise.resolve(null)
  return new Promise((resolve) => show({ ...options, kind: "text", key: ++asked, resolve }))
}

/** Shows what `askConfirm` and `askText` ask, one question at a time. */
export function DialogHost() {
  const [request, setRequest] = useState<DialogRequest | null>(null)
  const shown = useRef<DialogRequest | null>(null)
  const close = useCallback(() => {
    shown.current = null
    setRequest(null)
  }, [])

  useEffect(() => {
    const show = (next: DialogRequest) => {
      // Whoever asked before would wait for ever.
      cancel(shown.current)
      shown.current = next
      setRequest(next)
      next.until?.addEventListener("abort", () => {
        if (shown.current !== next) return
        close()
        cancel(next)
      })
    }
    host = show
    return () => {
      if (host === show) host = null
      cancel(shown.current)
      shown.current = null
    }
  }, [close])

  if (!request) return null
  return <Question key={request.key} request={request} onDone={close} />
}

function Question({ request, onDone }: { request: DialogRequest; onDone: () => void }) {
  const [value, setValue] = useState(request.initial ?? "")
  const blocked = request.kind === "text" && Boolean(request.required) && !value.trim()

  const onCancel = () => {
    onDone()
    cancel(request)
  }
  const onConfirm = () => {
    if (blocked) return
    onDone()
    if (request.kind === "confirm") request.resolve(true)
    else request.resolve(value.trim())
  }
  const input = {
    className: "input",
    "aria-label": request.title || request.text || request.placeholder,
    value,
    onChange: ({ target }: { target: { value: string } }) => {
      setValue(target.value)
      request.onType?.(target.value)
    },
    placeholder: request.placeholder,
    maxLength: request.maxLength ?? 1000,
    spellCheck: false,
    autoFocus: true,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== "Enter" || request.multiline || event.nativeEvent.isComposing) return
      event.preventDefault()
      onConfirm()
    },
  }

  const { title, text, confirmLabel, danger, alert, isUnasked } = request
  const box = { title, text, confirmLabel, danger, alert, isUnasked, blocked, onConfirm, onCancel }
  return (
    <DialogBox {...box} role="dialog">
      {request.kind === "text" && (request.multiline ? <textarea rows={3} {...input} /> : <input {...input} />)}
    </DialogBox>
  )
}

interface BoxProps extends ConfirmQuestion {
  onConfirm: () => void
  onCancel: () => void
  children?: ReactNode
}

/** Signs in somebody's name can turn the words after it around, so that 91 reads 19. */
const upright = (text?: string) => text?.replace(/[\u202a-\u202e\u2066-\u2069]/g, "")

function DialogBox(props: BoxProps & { role: "dialog" | "group"; blocked?: boolean }) {
  const { confirmLabel = "Готово", danger, alert, onConfirm, onCancel, children, role, blocked } = props
  const [title, text] = [upright(props.title), upright(props.text)]
  const [level] = useState(() => levelAbove(LEVELS.sheet))
  const box = useRef<HTMLDivElement>(null)
  const id = useId()
  useModalFocus(box)
  useLeave(box, { transform: "scale(0.96)", opacity: 0 })
  useDismiss(level, onCancel)
  const naming = {
    role,
    "aria-modal": role === "dialog" || undefined,
    "aria-labelledby": title ? `${id}t` : text ? `${id}x` : undefined,
    "aria-describedby": title && text ? `${id}x` : undefined,
  }

  return (
    <Backdrop className={cls("center", css.backdrop)} style={{ zIndex: level }} onPress={onCancel}>
      <div ref={box} className={cls("floating", css.box)} {...naming} tabIndex={-1}>
        {title && (
          <h2 id={`${id}t`} className={css.title}>
            {title}
          </h2>
        )}
        {text && (
          <p id={`${id}x`} className={css.text}>
            {text}
          </p>
        )}
        {children}
        <div ref={props.isUnasked || alert ? unasked : undefined} className={css.buttons}>
          {!alert && (
            <button type="button" className="btn ghost" onClick={onCancel}>
              Отмена
            </button>
          )}
          <button
            type="button"
            className={cls("btn", danger ? "danger" : "primary")}
            disabled={blocked}
            onClick={onConfirm}
          >
            {confirmLabel}
          </button>
        </div>
      </div>
    </Backdrop>
  )
}

export interface ConfirmProps extends BoxProps {
  open: boolean
}

/** For a question that needs fields of its own; the caller closes it. */
export function Confirm({ open, ...rest }: ConfirmProps) {
  return open ? <DialogBox {...rest} role="group" /> : null
}
