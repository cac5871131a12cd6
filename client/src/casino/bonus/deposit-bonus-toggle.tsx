/*
 * Loads the deposit offer and lets the player ask for its bonus with a checkbox. The tick has no
 * state of its own: it shows `asked` from the loaded offer, so it moves when that offer changes,
 * by the answer to a change or by a reload.
 */
import type { CasinoBonusState, DepositBonusReply } from "@contract/casino.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { useToast } from "@/core/ui/kit.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import css from "./bonus.module.css"

/** Whether the next deposit brings a bonus for the casino. Nothing where there is no such offer. */
export function DepositBonusToggle() {
  const toast = useToast()
  const {
    data: offer,
    take,
    reload,
  } = useLoad(async (signal) => (await api<CasinoBonusState>("/api/casino/bonus", { signal })).deposit, [], {
    on: ["vlm:updated"],
  })
  const [change, busy] = useAction(async (on: boolean) => {
    const body = { on }
    const answer = await api<DepositBonusReply>("/api/casino/deposit-bonus", { method: "POST", body }).catch(
      (error) => {
        // The choice may have been saved although its answer was lost.
        void reload()
        // Thrown on, so that the steps below, above all the success message, don't run after a
        // failure.
        throw error
      },
    )
    await take(answer, answer.deposit)
    // The offer is needed just for the numbers in the message; the choice has been sent by then.
    if (!offer) return
    const { pct, min } = offer
    toast(
      on ? `Бонус +${pct}% придёт со следующим пополнением от ${fmtVlm(min)} ${COIN}` : "Бонус к пополнению выключен",
      "success",
    )
  })
  // Stands below the hooks, which must run on every render. It also covers the time before the
  // offer is loaded.
  if (!offer?.on || offer.used) return null
  const { pct, min, max, wager_x, days, max_bet, asked } = offer
  return (
    <label className={cls(css.toggle, asked && css.on)}>
      <input type="checkbox" checked={asked} disabled={busy} onChange={(event) => void change(event.target.checked)} />
      <span>
        <b>Хочу бонус +{pct}% к пополнению</b>
        <small>
          Пополнение от {fmtVlm(min)} {COIN} — бонус до {fmtVlm(max)} {COIN} на бонусный баланс казино. Отыгрыш ×
          {wager_x} в слотах за {days} дн., ставка до {max_bet} {COIN}. Один раз на человека. Пока бонус не отыгран, не
          выводите и не переводите {COIN} — иначе бонус сгорит.
        </small>
      </span>
    </label>
  )
}
