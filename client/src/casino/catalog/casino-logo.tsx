/*
 * Draws the logo and the name as one link home, with a spoken label for screen readers.
 */
import { Logo } from "@/core/ui/logo.tsx"
import { CasinoLink } from "../context.tsx"
import css from "./catalog.module.css"

export const CasinoLogo = () => (
  <CasinoLink href="#/" className={css.logo} aria-label="Vellomirk — на главную">
    <Logo size={34} />
    <span>
      <b>Vellomirk</b>
      <small>casino</small>
    </span>
  </CasinoLink>
)
