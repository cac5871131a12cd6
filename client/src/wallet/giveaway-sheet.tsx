import type { Chat } from "@contract/chat.ts"
import type { GiveawayRecord, GiveawayRequest } from "@contract/giveaway.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import type { ApiError } from "@/core/net/api.ts"
import { Field, Icon, Segments, Sheet, useToast } from "@/core/ui/kit.ts"
import { isGiveawayAwaited, startGiveaway } from "./shared/giveaways.ts"
import { COIN, cutSum, fmtCoin, fmtVlm, lackingOf, millionths, readSum } from "./shared/money.ts"
import { PayForm } from "./shared/pay-form.tsx"
import { SumField } from "./shared/sum-field.tsx"
import { usePaymentDraft } from "./shared/use-payment-draft.ts"
import { useWallet } from "./shared/use-wallet.ts"
import css from "./wallet.module.css"

const MODES = [
  { key: "random", label: "Кому сколько повезёт" },
  { key: "equal", label: "Поровну" },
] as const
const MOST_PEOPLE = 200
const LEAST_SHARE = 0.01

interface Form {
  sum: string
  count: string
  mode: GiveawayRequest["mode"]
  note: string
}
const START: Form = { sum: "", count: "10", mode: "random", note: "" }

export interface GiveawaySheetProps {
  open: boolean
  onClose: () => void
  chat: Chat
  /** Told also when the sheet has been closed meanwhile: without its message nobody could take anything. */
  onCreated?: (giveaway: GiveawayRecord) => void
}

export function GiveawaySheet({ open, ...rest }: GiveawaySheetProps) {
  return (
    <Sheet open={open} onClose={rest.onClose} title={`🧧 Раздача ${COIN}`}>
      <GiveawayForm {...rest} />
    </Sheet>
  )
}

function GiveawayForm({ chat, onClose, onCreated }: Omit<GiveawaySheetProps, "open">) {
  const toast = useToast()
  const isMounted = useMounted()
  const { wallet, err } = useWallet()
  const { typed, type, pay } = usePaymentDraft<Form>(`giveaway_${chat.id}`)
  const { sum, count, mode, note } = { ...START, ...typed }

  const balance = wallet ? (wallet.balances.VLM ?? 0) : undefined
  const amount = readSum(sum) ?? 0
  const people = Math.trunc(Number(count.replace(",", "."))) || 0
  const body: GiveawayRequest = { chat_id: chat.id, total: amount, count: people, mode }
  if (note.trim()) body.note = note.trim()
  const isValid =
    amount > 0 &&
    people >= 1 &&
    people <= MOST_PEOPLE &&
    millionths(amount) >= people * millionths(LEAST_SHARE) &&
    (balance === undefined || lackingOf(amount, balance) === 0)

  const [start, starting] = useAction(async () => {
    const reply = await pay(() =>
      startGiveaway(body).catch((error: ApiError) => {
        if (!isGiveawayAwaited(body)) throw error
        toast("Связь прервалась. Раздача начнётся сама, как только она вернётся", "info")
      }),
    )
    if (!reply) return isMounted() && onClose()
    toast(`Раздача на ${fmtCoin(amount)} запущена`, "success")
    onCreated?.(reply.giveaway)
  })
  const share = amount > 0 && people > 0 ? ` · ~${fmtVlm(amount / people, 2)} каждому` : ""
  return (
    <PayForm className={css.form} onSubmit={() => isValid && start()}>
      <SumField
        label="Сколько раздать"
        value={sum}
        onChange={(sum) => type({ sum })}
        autoFocus
        hint={balance === undefined ? err || "Доступно …" : `Доступно ${fmtCoin(cutSum(balance, 6), 6)}`}
      />
      <Field label="Сколько человек получат">
        <input
          className="input"
          inputMode="numeric"
          autoComplete="off"
          value={count}
          onChange={(event) => type({ count: event.target.value.replace(/[^\d.,]/g, "") })}
        />
      </Field>
      <Segments label="Как разделить" choices={MODES} value={mode} onChange={(mode) => type({ mode })} />
      <Field label="Пожелание">
        <input
          className="input"
          placeholder="С праздником!"
          maxLength={120}
          value={note}
          onChange={(event) => type({ note: event.target.value })}
        />
      </Field>
      <p className={`hint ${css.info}`}>
        <Icon name="info" size={18} />
        <span>
          Монеты блокируются сразу. Забрать сможет каждый участник группы по одному разу. Что не разобрали за 24 часа —
          вернётся вам.
        </span>
      </p>
      <button type="submit" className="btn primary block" disabled={!isValid || starting}>
        {starting ? "Запускаем…" : `Раздать ${amount > 0 ? fmtVlm(amount) : ""} ${COIN}${share}`}
      </button>
    </PayForm>
  )
}
