import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createStore } from "zustand/vanilla"
import type { AppContextValue } from "./app-store.ts"
import { createTypingMarks } from "./typing-marks.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("a typing mark goes when its end is never told, and stays while keys are", () => {
  const app = createStore(() => ({ typingMap: {} }) as AppContextValue)
  const marks = createTypingMarks(app)
  const type = (user_id: number) => marks.take({ chat_id: 5, user_id, display_name: "Анна", typing: true })
  const typing = () => Object.keys(app.getState().typingMap[5] ?? {})
  type(1)
  type(2)
  vi.advanceTimersByTime(4000)
  type(1)
  vi.advanceTimersByTime(4000)
  expect(typing()).toEqual(["1"])
  marks.forget()
  expect([typing(), vi.getTimerCount()]).toEqual([[], 0])
})
