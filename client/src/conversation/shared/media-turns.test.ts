import { expect, test, vi } from "vitest"
import { takeTurn } from "./media-turns.ts"

vi.stubGlobal("innerHeight", 800)
/** `top`: px of the window. */
const at = (top: number) => ({ getBoundingClientRect: () => ({ top, bottom: top + 100 }) }) as Element
const tick = () => new Promise((resolve) => setTimeout(resolve))

test("what is seen goes first, pictures before videos, and what is far away leaves room for it", async () => {
  const begun: string[] = []
  const ends = new Map<string, () => void>()
  const stop = new AbortController()
  const want = (name: string, top?: number, signal = new AbortController().signal) => {
    const near = top === undefined ? undefined : at(top)
    const job = () => {
      begun.push(name)
      return new Promise<void>((end) => ends.set(name, end))
    }
    takeTurn({ near, isVideo: name.startsWith("video"), signal }, job).catch(() => {})
  }
  const end = async (name: string) => {
    ends.get(name)!()
    await tick()
    return begun.splice(0)
  }

  want("far 1")
  want("far 2")
  want("far 3")
  want("video far")
  await tick()
  expect(begun).toEqual([])
  await vi.waitFor(() => expect(begun.splice(0)).toEqual(["far 3"]))

  want("video near", 350)
  want("above", -500)
  want("left", 350, stop.signal)
  want("middle", 350)
  want("below", 900)
  stop.abort()
  await tick()
  expect(begun.splice(0)).toEqual(["middle"])
  expect(await end("far 3")).toEqual(["below"])
  expect(await end("middle")).toEqual(["above"])
  expect(await end("below")).toEqual([])
  expect(await end("above")).toEqual(["video near"])
  expect(await end("video near")).toEqual(["far 2"])
  expect(await end("far 2")).toEqual(["far 1"])
  expect(await end("far 1")).toEqual(["video far"])
})
