/*
 * Lets a viewer send a tip with an optional message to the broadcast of a chat. The sum is kept as
 * typed text and read again for the presets and for sending. The sheet closes once the payment has
 * gone through, and a failure leaves it open with the entries intact.
 */
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Icon, Segments, Sheet, useToast } from "@/core/ui/kit.ts"
import { COIN, cutSum, fmtVlm, readSum } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
import { PayForm } from "@/wallet/shared/pay-form.tsx"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import css from "./live.module.css"

/**
 * The keys are numbers, so the sum read from the field can mark its preset: "50" marks 50, while
 * unreadable text becomes 0 and marks none.
 */
const TIP_PRESETS = [10, 50, 100, 500].map((key) => ({ key, label: String(key) }))
const TEXT_MAX = 120

export function LiveTipSheet({ chatId, onClose }: { chatId: number; onClose: () => void }) {
  const toast = useToast()
  const [amount, setAmount] = useState("50")
  const [text, setText] = useState("")
  const { wallet } = useWallet()
  const [send, sending] = useAction(async () => {
    // A sum that can't be read counts as 0 and so fails the minimum below, before any request is
    // made.
    const sum = readSum(amount) ?? 0
    if (sum < 1) throw new Error(`Минимум 1 ${COIN}`)
    // Other words after a lost answer are no other payment.
    const agreed = { text: text.trim() || undefined }
    const { earlier } = await payOnce("/api/vlm/live-tip", { chat_id: chatId, amount: sum }, agreed)
    // An earlier payment keeps the message it was sent with, so the person is told which words
    // went out, not the ones now in the field.
    if (earlier) toast(`Донат отправлен — ${earlier.text ? "с прежним сообщением" : "без сообщения"}`, "info", 6000)
    onClose()
  })
  // Undefined until the wallet is there, and the hint is then left out; a balance of 0 is shown.
  const balance = wallet?.balances?.VLM
  return (
    <Sheet
      open
      title={
        <span className={css.coin}>
          <Icon name="coin" size={20} /> Донат в {COIN}
        </span>
      }
      onClose={onClose}
    >
      <PayForm className={css.give} onSubmit={send}>
        {balance !== undefined && (
          <span className="hint">
            баланс: {fmtVlm(cutSum(balance, 2))} {COIN}
          </span>
        )}
        <Segments
          label="Готовые суммы"
          choices={TIP_PRESETS}
          value={readSum(amount) ?? 0}
          onChange={(preset) => setAmount(String(preset))}
        />
        <SumInput aria-label="Сумма" value={amount} onChange={setAmount} />
        <input
          className="input"
          maxLength={TEXT_MAX}
          placeholder="Сообщение ведущему (увидят все)"
          aria-label="Сообщение ведущему"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <button type="submit" className="btn primary block" disabled={sending}>
          {sending ? "Отправка…" : `Отправить ${amount.trim() || 0} ${COIN}`}
        </button>
      </PayForm>
    </Sheet>
  )
}
