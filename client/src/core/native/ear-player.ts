import { plugin } from "./plugin.ts"

interface EarPlayer {
  /** Tells by the event "ear" whether the phone is held to the ear. */
  watch(state: { on: boolean }): Promise<void>
  /** `data`: the whole file in base64. `at`: seconds. The event "ended" tells of its end. */
  play(voice: { data: string; mime: string; at: number; rate: number }): Promise<void>
  stop(): Promise<{ at?: number; playing?: boolean }>
}

export const earPlayer = () => plugin<EarPlayer>("EarPlayer", "android")
