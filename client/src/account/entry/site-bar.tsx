/*
 * The top bar of the entry pages, with links and the two buttons that switch between signing in
 * and registering through `onTab`.
 */
import css from "./auth.module.css"
import type { EntryTab } from "./entry-tabs.tsx"

interface Props {
  tab?: EntryTab
  canRegister?: boolean
  disabled?: boolean
  onTab: (tab: "login" | "register") => void
}

/**
 * Registration is highlighted unless the tab is "login" or "qr", so also when no tab is given. On
 * "qr" neither button stands out.
 */
export function SiteBar({ tab, canRegister = true, disabled, onTab }: Props) {
  return (
    <nav className={css.bar}>
      <a className={css.name} href="/">
        Vellomirk
      </a>
      <a href="/casino">Казино</a>
      <button
        type="button"
        className={`btn sm ${tab === "login" ? "primary" : "ghost"}`}
        disabled={disabled}
        onClick={() => onTab("login")}
      >
        Войти
      </button>
      {canRegister && (
        <button
          type="button"
          className={`btn sm ${tab === "login" || tab === "qr" ? "ghost" : "primary"}`}
          disabled={disabled}
          onClick={() => onTab("register")}
        >
          Регистрация
        </button>
      )}
    </nav>
  )
}
