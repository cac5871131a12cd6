import type { ServedAd } from "@contract/ads.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { IconBtn, Layer, Modal, SmallPicture, useToast } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { openPromoLink } from "../shared/promo-link.ts"
import css from "./popup-ad.module.css"

const AD_REPORT_REASONS = {
  spam: "Спам или обман",
  scam: "Мошенничество",
  illegal: "Запрещённое",
  nudity: "Непристойное",
  violence: "Жестокость",
  other: "Другое",
}

interface Props {
  ad: ServedAd
  onGo: () => void
  /** Without it the card can't be closed. */
  onClose?: () => void
  /** A preview within the page, not a window. */
  inline?: boolean
}

/** The advertisement that opens in a window of its own. */
export function PopupAdCard({ inline = false, ...rest }: Props) {
  return inline ? (
    <div className={css.card}>
      <Panels {...rest} inline />
    </div>
  ) : (
    <Layer>
      <Popup {...rest} />
    </Layer>
  )
}

function Popup(props: Omit<Props, "inline">) {
  const close = () => props.onClose?.()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape
    <div
      ref={unasked}
      className={`popad-backdrop ${css.backdrop}`}
      onClick={({ target, currentTarget }) => target === currentTarget && close()}
    >
      <Modal label={props.ad.title} level={LEVELS.popad} onClose={close} className={`floating ${css.card}`}>
        <Panels {...props} />
      </Modal>
    </div>
  )
}

function Panels({ ad, onGo, onClose, inline }: Props) {
  const [panel, setPanel] = useState<"main" | "info" | "report">("main")
  const toast = useToast()
  const [report, reporting] = useAction(async (reason: string) => {
    await api("/api/ads/report", { method: "POST", body: { campaign_id: ad.id, reason } })
    toast("Жалоба отправлена — модератор проверит эту рекламу", "success")
    onClose?.()
  })
  const goPremium = () => {
    onClose?.()
    openPromoLink("product:premium")
  }
  return (
    <>
      <Picture ad={ad} />
      {ad.sponsored && <span className={`chip ${css.tag}`}>Реклама</span>}
      {onClose && <IconBtn name="close" size={18} title="Закрыть" wayBack className={css.close} onClick={onClose} />}
      {panel === "main" && (
        <div className={css.panel}>
          <h3>{ad.title || "Заголовок"}</h3>
          <p>{ad.text || "Текст объявления"}</p>
          {(ad.url || inline) && (
            <button type="button" className="btn primary block" inert={inline} onClick={onGo}>
              {ad.button || "Перейти"}
            </button>
          )}
          {onClose && (
            <button type="button" className="btn ghost block" onClick={onClose}>
              Не сейчас
            </button>
          )}
          {ad.sponsored && !inline && (
            <button type="button" className={css.about} onClick={() => setPanel("info")}>
              О рекламе
            </button>
          )}
        </div>
      )}
      {panel === "info" && (
        <div className={css.panel}>
          <h3>Почему я вижу рекламу?</h3>
          <p>
            Реклама помогает Vellomirk оставаться бесплатным. Она одна для всех: мы не читаем ваши переписки и ничего о
            вас не собираем. Не больше одного окна в день.
          </p>
          <button type="button" className="btn primary block" onClick={goPremium}>
            Без рекламы — Premium
          </button>
          <button type="button" className="btn ghost block" onClick={() => setPanel("report")}>
            Пожаловаться
          </button>
          <button type="button" className={css.about} onClick={() => setPanel("main")}>
            Назад
          </button>
        </div>
      )}
      {panel === "report" && (
        <div className={css.panel}>
          <h3>Что не так с этой рекламой?</h3>
          {Object.entries(AD_REPORT_REASONS).map(([key, label]) => (
            <button
              key={key}
              type="button"
              className="btn ghost sm"
              disabled={reporting}
              onClick={() => void report(key)}
            >
              {label}
            </button>
          ))}
          <button type="button" className={css.about} onClick={() => setPanel("info")}>
            Назад
          </button>
        </div>
      )}
    </>
  )
}

function Picture({ ad: { image, url } }: Pick<Props, "ad">) {
  // Pictures of the site itself lie beside the page.
  const src = image?.startsWith("/promo/") ? image : mediaUrl(image)
  const [isBroken, setBroken] = useState(false)
  if (src && !isBroken) return <SmallPicture className={css.picture} src={src} alt="" onError={() => setBroken(true)} />
  return (
    <div className={css.art} data-kind={url === "product:casino" ? "casino" : "plain"} aria-hidden="true">
      <span>{url === "product:casino" ? "🎰" : "📣"}</span>
      <i>✦</i>
      <i>✦</i>
      <i>✦</i>
    </div>
  )
}
