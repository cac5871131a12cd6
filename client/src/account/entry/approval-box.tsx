/*
 * Tells a person whose sign-in waits for approval what to do on the other device, and offers two
 * ways out. It holds no state: the text follows pending.approver, and the tick and both buttons
 * report to the parent.
 */
import type { PendingLogin } from "@contract/auth.ts"
import { Icon } from "@/core/ui/kit.ts"
import { TrustDeviceBox } from "../trust-device-box.tsx"
import css from "./auth.module.css"

interface Props {
  pending: PendingLogin
  trust: boolean
  onTrust: (on: boolean) => void
  /**
   * The waiting sign-in is still running when this is called; the parent has to end it before a
   * code can be sent.
   */
  onUseCode: () => void
  onCancel: () => void
}

export function ApprovalBox({ pending, trust, onTrust, onUseCode, onCancel }: Props) {
  return (
    <section className="card" aria-live="polite">
      <h2>
        <Icon name="lock" size={14} /> Подтвердите вход
      </h2>
      <p>
        {pending.approver === "owners"
          ? "На других ваших устройствах вход не открыт — вход должен разрешить владелец. Ждём до 10 минут."
          : "Откройте Vellomirk на устройстве, где вы уже вошли, и нажмите «Разрешить вход». Ждём до 10 минут."}
      </p>
      {pending.trust && <TrustDeviceBox checked={trust} onChange={onTrust} />}
      <div className={css.choices}>
        <button type="button" className="btn outline sm" onClick={onUseCode}>
          У меня есть код восстановления
        </button>
        <button type="button" className="btn ghost sm" onClick={onCancel}>
          Отмена
        </button>
      </div>
    </section>
  )
}
