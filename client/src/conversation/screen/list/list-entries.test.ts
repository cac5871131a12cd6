/*
 * Checks how messages become the rows and blocks of the list, and how the unread ones are counted.
 * Messages are built by `message`, and many tests compare the compact drawing that `draw` makes of
 * the entries. The later ones look at object identity too, because an entry or block that didn't
 * change must be the very same object.
 */
import { expect, test, vi } from "vitest"
import { chatMessage } from "../../../../../tests/harness/chat-message.ts"
import type { ChatMessage } from "../../shared/message.ts"
import { type ListBlock, type ListEntry, listBlocks, listEntries } from "./list-entries.ts"
import { firstUnread, newSinceRead } from "./unread.ts"

/**
 * All messages share sender and time unless `more` overrides them, so by default neighbours form
 * one run.
 */
const message = (id: number | string, more: object = {}): ChatMessage =>
  chatMessage({
    id,
    sender_id: 1,
    created_at: "2026-03-01T12:00:00",
    payload: { t: "text", text: `${id}` },
    ...more,
  })
const options = { deliveredId: 0, anchor: null }
const at = (time: string) => ({ created_at: `2026-03-${time}` })

/** "(" opens a run, ")" closes it, "|" begins a day, "!" the unread messages. */
const draw = (entries: ListEntry[]) =>
  entries
    .map(({ message: { id }, day, unread, first, last }) =>
      [day && "|", unread && "!", first && "(", id, last && ")"].filter(Boolean).join(""),
    )
    .join(" ")

// The limit of a run is exclusive: 299 seconds still join, 300 split. Across midnight only two
// minutes pass, so it is the day that splits. The notice and the call have the same sender as
// their neighbours and still break the run.
test.each<[string, ChatMessage[], string]>([
  ["4 minutes apart", [message(1), message(2, at("01T12:04:59"))], "|(1 2)"],
  ["5 minutes apart", [message(1), message(2, at("01T12:05:00"))], "|(1) (2)"],
  ["across midnight", [message(1, at("01T23:59:00")), message(2, at("02T00:01:00"))], "|(1) |(2)"],
  ["two senders", [message(1), message(2, { sender_id: 2 }), message(3)], "|(1) (2) (3)"],
  ["a notice between", [message(1), message(2, { type: "system" }), message(3)], "|(1) (2) (3)"],
  ["a call between", [message(1), message(2, { meta: { call: {} } }), message(3)], "|(1) (2) (3)"],
])("runs of one sender: %s", (_, messages, drawn) => {
  expect(draw(listEntries(messages, options))).toBe(drawn)
})

test("each day begins once, by the calendar of where the device is now", () => {
  // 23:00 is still the same day in London, but 02:00 of the next in Moscow and 08:00 in Tokyo. In
  // London the eleven hours between them split the run without a new day.
  const messages = [
    message(1, { created_at: "2026-03-01 12:00:00" }),
    message(2, { created_at: "2026-03-01 23:00:00" }),
  ]
  const drawnIn = (zone: string) => {
    // The same message objects are drawn in each zone, so days remembered for the previous one
    // must not be reused.
    vi.stubEnv("TZ", zone)
    return draw(listEntries(messages, options))
  }
  expect([drawnIn("Europe/London"), drawnIn("Europe/Moscow"), drawnIn("Asia/Tokyo")]).toEqual([
    "|(1) (2)",
    "|(1) |(2)",
    "|(1) |(2)",
  ])
  vi.unstubAllEnvs()
})

test("the unread messages begin a run; their place is counted back among those of others", () => {
  const messages = [1, 2, 3, 4, 5].map((id) => message(id, { sender_id: id === 4 ? 7 : 1 }))
  const first = (unread: number, upTo = 5, list = messages) =>
    firstUnread(list, { unread, upTo, readAt: "2026-03-01 12:00:00", myId: 7 })
  // Message 4 is the person's own and is passed over: counting back from 5, the two unread ones
  // are 5 and 3.
  const { anchor } = first(2)
  expect(draw(listEntries(messages, { deliveredId: 0, anchor }))).toBe("|(1 2) !(3) (4) (5)")
  // With 99 unread the loaded messages run out, so the first of them is the anchor and isAbove is
  // true. With upTo 3 the count starts at 3 and ends at 2.
  expect([first(0), first(4), first(99), first(2, 3)]).toEqual([
    { anchor: null, isAbove: false },
    { anchor: 1, isAbove: false },
    { anchor: 1, isAbove: true },
    // What came after the opening doesn't move it.
    { anchor: 2, isAbove: false },
  ])
  const read = (id: number, time: string) => message(id, { reads: [{ user_id: 7, read_at: `2026-03-01 ${time}` }] })
  const call = (id: number, status: string) => message(id, { meta: { call: { type: "audio", status } } })
  // Read in a topic; marked since the opening; calls that were answered or declined.
  const { anchor: among } = first(2, 6, [
    message(1),
    read(2, "11:00:00"),
    read(3, "12:01:00"),
    read(4, "11:30:00"),
    call(5, "ended"),
    call(6, "declined"),
  ])
  // Going back from 6, both calls are skipped, as are 4 and 2, read before readAt. Message 3 was
  // read after it and still counts, so 1 is the second.
  expect(among).toBe(1)
})

test.each<[string, object[], number]>([
  ["after what I have read", [{}, { reads: [{ user_id: 7 }] }, {}, {}], 2],
  ["after what I wrote", [{ sender_id: 7 }, {}], 1],
  ["beside a declined call", [{ sender_id: 7 }, {}, { meta: { call: { status: "declined" } } }, {}], 2],
  ["all of it is read", [{ reads: [{ user_id: 7 }] }, { type: "system" }, { meta: { call: {} } }], 0],
  ["no such message is loaded", [{}, {}], 0],
])("what is new, told by the messages themselves: %s", (_, rows, count) => {
  const messages = rows.map((more, index) => message(index + 1, { reads: [], ...more }))
  expect(newSinceRead(messages, 0, 7)).toBe(count)
  // Ids run from 1, so the length is also the last id; with that as the bound nothing is new.
  expect(newSinceRead(messages, messages.length, 7)).toBe(0)
})

test("an album is one entry in its own order; where nothing changed everything stays the same object", () => {
  const photo = (id: number, album_i: number, views: number) =>
    message(id, { payload: { t: "image", text: "" }, meta: { album: "a", album_i }, views })
  const messages = [message(1), photo(2, 1, 5), photo(3, 0, 9), message(4)]
  // A picture that couldn't be opened goes out as a file.
  const file = message(9, { payload: { t: "file" }, meta: { album: "a" } })
  // The file has the album's name but can't join it, so it stays a row of its own. The two photos
  // become one row with the id of 3, whose album_i is lowest.
  expect(listEntries([file, ...messages.slice(1, 3)], options).map(({ message: { id } }) => id)).toEqual([9, 3])
  const entries = listEntries(messages, options)
  const album = entries[1]!.message
  // The views are the highest among the parts, 9 out of 5 and 9, not their sum.
  expect([album.id, album.views, album.albumItems?.map(({ id }) => id)]).toEqual([3, 9, [3, 2]])

  const next = listEntries([...messages, message(5)], options, entries)
  // Message 5 continues the run, so only the entry of 4 changes: it is no longer the last.
  expect(next.slice(0, 2).every((entry, index) => entry === entries[index])).toBe(true)
  expect(
    listEntries(messages, { ...options, deliveredId: 1 }, entries).map((entry) => entries.includes(entry)),
  ).toEqual([false, true, true])
})

test("what others write while an album is uploading doesn't split it; much later it begins anew", () => {
  const part = (id: number, time: string, more = {}) =>
    message(id, { payload: { t: "image", text: "" }, meta: { album: "a", album_i: id }, ...at(time), ...more })
  const other = (id: number, time: string) => message(id, { sender_id: 2, ...at(time) })
  const messages = [
    part(1, "01T23:59:00"),
    other(2, "01T23:59:10"),
    part(3, "02T00:01:00"),
    part(4, "02T00:02:00", { sender_id: 3 }),
    part(5, "02T00:05:00"),
    part(6, "02T00:10:00"),
  ]
  // The anchor is a part inside the album, so the whole album carries the unread mark.
  const entries = listEntries(messages, { deliveredId: 0, anchor: 3 })
  // Part 3 comes two minutes after part 1, and part 5 four minutes after part 3, so both join.
  // Part 6 is five minutes after part 5 with another row between, so it begins anew. Part 4 has
  // another sender and thus its own album.
  expect(draw(entries)).toBe("|!(1) (2) |(4) (6)")
  expect(entries[0]!.message.albumItems?.map(({ id }) => id)).toEqual([1, 3, 5])
})

const blocksOf = (blocks: ListBlock[]) =>
  new Map(blocks.flatMap(({ id, entries }) => entries.map(({ key }) => [key, id])))

test("no message changes its block, wherever others come and go", () => {
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => message(from + index))
  let list = range(1000, 1120)
  let entries = listEntries(list, options)
  let blocks = listBlocks(entries)
  // Older messages come in front, newer ones behind, the heads of two blocks vanish, an unsent
  // copy lands in the middle, and 200 more come in front.
  const steps = [
    () => [...range(900, 960), ...list],
    () => [...list, ...range(1120, 1200)],
    () => list.filter(({ id }) => id !== 1000 && id !== 1050),
    () => [...list.slice(0, 70), message("tmp-x"), ...list.slice(70)],
    () => [...range(700, 900), ...list],
  ]
  for (const step of steps) {
    const before = blocksOf(blocks)
    const old = blocks
    list = step()
    entries = listEntries(list, options, entries)
    blocks = listBlocks(entries, old)
    const after = blocksOf(blocks)
    expect(blocks.flatMap((block) => block.entries)).toEqual(entries)
    expect(new Set(blocks.map(({ id }) => id)).size).toBe(blocks.length)
    // A key that wasn't there before has no earlier block and passes by itself.
    for (const [key, id] of after) expect(before.get(key) ?? id).toBe(id)
    // Bounds the redrawing: the 200 messages of the last step alone fill four new blocks of 50.
    expect(blocks.filter((block) => !old.includes(block)).length).toBeLessThanOrEqual(5)
  }
})
