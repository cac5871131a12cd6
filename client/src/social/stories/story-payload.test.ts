/*
 * Checks that `readStoryPayload` replaces or drops hostile fields and turns down what is no story.
 */
import { expect, test } from "vitest"
import { readStoryPayload } from "./story-payload.ts"

test("what a contact sealed neither calls other hosts nor breaks the viewer", () => {
  const thumb = "https://example.com/pixel.png"
  const hostile = { t: "text", text: { length: 5 }, bg: `url(${thumb})`, caption: ["a"], thumb, ov: { len: "x" } }
  // `toEqual` ignores keys that are undefined, so dropped fields needn't be listed.
  expect(readStoryPayload(hostile)).toEqual({ t: "text", bg: "#1f8a5b" })
  for (const none of [null, "text", { t: "toString" }, { t: "error" }]) expect(readStoryPayload(none)).toBeNull()
})
