/*
 * Renders a tall sheet with three goods, each a `Ware` card with its price, an explanation and a
 * button to pay. The sheet holds no state of its own: prices, running terms and the wording of the
 * buttons are read from `dating.me` at each render. A press goes from `Ware` through `useAction`
 * to `dating.purchase` with the endpoint and the price of that card. The paragraph at the end
 * names two more prices but sells nothing.
 */
import type { ReactNode } from "react"
import { formatMoment } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { Sheet, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./forms.module.css"
import type { Dating } from "./use-dating.ts"

interface Props {
  open: boolean
  onClose: () => void
  dating: Dating
}

export function DatingShop({ open, onClose, dating }: Props) {
  const { prices, profile } = dating.me
  // Without a profile all of these are undefined, so each ware is offered as not yet bought.
  // `plus` and `plus_until` are read apart: when `plus` is true and `plus_until` is null, the chip
  // shows the subscription as active while the button still says «Оформить».
  const { boosted, boosted_until, likes_unlocked, plus, plus_until } = profile ?? {}
  return (
    <Sheet open={open} tall title="Магазин Знакомств" onClose={onClose}>
      <Ware
        name="🚀 Буст"
        price={prices.boost}
        buy={boosted ? "Продлить" : "Включить буст"}
        path="/api/dating/boost"
        dating={dating}
      >
        <p>
          В топ колоды своего города на {prices.boost_minutes} минут.{" "}
          {boosted && `Активен до ${formatMoment(boosted_until)}.`}
        </p>
      </Ware>
      <Ware
        name="👀 Кто меня лайкнул"
        price={prices.likes_unlock}
        term=" / сутки"
        buy={likes_unlocked ? null : "Открыть на сутки"}
        path="/api/dating/likes/unlock"
        dating={dating}
      >
        <p>Открыть имена и фото всех, кто поставил лайк. {likes_unlocked && "Сейчас открыто."}</p>
      </Ware>
      <Ware
        name="💎 Знакомства+"
        price={prices.plus}
        term={` / ${prices.plus_days} дней`}
        isActive={plus}
        buy={plus_until ? "Продлить на месяц" : "Оформить"}
        path="/api/dating/plus"
        dating={dating}
      >
        <ul className={css.gains}>
          <li>безлимит лайков (без подписки — {prices.free_likes_day} в день)</li>
          <li>{prices.premium_supers_week} бесплатных суперлайка в неделю</li>
          <li>«Кто меня лайкнул» всегда открыт</li>
          <li>инкогнито: вас видят только те, кого лайкнули вы</li>
          <li>отмена последнего пропуска</li>
          <li>расширенные фильтры: рост, дети, только проверенные</li>
        </ul>
        <p>
          Владельцам Vellomirk Premium «Знакомства+» включена автоматически.
          {plus_until && ` Оплачено до ${formatMoment(plus_until)}.`}
        </p>
      </Ware>
      <p className="hint">
        Суперлайк — {fmtCoin(prices.superlike)}, «написать первым» — {fmtCoin(prices.intro)} (возврат при отказе или без
        ответа).
      </p>
    </Sheet>
  )
}

interface WareProps {
  name: string
  /**
   * Both shown and handed to `dating.purchase`, so the person agrees to the same number that is
   * sent.
   */
  price: number
  /** How long it lasts, after the price. */
  term?: string
  /** The person has this subscription. */
  isActive?: boolean
  /** Label of the button; null when there is none. */
  buy: string | null
  path: string
  dating: Dating
  children: ReactNode
}

/**
 * `isActive` adds just the chip and leaves the button, so a running subscription can be prolonged;
 * it takes a null `buy` to remove the button.
 */
function Ware({ name, price, term, isActive, buy, path, dating, children }: WareProps) {
  const toast = useToast()
  const [pay, isPaying] = useAction(async () => {
    // A falsy result ends quietly: the toast is for a purchase that went through.
    if (await dating.purchase(path, price, "Знакомства")) toast("Готово", "success")
  })
  return (
    <section className={`card ${css.ware}`}>
      <h3>
        {name} ·{" "}
        <span className={css.price}>
          {fmtCoin(price)}
          {term}
        </span>{" "}
        {isActive && <span className="chip green">активна</span>}
      </h3>
      {children}
      {buy && (
        <button type="button" className="btn primary block" disabled={isPaying} onClick={() => void pay()}>
          {buy}
        </button>
      )}
    </section>
  )
}
