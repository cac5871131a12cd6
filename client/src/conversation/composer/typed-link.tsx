/*
 * Feeds the text of the message field to the composer's link store and draws what the store
 * reports: a loading line, then the preview. Null is fed instead of text where no preview is
 * wanted: for bots, channels, attached files and edited messages.
 */
import { useEffect } from "react"
import { useStore } from "zustand"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { hostOf } from "../shared/link-previews.ts"
import css from "./composer-panel.module.css"
import { useAttachments, useComposer, useRecorder } from "./composer-state.ts"

/** The card of the address in the message field. */
export function TypedLink() {
  const { link, takeKeyboard } = useOpenScreen().composer
  const { isBot, isChannel } = useChatFlags()
  const text = useComposer((state) => (state.edited ? null : state.text))
  const hasFiles = useAttachments(({ items }) => items.length > 0)
  const isRecording = useRecorder(({ recording }) => recording !== null)
  const { url, loading, preview } = useStore(link)
  const considered = isBot || isChannel || hasFiles ? null : text
  useEffect(() => link.consider(considered), [link, considered])
  // Kept apart from the effect above so that the link is reset on unmount and not between two
  // keystrokes.
  useEffect(() => () => link.consider(null), [link])
  // Recording only hides the card; the store goes on considering the text.
  if (!url || isRecording || !(loading || preview)) return null
  const host = hostOf(url)
  const dismiss = () => {
    link.dismiss()
    takeKeyboard()
  }
  return (
    <div className={css.strip}>
      <Icon name="link" size={20} />
      <div className={css.quote}>
        <b>{preview ? preview.title || host : "Загружаем превью…"}</b>
        <span>{preview?.description || host}</span>
      </div>
      {preview?.image && <img className={css.thumb} src={preview.image} alt="" />}
      <IconBtn name="close" size={18} title="Отправить без превью" onClick={dismiss} />
    </div>
  )
}
