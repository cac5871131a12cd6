import { Logo } from "@/core/ui/logo.tsx"
import { CasinoLink } from "../context.tsx"
import css from "./catalog.module.css"

export const CasinoLogo = ({ compact = false }: { compact?: boolean }) => (
  <CasinoLink href="#/" className={css.logo} aria-label="Vellomirk — на главную">
    <Logo size={34} />
    {!compact && (
      <span>
        <b>Vellomirk</b>
        <small>casino</small>
      </span>
    )}
  </CasinoLink>
)
