/*
 * Builds tiny recordings by hand and checks that withSoundMarks sets the key flag and the length,
 * and hands back the same Blob when the flag is already there.
 */
import { expect, test } from "vitest"
import { withSoundMarks } from "./webm.ts"

test("the sound of a recording is marked and its length written where the browser hasn't done so", async () => {
  const recording = (mark: number, length: number[]) => {
    const track = [0xae, 0x86, 0xd7, 0x81, 2, 0x83, 0x81, 2]
    const cluster = [0x1f, 0x43, 0xb6, 0x75, 0xff, 0xe7, 0x82, 1, 0]
    // The cluster begins at 1 * 256 + 0 = 256 ms, and its last block is 20 ms later, hence a
    // length of 276.
    const blocks = [0, 20].flatMap((time) => [0xa3, 0x84, 0x82, 0, time, mark])
    const bytes = [0x44, 0x89, 0x88, ...length, 0, 0, 0, 0, 0, ...track, ...cluster, ...blocks]
    return new Blob([new Uint8Array(bytes)], { type: "audio/webm" })
  }
  // 276 ms.
  const whole = recording(0x80, [0x40, 0x71, 0x40])
  const made = await withSoundMarks(recording(0, [0, 0, 0]))
  expect(await made.arrayBuffer()).toEqual(await whole.arrayBuffer())
  expect(await withSoundMarks(whole)).toBe(whole)
})
