/*
 * Checks how `findMedia` sorts messages into kinds, orders them, and merges the loaded page with
 * the open chat.
 */
import { expect, test } from "vitest"
import type { ChatMessage, MessagePayload } from "@/conversation/shared/message.ts"
import { findMedia } from "./found-media.ts"

/**
 * The cast lets a test give only the fields that matter to it.
 */
const message = (id: number | string, payload: Partial<MessagePayload>, meta = {}) =>
  ({ id, meta, payload: { text: "", ...payload } }) as unknown as ChatMessage

test("the gallery tells kinds apart, newest first, and keeps to itself what is seen once", () => {
  const loaded = [
    message(1, { t: "image", text: "http://old.example" }),
    message(2, { t: "video" }),
    message(3, { t: "image", text: "http://secret.example" }, { once: true }),
    message(4, { t: "video", once: true }),
    message(5, { t: "file" }),
    message(6, { t: "voice" }),
  ]
  // Message 1 is in both lists and must come out with the new link. Message 7 has the higher id,
  // so its two links precede it. "tmp-8" has no server id and must be left out.
  const open = [
    // Edited since the page was loaded.
    message(1, { t: "image", text: "http://new.example" }),
    message(7, { t: "text", text: "https://a.example/1, и https://b.example" }),
    message("tmp-8", { t: "image" }),
  ]
  const found = findMedia(loaded, open)
  const ids = (list: { id: number }[]) => list.map(({ id }) => id)
  expect([ids(found.media), ids(found.files), ids(found.voice)]).toEqual([[2, 1], [5], [6]])
  expect(found.links.map(({ link }) => link)).toEqual([
    "https://a.example/1",
    "https://b.example",
    "http://new.example",
  ])
})
