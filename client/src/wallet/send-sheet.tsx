import type { Recipient, TransferReply, TransferRequest, WalletRecord } from "@contract/wallet.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Avatar, Confirm, Field, Icon, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { ShareButtons } from "./share-buttons.tsx"
import { Facts } from "./shared/facts.tsx"
import { TRANSFER_PATH, transferInChat } from "./shared/late-transfers.ts"
import { COIN, cutSum, fmtCoin, fmtVlm, lackingOf, readSum } from "./shared/money.ts"
import { isUnanswered, payOnce } from "./shared/pay.ts"
import { SumField } from "./shared/sum-field.tsx"
import { Unanswered } from "./shared/unanswered.tsx"
import { usePaymentDraft } from "./shared/use-payment-draft.ts"
import { useRecipient } from "./shared/use-recipient.ts"
import { useWallet } from "./shared/use-wallet.ts"
import css from "./wallet.module.css"

export interface SentTransfer extends TransferReply {
  amount: number
  asset: "VLM"
  note: string
}

export interface SendSheetProps {
  open: boolean
  onClose: () => void
  /** Given, the sum can go to nobody else. */
  to?: Recipient
  /** The chat that learns of it, if need be after the sheet and the page are gone. */
  chatId?: number
  /** Told also when the sheet has been closed meanwhile. Whoever listens closes the sheet. */
  onSent?: (sent: SentTransfer) => void
  wallet?: WalletRecord | null
}

export function SendSheet({ open, ...rest }: SendSheetProps) {
  return (
    <Sheet open={open} onClose={rest.onClose} title="Перевести">
      <SendForm {...rest} />
    </Sheet>
  )
}

/** As it was typed. */
interface Form {
  to: string
  sum: string
  note: string
}

interface Payment {
  to: Recipient
  amount: number
  note: string
}

/** Without the comment: whoever words it anew after a lost answer still pays once. */
const bodyOf = ({ to, amount }: Payment): TransferRequest => ({ to: to.username, asset: "VLM", amount })

function SendForm({ onClose, to, chatId, onSent, wallet: given }: Omit<SendSheetProps, "open">) {
  const toast = useToast()
  const isMounted = useMounted()
  const { typed, type, pay } = usePaymentDraft<Form>(to ? `transfer_${to.username}` : "transfer")
  const { sum = "", note = "" } = typed
  const found = useRecipient(typed.to)
  const { wallet: loaded, err } = useWallet()
  const wallet = loaded ?? given
  const balance = wallet ? (wallet.balances.VLM ?? 0) : undefined
  const setSum = (sum: string) => type({ sum })
  /**
   * The payment that the person is asked to confirm. Exactly this one goes out, whatever is found or typed meanwhile.
   */
  const [asked, setAsked] = useState<Payment | null>(null)

  const recipient = to ?? found.user
  const amount = readSum(sum) ?? 0
  // Before the balance is known, the service decides.
  const isCovered = (payment: Payment) =>
    balance === undefined || lackingOf(payment.amount, balance) === 0 || isUnanswered(TRANSFER_PATH, bodyOf(payment))
  const payment = recipient && amount > 0 ? { to: recipient, amount, note: note.trim() } : null
  const isReady = payment !== null && isCovered(payment)

  const [send, sending] = useAction(async (payment: Payment) => {
    if (!isCovered(payment)) return
    const { amount } = payment
    const agreed = { note: payment.note || undefined }
    const request = [bodyOf(payment), agreed] as const
    const reply = await pay(() =>
      chatId === undefined
        ? payOnce<TransferReply, typeof agreed>(TRANSFER_PATH, ...request)
        : transferInChat<TransferReply, typeof agreed>(chatId, ...request),
    )
    const { earlier } = reply
    const { note = "" } = earlier ?? agreed
    const outcome = reply.review ? "Перевод отправлен на проверку" : `Отправлено ${fmtCoin(amount, 6)}`
    if (earlier) toast(`${outcome} — ${note ? "с прежним комментарием" : "без комментария"}`, "info", 6000)
    else toast(outcome, reply.review ? "info" : "success")
    if (onSent) onSent({ ...reply, amount, asset: "VLM", note })
    else if (isMounted()) onClose()
  })

  const ask = inPage(() => isReady && !sending && setAsked(payment))
  return (
    <>
      <form className={css.form} onSubmit={ask}>
        {!to && (
          <Field label="Получатель" error={found.problem}>
            <input
              className="input"
              placeholder="@имя получателя"
              // biome-ignore lint/a11y/noAutofocus: the sheet was opened to type here
              autoFocus
              {...VERBATIM}
              value={found.typed}
              onChange={({ target }) => {
                found.setTyped(target.value)
                type({ to: target.value })
              }}
            />
          </Field>
        )}
        {recipient && (
          <div className="list">
            <Row
              left={<Avatar user={recipient} size={40} online={recipient.online || undefined} />}
              title={recipient.display_name}
              sub={`@${recipient.username}`}
              right={<Icon name="check" size={20} className={css.found} />}
            />
          </div>
        )}
        <SumField
          label="Сумма"
          value={sum}
          onChange={setSum}
          autoFocus={to !== undefined}
          hint={balance === undefined ? err || "Доступно …" : `Доступно ${fmtCoin(cutSum(balance, 6), 6)}`}
        />
        <ShareButtons shares={["25%", "50%", "Всё"]} of={balance} digits={6} onPick={setSum} />
        <Field label="Комментарий (виден получателю)">
          <input
            className="input"
            maxLength={200}
            placeholder="Необязательно"
            value={note}
            onChange={(event) => type({ note: event.target.value })}
          />
        </Field>
        <p className="hint">
          Переводы внутри Vellomirk мгновенные и бесплатные. Крупные и подозрительные переводы могут уйти на ручную
          проверку.
        </p>
        {payment && !sending && <Unanswered path={TRANSFER_PATH} body={bodyOf(payment)} />}
        <button type="submit" className="btn primary block" disabled={!isReady || sending}>
          {sending ? "Отправляем…" : `Перевести ${amount > 0 ? fmtVlm(amount, 6) : ""} ${COIN}`}
        </button>
      </form>
      {asked && (
        <Confirm
          open
          title="Подтвердите перевод"
          confirmLabel="Перевести"
          onCancel={() => setAsked(null)}
          onConfirm={() => {
            setAsked(null)
            void send(asked)
          }}
        >
          <Facts
            boxed
            of={{
              Кому: `${asked.to.display_name} · @${asked.to.username}`,
              Сумма: fmtCoin(asked.amount, 6),
              Комментарий: asked.note,
            }}
          />
          <p className={`hint ${css.warning}`}>Перевод приходит сразу — вернуть его может только получатель.</p>
        </Confirm>
      )}
    </>
  )
}
