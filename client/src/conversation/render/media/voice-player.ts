import { type SyntheticEvent, useCallback, useRef, useState } from "react"
import { isNative, runtimePlatform } from "@/core/base/platform.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { findLength } from "@/core/media/find-length.ts"
import type { MediaPayload } from "../../shared/message.ts"
import { dropFromEar, routeVoiceToEar } from "./ear-playback.ts"
import "@/core/base/one-sound.ts"

const RATE_KEY = "vm_voice_rate"
const RATES = [1, 1.5, 2]
const PRELOAD = isNative && runtimePlatform === "ios" ? "auto" : "metadata"

const storedRate = () => RATES.find((rate) => String(rate) === readKey(RATE_KEY)) ?? 1

/** Seconds. Recorders leave the length out of their files: then the sender's figure counts. */
function lengthOf({ duration }: HTMLMediaElement, { duration_ms = 0 }: MediaPayload): number {
  return Number.isFinite(duration) && duration > 0 ? duration : Math.floor(duration_ms / 1000)
}

/** 0 to 1 */
export function playedShare(media: HTMLMediaElement, payload: MediaPayload): number {
  const length = lengthOf(media, payload)
  return length > 0 ? Math.min(1, media.currentTime / length) : 0
}

/** Starts the voice message below the one that has ended. */
function playNextVoice(ended: HTMLElement): void {
  const buttons = [...document.querySelectorAll<HTMLElement>(".messages [data-voice]")]
  const next = buttons[buttons.findIndex((button) => button.parentElement?.contains(ended)) + 1]
  if (next?.dataset.voice === "still") next.click()
}

type AudioEvent = SyntheticEvent<HTMLAudioElement>

/** Of one voice message. `audio` goes to its element, which may come later than the press. */
export function useVoicePlayer(payload: MediaPayload, onHeard: () => void) {
  const element = useRef<HTMLAudioElement>(null)
  const [isPlaying, setPlaying] = useState(false)
  const [isWanted, setWanted] = useState(false)
  const [isBegun, setBegun] = useState(false)
  const [played, setPlayed] = useState(0)
  const [rate, setRate] = useState(storedRate)
  const [length, setLength] = useState(() => (payload.duration_ms ?? 0) / 1000)
  const measuring = useRef(false)
  const hold = useCallback((audio: HTMLAudioElement) => {
    element.current = audio
    return () => {
      element.current = null
      // Gone while it plays: no event tells of it any more.
      dropFromEar(audio)
    }
  }, [])

  /** `isWanted` as it is now, for what comes later. */
  const wanted = useRef(isWanted)
  wanted.current = isWanted

  const play = () => {
    const audio = element.current
    const isReady = audio !== null && !measuring.current
    setWanted(!isReady)
    if (!isReady) return
    audio.playbackRate = rate
    setPlaying(true)
    audio.play().catch(() => setPlaying(false))
  }

  return {
    isPlaying,
    /** Pressed before the file was there. */
    isWanted,
    /** Also while it pauses, or plays at the ear. */
    isBegun,
    /** 0 to 1 */
    played,
    rate,
    /** Seconds. What is posted in a channel doesn't tell it: then it is known with the file. */
    length,
    toggle: () => (isPlaying ? element.current?.pause() : play()),
    seek(share: number) {
      const audio = element.current
      if (!audio) return
      audio.currentTime = share * lengthOf(audio, payload)
      setBegun(true)
      setPlayed(share)
    },
    nextRate() {
      const next = RATES[(RATES.indexOf(rate) + 1) % RATES.length]!
      setRate(next)
      writeKey(RATE_KEY, String(next))
      if (element.current) element.current.playbackRate = next
    },
    /** Seconds at that share of the length. */
    timeAt: (share: number) => share * (element.current ? lengthOf(element.current, payload) : 0),
    audio: {
      ref: hold,
      preload: PRELOAD,
      onDurationChange: ({ currentTarget: audio }: AudioEvent) =>
        payload.duration_ms || setLength(lengthOf(audio, payload)),
      onLoadedMetadata({ currentTarget: audio }: AudioEvent) {
        measuring.current = true
        void findLength(audio).then(() => {
          measuring.current = false
          if (wanted.current) play()
        })
      },
      onTimeUpdate({ currentTarget: audio }: AudioEvent) {
        if (!measuring.current) setPlayed(playedShare(audio, payload))
      },
      onPlay({ currentTarget: audio }: AudioEvent) {
        setPlaying(true)
        setBegun(true)
        onHeard()
        routeVoiceToEar(audio, true, payload.mime)
      },
      onPause({ currentTarget: audio }: AudioEvent) {
        setPlaying(false)
        routeVoiceToEar(audio, false)
      },
      onEnded({ currentTarget: audio }: AudioEvent) {
        if (measuring.current) return
        setPlaying(false)
        setBegun(false)
        setPlayed(0)
        routeVoiceToEar(audio, false)
        playNextVoice(audio)
      },
    },
  }
}
