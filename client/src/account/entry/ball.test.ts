/*
 * Pins down the arithmetic of a single tick and the rule for dropping into the hole.
 */
import { expect, test } from "vitest"
import { type Ball, ballInHole, stepBall } from "./ball.ts"

const at = (x: number, y: number, vx = 0, vy = 0): Ball => ({ x, y, vx, vy })

test("tilting rolls the ball: x against the sample, y with it", () => {
  const ball = stepBall(at(0.5, 0.5), 1, 1)
  expect(ball.vx).toBeCloseTo(-0.13 * 0.02 * 0.985, 12)
  expect(ball.vy).toBeCloseTo(0.13 * 0.02 * 0.985, 12)
  expect(ball.x).toBe(0.5 + ball.vx * 0.02)
})

test("a wall throws the ball back with a third of its speed", () => {
  // The step is 0.985 × 0.02 = 0.0197, so the ball would reach 0.0263, beyond the wall at 0.045.
  const ball = stepBall(at(0.046, 0.5, -1), 0, 0)
  expect(ball.x).toBe(0.045)
  expect(ball.vx).toBeCloseTo(0.985 * 0.35, 12)
})

test("too much speed is cut without changing the direction", () => {
  // Drag turns the speed of 5 into 4.925, still far above the limit.
  const { vx, vy } = stepBall(at(0.5, 0.5, 3, 4), 0, 0)
  expect(Math.hypot(vx, vy)).toBeCloseTo(1.4, 12)
  expect(vy / vx).toBeCloseTo(4 / 3, 12)
})

test("only a slow ball near the middle drops", () => {
  const hole = { x: 0.5, y: 0.5 }
  // The reach is 0.8 × 0.075 = 0.06, and 0.89² = 0.7921 stays under 0.81.
  expect(ballInHole(at(0.55, 0.5, 0.89), hole)).toBe(true)
  expect(ballInHole(at(0.55, 0.5, 0.9), hole)).toBe(false)
  expect(ballInHole(at(0.561, 0.5), hole)).toBe(false)
})
