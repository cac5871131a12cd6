import type { RubDeposit } from "@contract/deposits.ts"
import type { RubMethod } from "@contract/wallet.ts"
import { useState } from "react"
import { capitalized, digitsOnly } from "@/core/base/format.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { Field } from "@/core/ui/kit.ts"
import { COIN, fmtRubExact, fmtVlm } from "../shared/money.ts"
import { retype } from "../shared/retype.ts"
import { Busy, DepositCard, DepositDue, PaidDeposit } from "./deposit-card.tsx"
import { EndedDeposit } from "./ended-deposit.tsx"
import { type DepositFormProps, NewDeposit } from "./new-deposit.tsx"
import { openPayment } from "./open-payment.ts"
import { formatPhone, isPayerPhoneValid } from "./payer-phone.ts"
import { PaymentQr } from "./payment-qr.tsx"
import { isDepositActive, limitsText } from "./rub-deposit.ts"
import { useCountdown } from "./use-countdown.ts"
import { useDeposit } from "./use-deposit.ts"

const PHONE = "vm_sbp_phone"

/** Tops up from the app of the person's bank: by a QR code on a computer, by a button on the phone. */
export function SbpDeposit({ method, initialDep = null, ...rest }: DepositFormProps & { method: RubMethod }) {
  const [deposit, setDeposit] = useState(initialDep)
  const { onBack, onChange } = rest
  if (deposit) {
    const onAgain = () => setDeposit(null)
    return (
      <SbpRequest
        key={deposit.id}
        method={method}
        initial={deposit}
        onAgain={onAgain}
        onBack={onBack}
        onChange={onChange}
      />
    )
  }
  return <NewSbpDeposit method={method} onCreated={setDeposit} {...rest} />
}

interface NewSbpDepositProps extends DepositFormProps {
  method: RubMethod
  onCreated: (deposit: RubDeposit) => void
}

function NewSbpDeposit({ method, onCreated, ...rest }: NewSbpDepositProps) {
  const [draft, setDraft] = useDraft("sbp_phone")
  const [phone, setPhone] = useState(() => formatPhone(draft || readKey(PHONE) || ""))
  const created = (deposit: RubDeposit) => {
    if (method.phone) writeKey(PHONE, digitsOnly(phone))
    onCreated(deposit)
  }
  const warning =
    " Создавайте заявку, только когда готовы оплатить: с одного номера — не больше 4 QR в сутки, а два неоплаченных подряд блокируют номер."
  return (
    <NewDeposit
      method={method.key}
      title={method.title}
      text={`Оплата по СБП из приложения вашего банка. ${COIN} придут сами после оплаты, обычно за несколько минут.`}
      button={(sum) => (sum ? `Получить QR на ${sum}` : "Получить QR")}
      help={({ rate, markup_pct = "…", ...limits }) =>
        `Курс ${rate ? fmtVlm(rate) : "…"} ₽ за 1 USDT (Rapira) и ${markup_pct}% за оплату по СБП. ${
          limits.min_rub ? `${capitalized(limitsText(limits))} за раз.` : ""
        }${method.whole ? warning : ""}`
      }
      payer={method.phone ? (isPayerPhoneValid(phone) ? { phone } : null) : {}}
      onCreated={created}
      {...rest}
    >
      {method.phone && (
        <Field label="Номер телефона, с которого будете платить — с другого номера оплата не пройдёт:">
          <input
            className="input"
            type="tel"
            autoComplete="tel"
            placeholder="+7 9XX XXX-XX-XX"
            value={phone}
            onChange={(event) => {
              const text = retype(event.target, formatPhone)
              setPhone(text)
              setDraft(text)
            }}
          />
        </Field>
      )}
    </NewDeposit>
  )
}

interface SbpRequestProps {
  method: RubMethod
  initial: RubDeposit
  onAgain: () => void
  onBack?: () => void
  onChange?: () => void
}

function SbpRequest({ method, initial, onAgain, onBack, onChange }: SbpRequestProps) {
  const { deposit, until } = useDeposit(initial, { every: () => 4000, onChange })
  const { status, title, stage_text, error, pay_url, phone, late_possible } = deposit
  const isActive = isDepositActive(deposit)
  const left = useCountdown(isActive && pay_url ? until : null)
  const sum = fmtRubExact(deposit.pay_rub || deposit.rub)

  if (status === "paid") return <PaidDeposit deposit={deposit} onBack={onBack} />
  if (!isActive) {
    const reason = stage_text || error || "Время на оплату вышло"
    return <EndedDeposit reason={reason} isLate={late_possible} onAgain={onAgain} onBack={onBack} />
  }
  return (
    <DepositCard onBack={onBack}>
      <DepositDue name={title || method.title} deposit={deposit} left={left} />
      {pay_url ? (
        <>
          <PaymentQr link={pay_url} size={220} alt="QR для оплаты по СБП" />
          <button type="button" className="btn primary" onClick={() => openPayment(pay_url)}>
            Оплатить {sum} в приложении банка
          </button>
          <p>
            На телефоне — кнопка выше откроет банк. С компьютера — отсканируйте QR камерой телефона. Платите{" "}
            {phone ? (
              <>
                с номера <b>{phone}</b>,{" "}
              </>
            ) : (
              method.phone && "с номера, который указали, "
            )}
            ровно {sum}. Оплата подтвердится сама — нажимать ничего не нужно.
          </p>
        </>
      ) : (
        <Busy>{stage_text || "Готовим оплату — обычно 1–3 минуты. Экран можно не закрывать."}</Busy>
      )}
    </DepositCard>
  )
}
