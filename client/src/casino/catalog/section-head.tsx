/*
 * Draws the heading line of a section, with the icon, count, link and further children only where
 * they are given.
 */
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { CasinoLink } from "../context.tsx"
import css from "./section-head.module.css"

interface Props {
  title: string
  icon?: IconName
  /** Where the rest of it is. */
  href?: string
  /**
   * Compared with undefined, so a count of 0 is shown.
   */
  count?: number
  /** Stands at the end of the line. */
  children?: React.ReactNode
}

export const SectionHead = ({ title, icon, href, count, children }: Props) => (
  <header className={css.head}>
    <h2>
      {icon && <Icon name={icon} size={20} />}
      {title}
    </h2>
    {count !== undefined && <span className="badge muted">{count}</span>}
    {href && (
      <CasinoLink href={href} className={css.all} aria-label={`Все: ${title}`}>
        Все
      </CasinoLink>
    )}
    {children}
  </header>
)
