const DAY_MS = 86_400_000
/** Clocks are put right by so much all the time. */
const CORRECTION_MS = 60_000

let wall = Date.now()
let steady = performance.now()
let time = wall

/**
 * Milliseconds that only ever grow, for what must not open to somebody who sets the device's clock back: that counts as
 * a day. The browser's own steady clock is not enough, on some phones it stands still while they sleep.
 */
export function steadyNow(): number {
  const [oldWall, oldSteady] = [wall, steady]
  wall = Date.now()
  steady = performance.now()
  time += wall < oldWall - CORRECTION_MS ? DAY_MS : Math.max(wall - oldWall, Math.round(steady - oldSteady))
  return time
}
