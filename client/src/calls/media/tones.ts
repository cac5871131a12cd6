import { openSound } from "@/core/media/tone.ts"
import { iosVibrate } from "@/core/native/native.ts"

const TONE_HZ = 425
const TONE_LEVEL = 0.18

interface Tone {
  set(on: boolean): void
  stop(): void
  isStopped(): boolean
}

/** Returns what ends it. */
function playTone(pattern: (tone: Tone) => void, level = TONE_LEVEL): () => void {
  const sound = openSound([TONE_HZ])
  if (!sound) return () => {}
  let stopped = false
  const set = (on: boolean) => sound.setLevel(on ? level : 0, 0.015)
  const stop = () => {
    if (stopped) return
    stopped = true
    set(false)
    setTimeout(sound.close, 60)
  }
  pattern({ set, stop, isStopped: () => stopped })
  return stop
}

/** On and off by turns, for these times in ms, over and over. */
function repeat(times: number[], level?: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = playTone(({ set, isStopped }) => {
    const step = (i: number) => {
      if (isStopped()) return
      set(i % 2 === 0)
      timer = setTimeout(step, times[i], (i + 1) % times.length)
    }
    step(0)
  }, level)
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** What the caller hears until somebody answers. */
export const startRingback = () => repeat([1000, 4000])
/** During a call: another one waits. */
export const startWaitingTone = () => repeat([180, 160, 180, 2600], 0.07)

export function playBusyTone(): void {
  const stop = repeat([350, 350])
  setTimeout(stop, 4 * 700 - 20)
}

const HALF_MS = 550

/** An incoming call, with vibration. */
export function startRingtone(): () => void {
  const vibrate = (pattern: number | number[]) => void navigator.vibrate?.(pattern)
  vibrate([500, 200, 500, 200, 500, 800])
  const sound = openSound([440, 480])
  if (!sound) return () => vibrate(0)
  let on = false
  const timer = setInterval(() => {
    on = !on
    sound.setLevel(on ? 0.22 : 0, 0.03)
    if (!on) return
    vibrate(500)
    void iosVibrate()
  }, HALF_MS)
  return () => {
    clearInterval(timer)
    sound.close()
    vibrate(0)
  }
}
