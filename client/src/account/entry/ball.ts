/** Lengths in widths of the field, times in seconds. The server replays the ticks: every digit has to come out alike. */
export const BALL_PHYSICS = {
  r: 0.045,
  hole: 0.075,
  dt: 0.02,
  k: 0.13,
  drag: 0.985,
  bounce: 0.35,
  vmax: 1.4,
} as const

export interface Ball {
  x: number
  y: number
  vx: number
  vy: number
}

const { r, hole, dt, k, drag, bounce, vmax } = BALL_PHYSICS

function wall(at: number, speed: number): [at: number, speed: number] {
  if (at < r) return [r, -speed * bounce]
  if (at > 1 - r) return [1 - r, -speed * bounce]
  return [at, speed]
}

export function stepBall(ball: Ball, ax: number, ay: number): Ball {
  let vx = (ball.vx - ax * k * dt) * drag
  let vy = (ball.vy + ay * k * dt) * drag
  const speed = Math.sqrt(vx * vx + vy * vy)
  if (speed > vmax) {
    vx = (vx / speed) * vmax
    vy = (vy / speed) * vmax
  }
  const [x, sx] = wall(ball.x + vx * dt, vx)
  const [y, sy] = wall(ball.y + vy * dt, vy)
  return { x, y, vx: sx, vy: sy }
}

/** A ball that is too quick rolls over the hole. */
export function ballInHole({ x, y, vx, vy }: Ball, target: { x: number; y: number }, scale = 1): boolean {
  return Math.hypot(x - target.x, y - target.y) < 0.8 * hole * scale && vx * vx + vy * vy < 0.81
}
