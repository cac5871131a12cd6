import type { GiftCatalog, GiftCatalogItem, GiftReply, GiftRequest } from "@contract/gifts.ts"
import type { GiftRecord } from "@contract/message.ts"
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import type { ApiError } from "@/core/net/api.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Field, Row, Sheet, Toggle, useToast, Waiting } from "@/core/ui/kit.ts"
import css from "./gift-picker.module.css"
import { Facts } from "./shared/facts.tsx"
import { cutSum, fmtCoin, fromMillionths, lackingOf, millionths, readSum, upToCents } from "./shared/money.ts"
import { isNeedVlm } from "./shared/need-vlm.ts"
import { isUnanswered, lookAgain, payOnce } from "./shared/pay.ts"
import { PayForm } from "./shared/pay-form.tsx"
import { SumField } from "./shared/sum-field.tsx"
import { Unanswered } from "./shared/unanswered.tsx"
import { usePaymentDraft } from "./shared/use-payment-draft.ts"
import { useWallet } from "./shared/use-wallet.ts"

const PATH = "/api/gifts/send"
const CAPTION_MAX = 300

export interface GiftPickerProps {
  open: boolean
  onClose: () => void
  peer: User
  /** The chat of the two. Without one it is opened, but for `noChat`. */
  chatId?: number
  noChat?: boolean
  onSent?: (gift: GiftRecord, chatId: number | undefined) => void
}

export function GiftPicker({ open, ...rest }: GiftPickerProps) {
  return (
    <Sheet
      open={open}
      onClose={rest.onClose}
      title={<span className={css.title}>Подарок · {rest.peer.display_name}</span>}
      tall
    >
      <Picker {...rest} />
    </Sheet>
  )
}

function Picker({ onClose, peer, chatId, noChat = false, onSent }: Omit<GiftPickerProps, "open">) {
  const { data, error, reload } = useLoad((signal) => api<GiftCatalog>("/api/gifts/catalog", { signal }), [])
  const [pickedId, setPickedId] = useState<number | null>(null)
  if (!data) return <Waiting error={error} onRetry={reload} />
  const picked = data.catalog.find(({ id }) => id === pickedId)
  return (
    <div className={css.picker}>
      <div className={css.grid}>
        {data.catalog.map((item) => (
          <GiftTile key={item.id} item={item} picked={item.id === pickedId} onPick={() => setPickedId(item.id)} />
        ))}
      </div>
      {picked ? (
        <GiftForm
          onClose={onClose}
          peer={peer}
          chatId={chatId}
          noChat={noChat}
          onSent={onSent}
          item={picked}
          most={data.max_attach_vlm}
          reload={reload}
        />
      ) : (
        <p className="hint">
          Выберите подарок — он останется у получателя на профиле. Лимитированные — коллекционные, с номером.
        </p>
      )}
    </div>
  )
}

function GiftTile({ item, picked, onPick }: { item: GiftCatalogItem; picked: boolean; onPick: () => void }) {
  const { emoji, title, price_vlm, kind, left = 0, supply } = item
  const isLimited = kind === "limited"
  return (
    <button type="button" aria-pressed={picked} disabled={isLimited && left === 0} onClick={onPick}>
      <span className={css.emoji}>{emoji}</span>
      <b>{title}</b>
      <small>{fmtCoin(price_vlm)}</small>
      {isLimited && <small className={css.left}>{left === 0 ? "распродано" : `осталось ${left} из ${supply}`}</small>}
    </button>
  )
}

const reveal = (field: HTMLElement | null) => field?.scrollIntoView({ behavior: "smooth", block: "nearest" })

interface FormProps extends Omit<GiftPickerProps, "open"> {
  item: GiftCatalogItem
  /** Largest sum that can be attached. */
  most: number
  /** Loads the catalogue again. */
  reload: () => void
}

function GiftForm({ item, most, reload, onClose, peer, chatId, noChat, onSent }: FormProps) {
  const toast = useToast()
  const isMounted = useMounted()
  const createDirect = useApp((app) => app.createDirect)
  const { wallet } = useWallet()
  const { typed, type, pay } = usePaymentDraft<{ caption: string; sum: string; anonymous: boolean }>(`gift_${peer.id}`)
  const { caption = "", sum = "", anonymous = false } = typed

  const { emoji, title, price_vlm, kind } = item
  const attached = readSum(sum)
  const total = fromMillionths(millionths(price_vlm) + millionths(attached))
  const balance = wallet?.balances.VLM
  /** Without the caption and the chat: whoever words it anew after a lost answer, or elsewhere, still pays once. */
  const gift: GiftRequest = { to_id: peer.id, catalog_id: item.id, anonymous, attach_vlm: attached || undefined }
  const isTried = isUnanswered(PATH, gift)
  const lacking = balance === undefined || isTried ? 0 : lackingOf(total, balance)

  const [send, sending] = useAction(async () => {
    // A chat would tell whom the anonymous gift is from.
    const chat_id = noChat || anonymous ? undefined : (chatId ?? (await createDirect(peer))?.id)
    const message = caption.trim()
    const agreed = { expected_price: total, message: message || undefined, chat_id }
    const request = () => payOnce<GiftReply, typeof agreed>(PATH, gift, agreed)
    const reply = await pay(() => request().catch(lookAgain(reload))).catch((error: ApiError) => {
      throw isNeedVlm(error) ? new Error(`Не хватает ${fmtCoin(upToCents(error.need))} — пополните кошелёк`) : error
    })
    const { earlier } = reply
    const outcome = `${emoji} Подарок отправлен`
    if (earlier) toast(`${outcome} — ${earlier.message ? "с прежней подписью" : "без подписи"}`, "info", 6000)
    else toast(outcome, "success")
    onSent?.(reply.gift, chat_id)
    if (isMounted()) onClose()
  })

  return (
    <PayForm className={css.form} onSubmit={send}>
      <Field label="Подпись (необязательно)">
        <input
          // Scrolled into sight: on a small phone nothing would seem to have happened.
          ref={reveal}
          className="input"
          placeholder="С днём рождения!"
          maxLength={CAPTION_MAX}
          value={caption}
          onChange={(event) => type({ caption: event.target.value })}
        />
      </Field>
      <SumField
        label="Вложить USDT VLM"
        value={sum}
        onChange={(sum) => type({ sum })}
        hint={`До ${fmtCoin(most)} — получатель получит их сразу`}
        error={attached === null && "Это не сумма"}
      />
      <div className="list">
        <Row
          title="Анонимно"
          sub="Получатель не увидит, от кого подарок"
          right={<Toggle checked={anonymous} onChange={(anonymous) => type({ anonymous })} />}
        />
      </div>
      <Facts
        boxed
        of={{
          [`${emoji} ${title}`]: fmtCoin(price_vlm),
          Вложено: attached ? fmtCoin(attached, 6) : undefined,
          Итого: fmtCoin(total, 6),
        }}
      />
      <p className="hint">
        {kind === "limited"
          ? "Лимитированный подарок с номером экземпляра — коллекционный."
          : "Подарок останется у получателя на профиле."}
      </p>
      {balance !== undefined && (
        <p className="hint">
          На балансе {fmtCoin(cutSum(balance, 6), 6)}
          {lacking > 0 && <b className={css.lacking}> · не хватает {fmtCoin(lacking)}</b>}
        </p>
      )}
      {!sending && <Unanswered path={PATH} body={gift} />}
      <button type="submit" className="btn primary block" disabled={sending || lacking > 0 || attached === null}>
        {sending ? "Отправляем…" : `Отправить за ${fmtCoin(total, 6)}`}
      </button>
    </PayForm>
  )
}
