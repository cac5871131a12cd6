/*
 * Sends the player to the messenger for support and offers the casino's rules on the spot.
 */
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { raise } from "@/core/base/window-events.ts"
import { Icon } from "@/core/ui/kit.ts"
import { SectionHead } from "../catalog/section-head.tsx"
import css from "./site.module.css"

/**
 * The rules button holds no sheet of its own: it raises "vm:open-rules" with the section "casino",
 * and a mounted `RulesHost` answers by opening the sheet there. The messenger opens in a new tab,
 * so the casino stays open.
 */
export const SupportPage = () => (
  <section>
    <SectionHead title="Поддержка" icon="headphones" />
    <div className={css.support}>
      <h3>Поддержка в мессенджере Vellomirk</h3>
      <p>
        Аккаунт у вас уже тот же — отдельно регистрироваться не нужно. Откройте мессенджер, войдите под своим логином и
        напишите в чат «Поддержка» (или «Vellomirk»). Правила казино, лимиты и порядок выплат — по кнопке ниже.
      </p>
      <div>
        <a className="btn amber" href={SITE_ORIGIN} target="_blank" rel="noopener noreferrer">
          <Icon name="chat" size={18} /> Открыть мессенджер
        </a>
        <button type="button" className="btn ghost" onClick={() => raise("vm:open-rules", "casino")}>
          Правила казино
        </button>
      </div>
    </div>
  </section>
)
