/*
 * Shows the form for a paid message to one person, either a super like or a first message without
 * a match. On submit the trimmed text goes through `sendSuper` or `sendIntro` to `buy`, together
 * with the price the person saw. Both give back an answer of the same shape, or a falsy value when
 * nothing was bought. After an answer the draft is emptied, `onSent` is told and the sheet closes,
 * in that order.
 */
import type { DatingIntroReply, DatingProfile, DatingSwipeReply } from "@contract/dating.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import type { ApiError } from "@/core/net/api.ts"
import { Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { PayForm } from "@/wallet/shared/pay-form.tsx"
import css from "./forms.module.css"
import { buy } from "./use-dating.ts"

interface Props {
  open: boolean
  onClose: () => void
  card: DatingProfile
  /** "intro": a first message to somebody one has no match with. */
  kind: "super" | "intro"
  price: number
  freeLeft?: number
  onSent: (answer: DatingSwipeReply) => void
  /** Nothing was sent: it costs more than was shown. */
  onPriceChanged: () => void
}

export function SuperLikeSheet({ open, ...rest }: Props) {
  const { kind, card, onClose } = rest
  const title = kind === "super" ? "⭐ Суперлайк для" : "✉️ Написать первым:"
  return (
    <Sheet open={open} title={`${title} ${card.display_name}`} onClose={onClose}>
      <SuperLikeForm {...rest} />
    </Sheet>
  )
}

function SuperLikeForm({ onClose, card, kind, price, freeLeft = 0, onSent, onPriceChanged }: Omit<Props, "open">) {
  const toast = useToast()
  const isMounted = useMounted()
  const to = card.user_id
  // The key holds both kind and person, so an unfinished first message and a super like for the
  // same person do not mix.
  const [text, setText] = useDraft(`dating_${kind}_${to}`)
  const isSuper = kind === "super"

  // Other words after a lost answer are no other payment.
  const tell = (outcome: string, earlier: object | undefined) =>
    earlier ? toast(`${outcome} — с прежними словами`, "info", 6000) : toast(outcome, "success")
  const sendSuper = async (message: string) => {
    // An empty message becomes undefined and is left out of the JSON. With free super likes left
    // the agreed price is 0, whatever `price` says; with none it is the price on the button.
    const agreed = { message: message || undefined, expected_price: freeLeft > 0 ? 0 : price }
    const answer = await buy<DatingSwipeReply, typeof agreed>("/api/dating/swipe", { to, kind }, "Суперлайк", agreed)
    if (answer) tell(answer.match ? "💘 Матч!" : "⭐ Суперлайк отправлен", answer.earlier)
    return answer
  }
  const sendIntro = async (text: string) => {
    const agreed = { text, expected_price: price }
    const answer = await buy<DatingIntroReply, typeof agreed>("/api/dating/intro", { to }, "Написать первым", agreed)
    if (answer) tell(`✉️ Отправлено · ${fmtCoin(answer.amount)} заморожены до ответа`, answer.earlier)
    // The caller expects a swipe answer, so a sent intro becomes an object without a match. A
    // falsy answer stays falsy and makes `send` stop.
    return answer && {}
  }
  const [send, isSending] = useAction(async () => {
    const said = text.trim()
    // Counted after trimming, so spaces do not help. A super like may go without words.
    if (!isSuper && said.length < 2) throw new Error("Напишите сообщение")
    const answer = await (isSuper ? sendSuper(said) : sendIntro(said)).catch((error: ApiError) => {
      // The parent is told so that it can fetch the new price; the error is thrown on, which skips
      // the lines below and keeps the draft.
      if (error.code === "PRICE_CHANGED") onPriceChanged()
      throw error
    })
    if (!answer) return
    setText("")
    onSent(answer)
    // The sheet may have been closed while the request ran. Calling `onClose` then could shut
    // another one that the parent has opened since.
    if (isMounted()) onClose()
  })

  return (
    <PayForm className={css.form} onSubmit={send}>
      <p className="hint">
        {isSuper
          ? `Человек увидит ваш суперлайк и сообщение сразу, даже без оплаты списка лайков. ${freeLeft > 0 ? `Бесплатных на этой неделе: ${freeLeft}.` : `Цена ${fmtCoin(price)}.`}`
          : `Сообщение доставится без матча. Если человек примет — откроется чат и списывается ${fmtCoin(price)}; если отклонит или не ответит за 7 дней — USDT VLM вернутся полностью. Ссылки и просьбы о деньгах не пройдут антискам-фильтр.`}
      </p>
      <textarea
        className="input"
        rows={3}
        maxLength={isSuper ? 200 : 300}
        placeholder={isSuper ? "Сообщение (необязательно)" : "Ваше сообщение"}
        aria-label={isSuper ? "Сообщение" : "Ваше сообщение"}
        // biome-ignore lint/a11y/noAutofocus: it is what the sheet was opened for
        autoFocus
        readOnly={isSending}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <button type="submit" className="btn primary block" disabled={isSending}>
        {isSending ? (
          <Spinner size={18} />
        ) : isSuper && freeLeft > 0 ? (
          "Отправить бесплатно"
        ) : (
          `Отправить · ${fmtCoin(price)}`
        )}
      </button>
    </PayForm>
  )
}
