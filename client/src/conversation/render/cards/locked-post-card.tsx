/*
 * Stands in for a post that is still locked and offers a way to open it. A price for the single
 * post goes first, then the channel's subscription; with neither there is just a note. Payment is
 * left to the callbacks, and a press does nothing where the callback isn't given.
 */
import type { LockedPost } from "@contract/message.ts"
import { Icon } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import type { ChatMessage } from "../../shared/message.ts"
import css from "./cards.module.css"

/**
 * Partial, because a kind may be missing here; it then reads "Пост".
 */
const POST_KIND_LABELS: Partial<Record<string, string>> = {
  image: "Фото",
  video: "Видео",
  voice: "Аудио",
  file: "Файл",
  poll: "Опрос",
  text: "Пост",
}

interface Props {
  msg: ChatMessage
  /**
   * A price left out counts as 0, which means not offered. With a price of 50 and a sub_price of
   * 200 only the single purchase is shown.
   */
  locked: LockedPost
  /** Parts of the album. */
  count: number
  onUnlock?: (msg: ChatMessage) => void
  onSubscribe?: () => void
}

/** A post of which the reader gets nothing until it is paid for. */
export function LockedPostCard({
  msg,
  locked: { kind, price = 0, sub_price = 0 },
  count,
  onUnlock,
  onSubscribe,
}: Props) {
  // For an album the number of parts replaces the kind: a count of 4 reads "Альбом · 4 фото и
  // видео".
  const isAlbum = count > 1
  return (
    <div className={css.locked}>
      <span className={css.coin}>
        <Icon name="lock" size={22} />
      </span>
      <b>{isAlbum ? `Альбом · ${count} фото и видео` : (POST_KIND_LABELS[kind] ?? "Пост")}</b>
      {price > 0 ? (
        <>
          <button type="button" className="btn primary sm" onClick={() => onUnlock?.(msg)}>
            Открыть за {fmtCoin(price)}
          </button>
          <span>Платите один раз — {isAlbum ? "альбом останется" : "пост останется"} открытым</span>
        </>
      ) : sub_price > 0 ? (
        <>
          <button type="button" className="btn primary sm" onClick={() => onSubscribe?.()}>
            Подписка · {fmtCoin(sub_price)} на 30 дней
          </button>
          <span>Пост для подписчиков канала</span>
        </>
      ) : (
        <span>Пост для подписчиков. Подписка в канале сейчас не продаётся</span>
      )}
    </div>
  )
}
