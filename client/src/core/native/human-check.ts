import { hear, plugin, tell } from "./plugin.ts"

/** One sample of the phone's tilt. */
interface TiltTick {
  ax: number
  ay: number
  i: number
}

interface HumanCheckPlugin {
  start(game: { challenge: string }): Promise<void>
  finish(): Promise<Record<string, unknown>>
  cancel(): Promise<void>
}

const check = () => plugin<HumanCheckPlugin>("HumanCheck")

function need(): NonNullable<ReturnType<typeof check>> {
  const handle = check()
  if (!handle) throw new Error("HumanCheck is not available")
  return handle
}

export const hasHumanCheck = (): boolean => check() !== null

/** Fails with the plugin's error. Returns a function that ends the ticks. */
export async function startHumanCheck(challenge: string, onTick: (tick: TiltTick) => void): Promise<() => void> {
  const stop = hear(need(), "tick", onTick)
  try {
    await need().start({ challenge })
    return stop
  } catch (error) {
    stop()
    throw error
  }
}

/** The signed result; fails with the plugin's error. */
export const finishHumanCheck = async (): Promise<Record<string, unknown>> => need().finish()

export const cancelHumanCheck = (): Promise<void> => tell(() => check()?.cancel())
