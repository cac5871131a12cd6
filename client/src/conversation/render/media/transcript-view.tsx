/*
 * Shows the transcript kept for a message id: nothing while there is none, a busy line while it is
 * being made, then the text with a button to hide it. Hiding drops the transcript itself and isn't
 * a state of this view.
 */
import { Icon, Spinner } from "@/core/ui/kit.ts"
import { dropTranscript, useTranscript } from "../../model/transcripts.ts"
import type { MediaMessage } from "../../shared/message.ts"
import css from "../translation.module.css"

/** What was said in a voice message or a round video. */
export function TranscriptView({ id }: Pick<MediaMessage, "id">) {
  const transcript = useTranscript(id)
  if (!transcript) return null
  if (transcript === "busy") {
    return (
      <div className={css.head}>
        <Spinner size={12} /> Расшифровываю…
      </div>
    )
  }
  // An empty text is a finished result too, so a note takes its place.
  return (
    <div className={css.block}>
      <div className={css.head}>
        <Icon name="mic" size={14} /> Текст голосового
        <button type="button" onClick={() => dropTranscript(id)}>
          Скрыть
        </button>
      </div>
      {transcript.text || <span className={css.none}>Слов не разобрать</span>}
    </div>
  )
}
