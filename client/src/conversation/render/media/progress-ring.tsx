/*
 * Draws a circle that fills as `done` grows, by shifting a single dash as long as its
 * circumference.
 */
import css from "./progress-ring.module.css"

const RADIUS = 47
/**
 * About 295.3. At 0.25 the offset is about 221.5, which leaves a quarter visible.
 */
const LENGTH = 2 * Math.PI * RADIUS

/** Around a round video. `done`: 0 to 1. */
export function ProgressRing({ done }: { done: number }) {
  return (
    <svg className={css.ring} viewBox="0 0 100 100" aria-hidden="true">
      <circle cx="50" cy="50" r={RADIUS} strokeDasharray={LENGTH} strokeDashoffset={LENGTH * (1 - Math.min(1, done))} />
    </svg>
  )
}
