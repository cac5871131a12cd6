import type { TraderReferral } from "@contract/p2p.ts"
import { canShare, shareText } from "@/core/native/native.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, Sheet, useToast } from "@/core/ui/kit.ts"
import { Figures } from "@/wallet/shared/figures.tsx"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import css from "./trader-referral-sheet.module.css"

interface Props {
  r: TraderReferral | undefined
  onClose: () => void
}

/** Whoever invites a seller gets a share of what they sell. */
export function TraderReferralSheet({ r, onClose }: Props) {
  const toast = useToast()
  if (!r) return null
  const copy = () => copyAndTell(toast, r.link, "Ссылка скопирована")
  const share = async () => {
    const text = `Зарабатывай на P2P в Vellomirk — продавай USDT за рубли со своим процентом: ${r.link}\nПри регистрации укажи, кто пригласил: @${r.handle}`
    if (!(await shareText({ title: "Vellomirk P2P", text }))) await copy()
  }
  const figures = [
    { label: "пригласили", value: r.invited },
    { label: "продают", value: r.selling },
    { label: "заработано", value: fmtVlm(r.earned) },
    { label: "к выплате", value: fmtVlm(r.pending) },
  ]
  return (
    <Sheet open title="Пригласите трейдера" onClose={onClose}>
      <div className={css.sheet}>
        <h3 className={css.head}>
          <span aria-hidden="true">🤝</span> Получайте {fmtVlm(r.pct)}% с каждой его продажи
        </h3>
        <p>
          Трейдер, которого вы пригласили, продаёт {COIN} за рубли — покупателям в приложении и по заказам магазинов. С
          каждой его продажи вам {fmtVlm(r.pct)}% от суммы. Платим мы — трейдер ничего не теряет. Выплата раз в сутки, в
          12:00 по Москве, за продажи старше суток.{" "}
          {r.months ? `${r.months} мес. после его регистрации.` : "Без срока."}
        </p>
        {r.agent && (
          <p className="notice">
            🧭 Вы агент: {fmtVlm(r.agent.pct)}% с продаж всех трейдеров вашей ветки — и ваших, и тех, кого пригласили
            ваши партнёры (с их трейдеров — за вычетом доли, которую вы дали партнёру). Продают у партнёров:{" "}
            {r.agent.partners_selling}, получено с них: {fmtVlm(r.agent.earned_from_partners)} {COIN}.
          </p>
        )}
        <div className={css.link}>
          {r.link}
          <span className="hint">Это ваша единая ссылка — та же, что в «Поделиться контактом».</span>
        </div>
        <div className={css.buttons}>
          {canShare() && (
            <button type="button" className="btn primary" onClick={() => void share()}>
              <Icon name="share" size={18} />
              Поделиться
            </button>
          )}
          <button type="button" className={`btn ${canShare() ? "outline" : "primary"}`} onClick={() => void copy()}>
            <Icon name="copy" size={18} />
            Скопировать
          </button>
        </div>
        <Figures of={figures} />
        {r.skipped > 0 && (
          <p className="notice">Не засчитано продаж: {r.skipped} — похоже на сделки между своими аккаунтами.</p>
        )}
        <p className="hint">
          Друг скачивает приложение по ссылке и при регистрации указывает вас в поле «Кто пригласил» — если откроет
          ссылку в приложении, поле заполнится само. Сделки между своими не считаются: с вами, с теми, кого пригласили
          вы, и между аккаунтами одного человека — с одного устройства, с одними реквизитами или адресом вывода.
        </p>
      </div>
    </Sheet>
  )
}
