/*
 * Shows a new recovery code and guards against losing it by accident. The card takes the focus
 * when it appears, holds up the closing of the page while it is there, and offers a copy of the
 * code. It leaves through `onDone`, and doesn't demand that the code was copied first.
 */
import { useEffect, useId, useRef, useState } from "react"
import { copyToClipboard } from "@/core/base/clipboard.ts"
import { Icon } from "@/core/ui/kit.ts"
import css from "./recovery-code-notice.module.css"

interface Props {
  code: string
  onDone: () => void
  doneLabel?: string
  /**
   * Left out, no word about mail is shown.
   */
  emailStatus?: "sent" | "saved"
}

/** The only showing of a new recovery code. */
export function RecoveryCodeNotice({ code, onDone, doneLabel = "Я сохранил код", emailStatus }: Props) {
  const id = useId()
  const [copied, setCopied] = useState(false)
  const card = useRef<HTMLElement>(null)
  // It comes by itself, in place of the form: nobody who only hears the page would know.
  useEffect(() => card.current?.focus(), [])

  // Preventing this event makes the browser ask before the page is closed or reloaded. The
  // listener must go with the card, or the question would follow the person through the rest of
  // the app.
  useEffect(() => {
    const ask = (event: BeforeUnloadEvent) => event.preventDefault()
    addEventListener("beforeunload", ask)
    return () => removeEventListener("beforeunload", ask)
  }, [])

  return (
    <section ref={card} className={`card ${css.card}`} aria-labelledby={id} tabIndex={-1}>
      <h2 id={id}>
        <Icon name="lock" size={14} /> Сохраните код восстановления
      </h2>
      <p>
        Если потеряете доступ ко всем устройствам, этот код вместе с паролем впустит вас. Он показывается один раз —
        запишите его или сохраните в надёжном месте. Никому его не пересылайте.
      </p>
      {emailStatus === "sent" && <p>На почту отправлено письмо со ссылкой. Аккаунт уже работает и без него.</p>}
      {emailStatus === "saved" && (
        <p>Почта сохранена. Письмо со ссылкой пока не отправляется: почта сайта не подключена. Аккаунт уже работает.</p>
      )}
      <code className={css.code}>{code}</code>
      <button
        type="button"
        className="btn outline block"
        onClick={async () => {
          // The button says "copied" after a copy that worked; otherwise it keeps its first label
          // and can be pressed again.
          if (await copyToClipboard(code)) setCopied(true)
        }}
      >
        <Icon name={copied ? "check" : "copy"} size={18} /> {copied ? "Скопировано" : "Скопировать"}
      </button>
      <button type="button" className="btn primary block" onClick={onDone}>
        {doneLabel}
      </button>
    </section>
  )
}
