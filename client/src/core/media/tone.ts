type Page = typeof globalThis & { webkitAudioContext?: typeof AudioContext }
export const contextClass = () => globalThis.AudioContext ?? (globalThis as Page).webkitAudioContext

// One for all tones: Safari lets a context sound only when a press has begun it, and nobody presses anything when a call
// comes in. It rests while nothing sounds.
let context: AudioContext | undefined
const sounding = new Set<AudioNode>()
function wake(): AudioContext {
  context ??= new (contextClass())()
  context.resume().then(rest, () => {})
  return context
}
function rest() {
  if (sounding.size === 0) context?.suspend().catch(() => {})
}
globalThis.addEventListener?.(
  "click",
  () => {
    try {
      wake()
    } catch {
      // This page makes no sound.
    }
  },
  { capture: true, once: true },
)

/** Sine waves behind one gain; null where the page can't make a sound. */
export function openSound(frequencies: number[]) {
  try {
    const page = wake()
    const gain = page.createGain()
    gain.gain.value = 0
    gain.connect(page.destination)
    const waves = frequencies.map((frequency) => {
      const wave = page.createOscillator()
      wave.frequency.value = frequency
      wave.connect(gain)
      wave.start()
      return wave
    })
    sounding.add(gain)
    return {
      /** Fades there: a jump would click. */
      setLevel: (level: number, fade: number) => void gain.gain.setTargetAtTime(level, page.currentTime, fade),
      close() {
        for (const wave of waves) wave.stop()
        gain.disconnect()
        sounding.delete(gain)
        rest()
      },
    }
  } catch {
    return null
  }
}
