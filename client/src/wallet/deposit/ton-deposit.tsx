import type { TonDepositInfo } from "@contract/deposits.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, useToast, Waiting } from "@/core/ui/kit.ts"
import { COIN } from "../shared/money.ts"
import css from "./deposit.module.css"
import { openPayment } from "./open-payment.ts"
import { PaymentQr } from "./payment-qr.tsx"

/** USDT from a wallet of the TON network. */
export function TonDeposit() {
  const toast = useToast()
  const { data: info, error, reload } = useLoad((signal) => api<TonDepositInfo>("/api/vlm/deposit/ton", { signal }), [])
  if (!info) return <Waiting error={error} onRetry={reload} />
  if (!info.enabled) {
    return (
      <section className="card">
        <p>Пополнение USDT в сети TON временно недоступно.</p>
      </section>
    )
  }
  const { address, code, link, min_usdt } = info
  return (
    <>
      <section className="card">
        <p>
          Переведите <b>USDT в сети TON</b> на адрес:
        </p>
        <code className={css.address}>{address}</code>
        <button
          type="button"
          className="btn ghost"
          onClick={() => void copyAndTell(toast, address, "Адрес скопирован")}
        >
          <Icon name="copy" size={18} /> Скопировать адрес
        </button>
        <p>
          В комментарии к переводу <b>обязательно</b> укажите ваш код:
        </p>
        <button
          type="button"
          className={css.comment}
          title="Скопировать код"
          onClick={() => void copyAndTell(toast, code, "Код скопирован")}
        >
          {code}
          <Icon name="copy" size={20} />
        </button>
        <PaymentQr link={link} size={200} alt="QR для перевода" />
        <button type="button" className="btn primary" onClick={() => openPayment(link)}>
          Открыть в кошельке
        </button>
      </section>
      <p className="hint">
        1 USDT = 1 {COIN}, от {min_usdt} USDT, обычно за минуту. Код постоянный — им можно пользоваться каждый раз.
        Только USDT и только сеть TON: другие монеты и сети (например, TRC20) сюда не отправляйте. Без кода или с
        ошибкой в нём деньги не пропадут, но зачислим их вручную после проверки — это дольше.
      </p>
    </>
  )
}
