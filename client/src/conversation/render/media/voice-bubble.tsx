/*
 * Draws a voice message or an audio file with its play button, wave, time and, on request, its
 * text. The player and the media hook work hand in hand: a press before the file is there sets
 * `isWanted`, which makes the hook load it even out of sight, and the player starts once the audio
 * element has been measured. When sound begins, the player calls `report`, which clears the dot
 * and tells the server that the message was played.
 */
import { type ReactNode, useState } from "react"
import { formatDuration } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { shortFileName } from "@/core/media/file-name.ts"
import { api } from "@/core/net/api.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { isFileGone } from "@/core/vault/media-vault.ts"
import { transcribeMessage, useTranscript } from "../../model/transcripts.ts"
import type { MediaMessage, MediaPayload } from "../../shared/message.ts"
import { TranscriptView } from "./transcript-view.tsx"
import { useDrawnMedia } from "./use-drawn-media.ts"
import css from "./voice-bubble.module.css"
import { useVoicePlayer } from "./voice-player.ts"
import { VoiceWave } from "./voice-wave.tsx"

interface Props {
  msg: MediaMessage
  chatKey: ChatKey | null
  mine: boolean
  myId: number
  /** Shows whether it was heard, and offers its text. */
  dot: boolean
  /** Stands at the end of the last line. */
  end?: ReactNode
}

/** Whether it was heard; of another's message the sender is told so, once. */
function useReceipt({ msg, mine, myId, dot }: Props) {
  const { id, sender_id, played_by = [] } = msg
  const [isSent, setSent] = useState(false)
  // One's own message counts as heard when somebody else has played it, another's when this user
  // has. For sender 5 a list of [5] is still unheard, and [5, 8] is heard.
  const isHeard = mine ? played_by.some((userId) => userId !== sender_id) : isSent || played_by.includes(myId)
  return {
    isNew: dot && !isHeard,
    // The player calls this at every start, also after a pause, so the check lets through only the
    // first one that matters.
    report() {
      if (!dot || mine || isHeard) return
      // Set ahead of the answer: the dot goes at once and a second start sends nothing. If the
      // request fails it is taken back, and the next start tries again.
      setSent(true)
      api(`/api/messages/${id}/played`, { method: "POST" }).catch(() => setSent(false))
    },
  }
}

/** An audio file of somebody has a name of its own. */
const isRecorded = ({ name }: MediaPayload) => !name || /^voice(?![a-z])/i.test(name)

export function VoiceBubble(props: Props) {
  const { msg, chatKey, dot } = props
  const { id, payload } = msg
  const { isNew, report } = useReceipt(props)
  // Has to come before the media hook, which needs `isWanted` and `isBegun` to keep a file that is
  // wanted or begun while its bubble is out of sight.
  const player = useVoicePlayer(payload, report)
  const { isPlaying, isWanted, isBegun, played, rate } = player
  const { frame, isNear, url, err, retry, onError } = useDrawnMedia(msg, chatKey, isWanted || isBegun)
  const isGone = isFileGone(err)
  /** Where the finger is on the bar. */
  const [pulled, setPulled] = useState<number | null>(null)
  // The finger goes before the playback, which would otherwise move the bar under it. A pull to 0
  // is a real place, so only null falls back to `played`.
  const shown = pulled ?? played
  // At the start the whole length is shown, after that the time reached: 0.25 of a 40 second
  // message gives 10.
  const seconds = shown > 0 ? player.timeAt(shown) : player.length

  // The same entry that `TranscriptView` reads. "busy" counts as well, so the button for the text
  // goes away while it is being made.
  const transcript = useTranscript(id)
  const [transcribe] = useAction(() => transcribeMessage(msg, chatKey))

  // A file that is gone gets the warning and a disabled button, as a retry couldn't bring it back.
  // After any other error the play button becomes the retry.
  const icon = err ? (isGone ? "warn" : "refresh") : isPlaying ? "pause" : "play"
  return (
    <div ref={frame} className={css.voice}>
      <div className={css.line}>
        <button
          type="button"
          className={css.play}
          data-voice={isPlaying ? "playing" : "still"}
          aria-label={isPlaying ? "Пауза" : "Воспроизвести"}
          title={err && (isGone ? err : `${err} — нажмите, чтобы повторить`)}
          // Out of sight it is opened by the press.
          disabled={isGone || (isNear && !url && !err)}
          onClick={err ? retry : player.toggle}
        >
          {isWanted && !err ? (
            <Spinner size={22} />
          ) : (
            <Icon name={icon} size={22} className={err ? undefined : css.solid} />
          )}
        </button>
        {url && <audio src={url} {...player.audio} onError={onError} />}
        <div className={css.body}>
          {isRecorded(payload) || <b title={payload.name}>{shortFileName(payload.name)}</b>}
          {err ? (
            <span className={css.failure}>{err}</span>
          ) : (
            <VoiceWave msg={msg} played={shown} disabled={!url} onPull={setPulled} onSeek={player.seek} />
          )}
          <div className={css.foot}>
            {formatDuration(Math.floor(seconds))}
            {isNew && <i className={css.dot} role="img" aria-label="Не прослушано" title="Не прослушано" />}
            {isBegun && (
              <button type="button" aria-label={`Скорость ${rate}x`} onClick={player.nextRate}>
                {rate}x
              </button>
            )}
            {dot && !transcript && !err && (
              <button type="button" title="Расшифровать в текст" onClick={() => void transcribe()}>
                Текст
              </button>
            )}
            {props.end}
          </div>
        </div>
      </div>
      <TranscriptView id={id} />
    </div>
  )
}
