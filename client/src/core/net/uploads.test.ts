/*
 * Checks the limits by path, the rounding of sizes, and the reading of answers that break off,
 * fall silent or hold no JSON. The paths used all have fixed limits, so checkFileSize decides
 * without asking the server for any, and the answers are built here from streams.
 */
import { expect, test } from "vitest"
import { readBody } from "./transport.ts"
import { checkFileSize, formatMb } from "./uploads.ts"

const MB = 1_048_576

test.each([
  ["/api/me", 3 * MB, "Фото"],
  ["/api/channels/12", 3 * MB, "Фото"],
  ["/api/bots/5/avatar", 3 * MB, "Фото"],
  ["/api/board/listings/5/photo", 4 * MB, "Фото"],
  ["/api/dating/photos", 6 * MB, "Фото"],
  ["/api/p2p/mod/orders/5/messages", 10 * MB, "Файл"],
])("%s takes a file up to its limit and not a byte more", async (path, limit, word) => {
  await checkFileSize(path, limit)
  // One byte over 3 MB is already 31 tenths after rounding up, so the text says "3,1" against "3".
  const [size, most] = [`${limit / MB},1`, limit / MB].map((mb) => `${mb}\u00a0МБ`)
  await expect(checkFileSize(path, limit + 1)).rejects.toMatchObject({
    message: `${word} ${size} — можно до ${most}`,
    status: 413,
    code: "FILE_TOO_BIG",
  })
  // The path patterns end at the last character, so a slash more matches none of them and no limit
  // holds.
  await checkFileSize(`${path}/`, limit + 1)
})

test("sizes are rounded up", () => {
  // 7.25 gives 72.5 tenths, so 73. From 1000 tenths on whole megabytes count: 99.95 becomes 100,
  // and 150.2 becomes 151.
  const sizes = [0.01, 3, 7.25, 99.95, 150.2].map((mb) => formatMb(mb * MB))
  expect(sizes).toEqual(["0,1", "3", "7,3", "100", "151"].map((text) => `${text}\u00a0МБ`))
})

test("half an answer is a failure, not an empty success", async () => {
  const start = new TextEncoder().encode('{"chats":[')
  const broken = new ReadableStream({
    start: (stream) => stream.enqueue(start),
    // Runs only once the first part has been read, so the reader has half the JSON in hand when
    // the error comes.
    pull: (stream) => stream.error(new TypeError("network error")),
  })
  await expect(readBody(new Response(broken))).rejects.toThrow("Нет соединения с сервером")
  // Neither closes nor fails: only the idle limit of 20 ms ends the second read.
  const stalled = new ReadableStream({ start: (stream) => stream.enqueue(start) })
  await expect(readBody(new Response(stalled), null, 20)).rejects.toThrow("Сервер не отвечает")
  expect(await readBody(new Response("<html>"))).toEqual({})
  expect(await readBody(new Response(null, { status: 204 }))).toEqual({})
})
