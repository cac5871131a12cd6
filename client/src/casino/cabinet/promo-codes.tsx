/*
 * Lets a player create promo codes, share their links and switch them off. Creating and switching
 * off both go through change, which sends the request and passes the returned cabinet to onCab, so
 * the list always comes from the parent's codes. Create and switchOff wait for its result before
 * they report success.
 */
import type { PromoCode, ReferralCabinet } from "@contract/partners.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { canShare } from "@/core/native/share.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { askConfirm, Field, Icon, IconBtn, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./referral.module.css"
import { shareLink } from "./share-link.ts"

/**
 * Counts active codes only. With 20 of them the form disappears, and switching one off brings it
 * back.
 */
const MOST_ACTIVE = 20

interface Props {
  codes: PromoCode[]
  onCab: (cabinet: ReferralCabinet) => void
}

/** Short words that a person gives to others: whoever comes with one is their player. */
export function PromoCodes({ codes, onCab }: Props) {
  const toast = useToast()
  const once = useOneEffect()
  // Holds text already cleaned by the input: upper case, then only A to Z, digits and underscore,
  // then at most 20 characters. So "stavka-1" becomes STAVKA1, and dropped characters don't use up
  // the length.
  const [typed, setTyped] = useState("")
  // Cut to 60 characters while typing; may stay empty.
  const [note, setNote] = useState("")

  // One action for both kinds of change, so busy blocks the form and the trash buttons together.
  // The key holds path and body, since creating uses the same path for different codes.
  const [change, busy] = useAction(async (method: "POST" | "DELETE", path: string, body?: object) => {
    try {
      onCab(await once([path, body], (idemKey) => api<ReferralCabinet>(path, { method, body, idemKey })))
    } catch (error) {
      // A refusal may come from an outdated list.
      api<ReferralCabinet>("/api/referral/me").then(onCab, () => {})
      // Thrown on so that the action ends as a failure and callers don't report success. The
      // reload above isn't awaited and ignores its own errors, so the message is still about the
      // refused change.
      throw error
    }
  })
  const create = async () => {
    // Taken before the request, so the toast names the code that was sent even if the input has
    // changed since. An empty note is left out of the body altogether.
    const [code, label] = [typed.trim(), note.trim()]
    // A falsy result means the change failed; returning here keeps both inputs as typed for
    // another try.
    if (!(await change("POST", "/api/referral/promo", { code, ...(label && { label }) }))) return
    toast(`Промокод ${code} создан`, "success")
    setTyped("")
    setNote("")
  }
  // Asks first because the code can't be switched on again; refusing sends nothing.
  const switchOff = async (code: string) => {
    const isSure = await askConfirm({
      title: `Выключить ${code}?`,
      text: "По этому коду больше никто не зарегистрируется. Кто уже пришёл по нему — остаётся вашим. Включить его обратно или отдать другому нельзя.",
      confirmLabel: "Выключить",
      danger: true,
    })
    if (isSure && (await change("DELETE", `/api/referral/promo/${encodeURIComponent(code)}`)))
      toast("Промокод выключен", "success")
  }
  // Codes switched off stay in the list but take no room.
  const hasRoom = codes.filter(({ active }) => active).length < MOST_ACTIVE
  return (
    <article className="card">
      <h2>🎟 Промокоды и ссылки на казино</h2>
      <p>
        Промокод — короткое слово, которое вы даёте людям (например, STAVKA). Новый игрок вводит его при первом входе в
        Казино — и становится вашим игроком, а ему открывается приветственное колесо. У каждого кода есть своя ссылка:
        по ней код подставится сам. Можно сделать несколько кодов — например, отдельный для каждого места, где вы
        рекламируете, — и видеть, сколько людей пришло по каждому.
      </p>
      {codes.length > 0 && (
        <ul className={css.rows}>
          {codes.map((code) => (
            <Code key={code.code} code={code} busy={busy} onOff={() => void switchOff(code.code)} />
          ))}
        </ul>
      )}
      {hasRoom && (
        <form className={css.form} onSubmit={inPage(() => void create())}>
          <h3>Новый промокод</h3>
          <Field
            label="Промокод"
            hint="4–20 знаков: латинские буквы, цифры и _. Код, который уже есть у другого, или чужое @имя взять нельзя."
          >
            <input
              className="input"
              placeholder="Например: STAVKA"
              {...VERBATIM}
              autoCapitalize="characters"
              value={typed}
              onChange={({ target }) =>
                setTyped(
                  target.value
                    .toUpperCase()
                    .replace(/[^A-Z0-9_]/g, "")
                    .slice(0, 20),
                )
              }
            />
          </Field>
          <Field
            label="Заметка для себя (необязательно)"
            hint="Чтобы потом видеть, откуда пришли игроки. Её видите только вы."
          >
            <input
              className="input"
              placeholder="Где раздаёте: Telegram-канал, YouTube, стрим…"
              value={note}
              onChange={({ target }) => setNote(target.value.slice(0, 60))}
            />
          </Field>
          <button type="submit" className="btn amber" disabled={busy || typed.length < 4}>
            {busy ? "Создаём…" : "Создать промокод"}
          </button>
        </form>
      )}
    </article>
  )
}

/**
 * A code that is off shows only its name, state and note: the link and the buttons belong to
 * active ones. Where sharing is available it is the amber button and copying is the quiet one;
 * elsewhere copying is the main button.
 */
function Code({ code: { code, label, active, registered, link }, busy, onOff }: CodeProps) {
  const toast = useToast()
  const copy = () => copyAndTell(toast, link, "Ссылка скопирована")
  // The message carries both the link and the code, so the code can still be typed by hand on
  // first entry. copy is passed along as the other way to hand over the link.
  const invite = () =>
    shareLink(
      `Vellomirk Casino — приветственное колесо: до 250 USDT VLM или до 200 фриспинов. Скачай по ссылке: ${link}\nПромокод ${code} — введи его при первом входе в Казино.`,
      copy,
    )
  return (
    <li className={active ? undefined : css.off}>
      <div className={css.title}>
        <b>{code}</b>
        <span>{active ? `пришло игроков: ${registered}` : "выключен"}</span>
      </div>
      {label && <small>📍 {label}</small>}
      {active && (
        <>
          <code>{link}</code>
          <div className={css.line}>
            {canShare() && (
              <button type="button" className="btn amber sm" onClick={() => void invite()}>
                <Icon name="share" size={16} /> Поделиться
              </button>
            )}
            <button type="button" className={cls("btn sm", canShare() ? "ghost" : "amber")} onClick={() => void copy()}>
              <Icon name="link" size={16} /> Ссылка
            </button>
            <IconBtn name="trash" size={18} title="Выключить" danger disabled={busy} onClick={onOff} />
          </div>
        </>
      )}
    </li>
  )
}

interface CodeProps {
  code: PromoCode
  /**
   * Shared by the whole list, so a change to one code disables the trash button on the others too.
   */
  busy: boolean
  onOff: () => void
}
