import type { CardLiveState, RubDeposit, RubDepositReply } from "@contract/deposits.ts"
import { useEffect, useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { COIN, fmtVlm } from "../shared/money.ts"
import { CardFields } from "./card-fields.tsx"
import { cardLiveText } from "./card-text.ts"
import { CodeEntry } from "./code-entry.tsx"
import { Busy, DepositCard, DepositDue, PaidDeposit } from "./deposit-card.tsx"
import { EndedDeposit } from "./ended-deposit.tsx"
import { type DepositFormProps, NewDeposit } from "./new-deposit.tsx"
import { CARD, isDepositActive } from "./rub-deposit.ts"
import { useCountdown } from "./use-countdown.ts"
import { useDeposit } from "./use-deposit.ts"

const LIVE_MS = 1500

/** Tops up with a bank card: from the sum to the code that the bank sends, all of it here. */
export function CardDeposit({ need, initialDep = null, onBack, onChange }: DepositFormProps) {
  const [deposit, setDeposit] = useState(initialDep)
  const frame = { onBack, onChange }
  if (deposit) {
    return <CardRequest key={deposit.id} initial={deposit} onAgain={() => setDeposit(null)} {...frame} />
  }
  return (
    <NewDeposit
      method={CARD}
      title="Оплатить картой"
      text={`Карта российского банка. Подтверждение по SMS — прямо здесь, без переходов. ${COIN} придут после зачисления, обычно за 1–3 минуты.`}
      button={(sum) => (sum ? `Оплатить ${sum} картой` : "Оплатить картой")}
      help={({ rate, markup_pct = 15 }) =>
        `Курс ${rate ? fmtVlm(rate) : "…"} ₽ за 1 USDT (Rapira) и ${markup_pct}% за оплату картой. На ввод карты — 10 минут.`
      }
      need={need}
      onCreated={setDeposit}
      {...frame}
    />
  )
}

interface CardRequestProps {
  initial: RubDeposit
  onAgain: () => void
  onBack?: () => void
  onChange?: () => void
}

const awaitsCard = ({ stage }: RubDeposit) => !stage || stage === "CARD_AWAITING"

function CardRequest({ initial, onAgain, onBack, onChange }: CardRequestProps) {
  const { deposit, until, setDeposit, reload } = useDeposit(initial, {
    every: ({ stage }) => (stage === "CARD_SENT" ? 4000 : 6000),
    onChange,
  })
  const [cardSent, setCardSent] = useState(!awaitsCard(initial))
  const { id, status, stage, stage_text } = deposit
  const isActive = isDepositActive(deposit)
  const needCard = isActive && !cardSent && awaitsCard(deposit)
  const isOver = (last?: CardLiveState) => last?.done || last?.failed || last?.declined
  // biome-ignore lint/correctness/useExhaustiveDependencies: once more when the request has ended: it tells why
  const { data: live, setData: setLive } = useLoad<CardLiveState | undefined>(
    async (signal) => (needCard ? undefined : api(`/api/vlm/deposit/rub/${id}/card-live`, { signal })),
    [id, needCard, status],
    { every: (last) => (isActive && !needCard && stage !== "CARD_SENT" && !isOver(last) ? LIVE_MS : undefined) },
  )
  const isBankDone = Boolean(isOver(live))
  useEffect(() => {
    if (isBankDone) void reload()
  }, [isBankDone, reload])
  const isSent = stage === "CARD_SENT" || live?.done
  const left = useCountdown(isActive && !isSent ? until : null)

  if (status === "paid") return <PaidDeposit deposit={deposit} onBack={onBack} />
  if (!isActive || live?.failed || live?.declined) {
    const unconfirmed = "оплата отправлена, но зачисление не подтвердилось вовремя"
    return (
      <EndedDeposit
        reason={live?.reason_text || stage_text || (isSent ? unconfirmed : "время на оплату вышло")}
        // It has left the bank: whoever pays again pays twice.
        isLate={!live?.declined && (isSent || deposit.late_possible)}
        advice={`${live?.declined ? "Деньги не списаны. " : ""}Создайте новую заявку.`}
        again="Попробовать снова"
        onAgain={onAgain}
        onBack={onBack}
      />
    )
  }
  return (
    <DepositCard onBack={onBack}>
      <DepositDue name="К оплате картой" deposit={deposit} left={left} />
      {needCard ? (
        <CardFields
          deposit={deposit}
          onSent={({ deposit: next }: Partial<RubDepositReply>) => {
            setCardSent(true)
            if (next) setDeposit(next)
          }}
          onFailed={reload}
        />
      ) : isSent ? (
        <Busy>
          Оплата отправлена ✓ — ждём зачисление, обычно 1–3 минуты. Экран можно не закрывать: {COIN} придут сами.
        </Busy>
      ) : live?.ready ? (
        <CodeEntry
          id={id}
          live={live}
          onEntered={() => setLive((old) => ({ ...old, checking: true, typing: true, code_error: null }))}
        />
      ) : (
        <Busy>{cardLiveText(live, deposit)}</Busy>
      )}
    </DepositCard>
  )
}
