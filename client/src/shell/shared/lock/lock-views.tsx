import { useEffect } from "react"
import { lazyScreen, preload } from "@/core/ui/lazy-screen.tsx"
import type { useLockGate } from "./use-lock-gate.ts"

const LockScreen = lazyScreen(() => import("@/account/shared/pin/lock-screen.tsx").then((m) => m.LockScreen))
const DISGUISES = {
  calculator: lazyScreen(() => import("./disguise/calculator-disguise.tsx").then((m) => m.CalculatorDisguise)),
  notes: lazyScreen(() => import("./disguise/notes-disguise.tsx").then((m) => m.NotesDisguise)),
}

/** What stands in the app's place while it is locked. */
export function LockViews({ config, view, unlock }: ReturnType<typeof useLockGate>) {
  // They have to stand there at once when the app is locked, also without a network.
  const { enabled, disguise } = config ?? {}
  useEffect(() => {
    if (enabled) preload(LockScreen)
    if (enabled && (disguise === "calculator" || disguise === "notes")) preload(DISGUISES[disguise])
  }, [enabled, disguise])

  const Disguise = view === "calculator" || view === "notes" ? DISGUISES[view] : undefined
  return (
    <>
      {Disguise && <Disguise onUnlock={unlock} />}
      {view === "pin" && config && <LockScreen config={config} onResult={unlock} />}
    </>
  )
}
