import { type FormEvent, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Icon, Segments, Sheet } from "@/core/ui/kit.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import css from "./live.module.css"

const TIP_PRESETS = [10, 50, 100, 500].map((key) => ({ key, label: String(key) }))
const TEXT_MAX = 120

const sumOf = (typed: string) => Number(typed.replace(",", ".").trim() || Number.NaN)

export function LiveTipSheet({ chatId, onClose }: { chatId: number; onClose: () => void }) {
  const [amount, setAmount] = useState("50")
  const [text, setText] = useState("")
  const { data: wallet } = useLoad((signal) => api<{ balances: { VLM?: number } }>("/api/vlm/wallet", { signal }), [])
  const once = useOneEffect()
  const [send, sending] = useAction(async () => {
    const sum = sumOf(amount)
    if (!(sum >= 1)) throw new Error(`Минимум 1 ${COIN}`)
    const body = { chat_id: chatId, amount: sum, text: text.trim() || undefined }
    // The server may have taken the money although its answer was lost.
    await once(body, (idemKey) =>
      api("/api/vlm/live-tip", { method: "POST", body: { ...body, idempotency_key: idemKey }, idemKey }),
    )
    onClose()
  })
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
      <form
        className={css.give}
        onSubmit={(event: FormEvent) => {
          event.preventDefault()
          void send()
        }}
      >
        {balance !== undefined && (
          <span className="hint">
            баланс: {fmtVlm(balance)} {COIN}
          </span>
        )}
        <Segments
          label="Готовые суммы"
          choices={TIP_PRESETS}
          value={sumOf(amount)}
          onChange={(preset) => setAmount(String(preset))}
        />
        <input
          className="input"
          inputMode="decimal"
          aria-label="Сумма"
          value={amount}
          onChange={(event) => setAmount(event.target.value)}
        />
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
      </form>
    </Sheet>
  )
}
