/*
 * Draws the row of tabs for the ways in that this build offers, and explains where to register
 * when it can't be done here. The chosen tab belongs to the parent, which hears of a press through
 * onTab.
 */
import type { CSSProperties } from "react"
import { isNative } from "@/core/base/platform.ts"
import css from "./auth.module.css"

export type EntryTab = "login" | "register" | "qr"

interface Props {
  tab: EntryTab
  canRegister: boolean
  disabled: boolean
  onTab: (tab: EntryTab) => void
}

export function EntryTabs({ tab, canRegister, disabled, onTab }: Props) {
  // `as const` keeps the keys as literals, so they fit EntryTab in onTab.
  const tabs = [
    { key: "login", label: "Вход", shown: true },
    { key: "register", label: "Регистрация", shown: canRegister },
    { key: "qr", label: "По QR-коду", shown: !isNative },
  ] as const
  // A native build that can't register is left with login alone; one tab offers no choice, so the
  // row is dropped and only the hint remains.
  const shown = tabs.filter((one) => one.shown)
  return (
    <>
      {shown.length > 1 && (
        <div className={css.tabs} role="tablist" style={{ "--tabs": shown.length } as CSSProperties}>
          {shown.map(({ key, label }) => (
            <button
              key={key}
              type="button"
              role="tab"
              aria-selected={tab === key}
              disabled={disabled}
              onClick={() => onTab(key)}
            >
              {label}
            </button>
          ))}
        </div>
      )}
      {!canRegister && (
        <p className={css.hint}>
          Новый аккаунт в этой сборке создаётся в приложении: там короткая проверка «вы человек». Поставьте приложение,
          зарегистрируйтесь — и входите здесь тем же логином и паролем.
        </p>
      )}
    </>
  )
}
