import type { Payout, PayoutsReply, WalletRecord } from "@contract/wallet.ts"
import { useState } from "react"
import { formatListTime } from "@/core/base/dates.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Confirm, Field, Row, Segments, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { ShareButtons } from "./share-buttons.tsx"
import { Facts } from "./shared/facts.tsx"
import { COIN, cutSum, fmtVlm, fromMillionths, millionths, readSum } from "./shared/money.ts"
import { isUnanswered, lookAgain, payOnce } from "./shared/pay.ts"
import { SumField } from "./shared/sum-field.tsx"
import { checkTonAddress } from "./shared/ton-address.ts"
import { Unanswered } from "./shared/unanswered.tsx"
import { usePaymentDraft } from "./shared/use-payment-draft.ts"
import { TxIcon, type TxTone } from "./tx-icon.tsx"
import css from "./wallet.module.css"

const PATH = "/api/vlm/payouts"
const SHOWN = 8
const PAYOUT_STATUS_TONES: Partial<Record<Payout["status"], TxTone>> = { sent: "out" }
const ROUTES = [
  { key: "usdt", label: "USDT (TON)" },
  { key: "rub", label: "В рубли" },
] as const

interface FormProps {
  /** Each opening loads the payouts anew. */
  open?: boolean
  onClose: () => void
  wallet: WalletRecord | null
  /** The wallet is another one: a payout was accepted, or its terms have changed. */
  onDone?: () => void
  onRub?: (side: "sell") => void
}

export function WithdrawSheet({ open = true, ...rest }: FormProps) {
  return (
    <Sheet open={open} onClose={rest.onClose} title="Вывести">
      <WithdrawForm {...rest} />
    </Sheet>
  )
}

export function WithdrawForm({ open = true, onClose, wallet, onDone, onRub }: FormProps) {
  const [route, setRoute] = useState<(typeof ROUTES)[number]["key"]>("usdt")
  const { data, reload } = useLoad(async (signal) => (open ? api<PayoutsReply>(PATH, { signal }) : undefined), [open], {
    on: ["vlm:updated"],
  })
  const changed = () => {
    void reload()
    onDone?.()
  }
  const sell = () => {
    onClose()
    onRub?.("sell")
  }
  return (
    <div className={css.form}>
      <Segments label="Куда вывести" choices={ROUTES} value={route} onChange={setRoute} />
      {route === "rub" ? (
        <>
          <p className="hint">Рубли — через P2P: выставьте {COIN} на продажу.</p>
          <button type="button" className="btn primary block" onClick={sell}>
            Моё объявление в P2P
          </button>
        </>
      ) : !wallet ? (
        <Waiting />
      ) : wallet.payout?.enabled ? (
        <UsdtForm wallet={wallet} withdrawable={data?.withdrawable} onChanged={changed} />
      ) : (
        <p className="hint">Вывод USDT временно недоступен. Продать {COIN} за рубли можно в P2P.</p>
      )}
      {data && data.items.length > 0 && (
        <section>
          <h3 className="section-h">Мои выводы</h3>
          <div className="list">
            {data.items.slice(0, SHOWN).map((payout) => (
              <PayoutRow key={payout.id} payout={payout} />
            ))}
          </div>
        </section>
      )}
    </div>
  )
}

interface UsdtProps {
  wallet: WalletRecord
  withdrawable: number | undefined
  onChanged: () => void
}

function UsdtForm({ wallet, withdrawable, onChanged }: UsdtProps) {
  const toast = useToast()
  const { typed, type, pay } = usePaymentDraft<{ sum: string; address: string }>("payout")
  const { sum = "", address = "" } = typed
  const setSum = (sum: string) => type({ sum })
  /** The payout that the person is asked to confirm. Exactly this one goes out. */
  const [asked, setAsked] = useState<{ amount: number; address: string } | null>(null)

  const fee = wallet.payout.fee ?? 0.5
  const min = wallet.payout.min || 10
  const available = Math.min(wallet.balances.VLM ?? 0, withdrawable ?? wallet.payout.withdrawable ?? 0)
  const amount = readSum(sum) ?? 0
  const found = checkTonAddress(address)
  const isOver = millionths(amount) > millionths(available) && !isUnanswered(PATH, { amount, address })
  const isReady = amount >= min && !isOver && amount > fee && found === "right"
  const arriving = (of: number) => (of > fee ? fmtVlm(fromMillionths(millionths(of) - millionths(fee)), 2) : "0")

  const [send, sending] = useAction(async (payout: { amount: number; address: string }) => {
    await pay(() => payOnce<PayoutsReply>(PATH, payout, { expected_price: fee })).catch(lookAgain(onChanged))
    type({ address: payout.address })
    toast("Заявка принята — напишем, когда отправим", "success")
    onChanged()
  })
  const ask = inPage(() => isReady && !sending && setAsked({ amount, address }))
  return (
    <>
      <form className={css.form} onSubmit={ask}>
        <div className={css.available}>
          <span>Доступно для вывода</span>
          <b className={available >= min ? css.enough : undefined}>{fmtVlm(cutSum(available, 2), 2)} USDT</b>
          <p className="hint">В USDT выводятся только пополнения USDT и выигрыши в казино. Остальное — через P2P.</p>
          <button type="button" className={css.link} onClick={() => raise("vm:open-rules", "withdraw")}>
            Правила вывода
          </button>
        </div>
        <SumField
          label="Сумма"
          unit="USDT"
          digits={2}
          value={sum}
          onChange={setSum}
          hint={`от ${min} USDT`}
          error={isOver && `Больше доступного (${fmtVlm(cutSum(available, 2), 2)} USDT)`}
        />
        <ShareButtons shares={["50%", "Всё"]} of={available} digits={2} onPick={setSum} />
        <Field
          label="Адрес вашего кошелька USDT в сети TON"
          error={
            address &&
            (found === "none"
              ? "Адрес TON начинается с UQ или EQ, 48 символов"
              : found === "typo" && "В адресе опечатка — скопируйте его ещё раз")
          }
        >
          <textarea
            className={`input ${css.address}`}
            rows={2}
            placeholder="UQ…"
            {...VERBATIM}
            value={address}
            onChange={(event) => type({ address: event.target.value.replace(/\s+/g, "") })}
          />
        </Field>
        <Facts
          boxed
          of={{ "Комиссия сети": `${fmtVlm(fee, 2)} USDT`, "Придёт на адрес": `${arriving(amount)} USDT` }}
        />
        {!sending && <Unanswered path={PATH} body={{ amount, address }} />}
        <button type="submit" className="btn primary block" disabled={!isReady || sending}>
          {sending ? "…" : "Вывести"}
        </button>
      </form>
      {asked && (
        <Confirm
          open
          title="Подтвердите вывод"
          confirmLabel="Вывести"
          onCancel={() => setAsked(null)}
          onConfirm={() => {
            setAsked(null)
            void send(asked)
          }}
        >
          <Facts
            boxed
            of={{
              Сумма: `${fmtVlm(asked.amount, 2)} USDT`,
              "Придёт на адрес": `${arriving(asked.amount)} USDT`,
            }}
          />
          <p className={css.target}>
            Адрес: <code className={css.address}>{asked.address}</code>
          </p>
          <p className={`hint ${css.warning}`}>Проверьте адрес: отправленное на чужой адрес не вернуть.</p>
        </Confirm>
      )}
    </>
  )
}

function PayoutRow({ payout }: { payout: Payout }) {
  const { receive, address, status, status_text, reason, created_at, tx_url } = payout
  return (
    <Row
      left={<TxIcon name="arrowUp" tone={PAYOUT_STATUS_TONES[status] ?? "waiting"} />}
      title={`${fmtVlm(receive, 2)} USDT → ${address.slice(0, 6)}…${address.slice(-4)}`}
      sub={[status_text, reason, formatListTime(created_at)].filter(Boolean).join(" · ")}
      right={
        tx_url && (
          <a href={tx_url} target="_blank" rel="noopener noreferrer">
            перевод
          </a>
        )
      }
    />
  )
}
