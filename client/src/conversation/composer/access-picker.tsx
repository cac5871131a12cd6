/*
 * Lets a channel admin choose who can open the next post: the default audience, subscribers, or
 * those who pay a price. The choice lives as `access` in the composer's store, where null stands
 * for the default, and the buttons only read and replace it. A price is typed in a dialog and must
 * pass `readPrice` before it is stored.
 */
import { askText, Icon, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { useChat, useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { type NextAccess, readPrice } from "../shared/next-access.ts"
import css from "./access-picker.module.css"
import { useComposer, useRecorder } from "./composer-state.ts"

/** Who will see the next post of an 18+ channel. */
export function AccessPicker() {
  const { composer } = useOpenScreen()
  const { isChannel, isAdmin } = useChatFlags()
  const { adult, closed, sub_price = 0 } = useChat(({ adult, closed, sub_price }) => ({ adult, closed, sub_price }))
  const access = useComposer((state) => state.access)
  const editing = useComposer(({ edited }) => edited !== null)
  const recording = useRecorder((state) => state.recording !== null)
  const toast = useToast()
  // An edit and a running recording hide the picker but leave `access` in the store, so the choice
  // is there again afterwards.
  if (!isChannel || !isAdmin || !adult || editing || recording) return null

  // Replaces the choice as a whole: after `{ price }`, a press on subscribers leaves `{ subs: true
  // }` with no price in it.
  const choose = (next: NextAccess | null) => composer.setState({ access: next })
  const askPrice = async () => {
    const typed = await askText({
      title: "Платный пост",
      text: "Сколько USDT VLM стоит открыть этот пост (альбом — целиком)? Вам 70% сразу на баланс, площадке 30%.",
      placeholder: "например, 3",
      maxLength: 8,
      required: true,
      confirmLabel: "Готово",
      initial: access?.price ?? "",
    })
    // Null means the dialog was dismissed, and the former choice stands.
    if (typed === null) return
    const price = readPrice(typed)
    // A refused entry changes nothing but the toast: a price set earlier stays in force, and the
    // dialog has to be opened again.
    if (price) choose({ price })
    else toast("Цена — от 0,1 до 5 000 USDT VLM", "error")
  }
  return (
    <fieldset className={`chips ${css.picker}`} aria-label="Кто увидит пост">
      <span>Пост:</span>
      <button type="button" aria-pressed={!access} onClick={() => choose(null)}>
        {closed ? "Подписчикам" : "Всем"}
      </button>
      {!closed && sub_price > 0 && (
        <button type="button" aria-pressed={access?.subs === true} onClick={() => choose({ subs: true })}>
          Подписчикам
        </button>
      )}
      <button type="button" aria-pressed={access?.price !== undefined} onClick={() => void askPrice()}>
        <Icon name="lock" size={14} />
        {access?.price ? fmtCoin(Number(access.price)) : "Платный"}
      </button>
    </fieldset>
  )
}
