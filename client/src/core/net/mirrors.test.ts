/*
 * Drives the mirror choice through whole starts, searches and list changes, with the network, the
 * storage and the clock replaced. A test sets the answer times, loads the module anew and moves
 * the fake time to just before and just after a limit. Storage outlives a load within one test, so
 * a second load stands for a restart. The answer times are read when a check begins, so they have
 * to be set before the load or the search that uses them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"

const A = "https://a.example"
const B = "https://b.example"
const R = "https://reserve.example"

let stored: Map<string, string>
let moves: string[]
/** Milliseconds until a mirror's health check answers; without one it never does. "down" fails at once. */
let answers: Record<string, number | "down">

beforeEach(() => {
  vi.useFakeTimers()
  stored = new Map()
  moves = []
  answers = {}
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
  const page = new EventTarget()
  // Collects the address from each change event, so an empty list proves that a mirror was kept or
  // changed without an event.
  page.addEventListener("vm:base-changed", (event) => moves.push((event as CustomEvent<string>).detail))
  vi.stubGlobal("window", page)
  vi.stubGlobal("location", { origin: "https://page.example" })
  vi.stubGlobal("fetch", (url: string, { signal }: RequestInit) => {
    const { origin, pathname } = new URL(url)
    return new Promise((resolve, reject) => {
      // A mirror without an answer time stays pending until the probe's limit aborts its signal.
      signal?.addEventListener("abort", () => reject(signal.reason))
      // The request for the server's list, which follows a won probe, fails here and leaves the
      // mirrors as they were.
      if (pathname !== "/api/health") return reject(new TypeError("no such answer"))
      const delay = answers[origin]
      if (delay === "down") reject(new TypeError("Failed to fetch"))
      else if (delay !== undefined) setTimeout(() => resolve(Response.json({ ok: true })), delay)
    })
  })
})

afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

async function load(bases: string[], { reserve = "", choice = "" } = {}) {
  vi.stubEnv("VITE_API_BASES", bases.join(","))
  vi.stubEnv("VITE_FALLBACK_BASE", reserve)
  if (choice) stored.set("vm_api_base", choice)
  // The choice at start runs while the module is evaluated, so each load needs a fresh copy;
  // storage and environment are set before it.
  vi.resetModules()
  const mirrors = await import("./mirrors.ts")
  let ready: string | null = null
  void mirrors.baseReady.then((base) => {
    ready = base
  })
  // A module namespace can't take new properties. As the prototype it still shows the current
  // `apiBases` after the module has replaced the list.
  return Object.assign(Object.create(mirrors), { ready: () => ready }) as typeof mirrors & { ready(): string | null }
}

test("a stored mirror serves at once and is kept while it answers within 1.5 s of the quickest", async () => {
  // B answers at 50 ms and A then has 1500 ms more, until 1550: 1400 is in time, while 1600 in the
  // next test is not.
  answers = { [A]: 1400, [B]: 50 }
  const { getBase, ready } = await load([A, B], { choice: A })
  await vi.advanceTimersByTimeAsync(0)
  expect(ready()).toBe(A)
  await vi.advanceTimersByTimeAsync(2000)
  expect([getBase(), moves]).toEqual([A, []])
})

test("a stored mirror that answers too late loses its place, and the others hear of it", async () => {
  answers = { [A]: 1600, [B]: 50 }
  const { getBase } = await load([A, B], { choice: A })
  await vi.advanceTimersByTimeAsync(2000)
  expect([getBase(), moves]).toEqual([B, [B]])
})

test("without a valid choice the start waits for the first answer", async () => {
  answers = { [A]: "down", [B]: 300 }
  // An address outside the list counts as no choice, so `ready` stays null until B answers at 300
  // ms.
  const { ready } = await load([A, B], { choice: "https://gone.example" })
  await vi.advanceTimersByTimeAsync(299)
  expect(ready()).toBeNull()
  await vi.advanceTimersByTimeAsync(1)
  expect([ready(), stored.get("vm_api_base")]).toEqual([B, B])
})

test("when nothing answers, the start goes on after 7 s with what it had", async () => {
  const { ready, getBase } = await load([A, B])
  await vi.advanceTimersByTimeAsync(6999)
  expect(ready()).toBeNull()
  await vi.advanceTimersByTimeAsync(1)
  // Without a winner nothing is stored, and the first mirror in the list serves.
  expect([ready(), getBase(), moves, stored.size]).toEqual([A, A, [], 0])
})

test.each([
  ["wins only 2.5 s after its own answer", { [R]: 100 }, 2599, 2600, R],
  ["loses to another that comes within that time", { [R]: 100, [A]: 2500 }, 2499, 2500, A],
  ["serves at once when all others have failed", { [R]: 100, [A]: "down", [B]: "down" }, 99, 100, R],
] as const)("the reserve %s", async (_, given, before, at, winner) => {
  answers = given
  // The reserve is the stored choice here, and even so the start waits for the probe.
  const { ready, getShareBase, getBase } = await load([A, B, R], { reserve: R, choice: R })
  await vi.advanceTimersByTimeAsync(before)
  expect(ready()).toBeNull()
  await vi.advanceTimersByTimeAsync(at - before)
  expect([ready(), getBase()]).toEqual([winner, winner])
  // Links for others name the first mirror when the reserve serves.
  expect(getShareBase()).toBe(A)
})

test("a new search is shared, gives the current mirror 800 ms and raises no event", async () => {
  answers = { [A]: 10, [B]: 20 }
  const { reprobeBases, getBase } = await load([A, B], { choice: A })
  await vi.advanceTimersByTimeAsync(100)

  // B answers at 20 ms, so A has until 820 ms: 700 keeps it, 900 below loses it.
  answers = { [A]: 700, [B]: 20 }
  const kept = reprobeBases()
  expect(reprobeBases()).toBe(kept)
  await vi.advanceTimersByTimeAsync(700)
  expect([await kept, getBase()]).toEqual([A, A])

  answers = { [A]: 900, [B]: 20 }
  const moved = reprobeBases()
  expect(moved).not.toBe(kept)
  await vi.advanceTimersByTimeAsync(900)
  expect([await moved, getBase(), moves]).toEqual([B, B, []])
})

test("one mirror or none needs no search", async () => {
  const only = await load([A])
  await vi.advanceTimersByTimeAsync(0)
  expect([only.ready(), only.rotateBase(), await only.probeBases()]).toEqual([A, null, A])
  const none = await load([])
  await vi.advanceTimersByTimeAsync(0)
  expect([none.ready(), none.getBase(), none.mediaUrl("/uploads/x")]).toEqual(["", "", "/uploads/x"])
})

test("requests that fail together on one mirror leave it together", async () => {
  const { rotateBase, getBase } = await load([A, B])
  // The second call names A when B is already current, so it returns B and doesn't move on again.
  expect([rotateBase(A), rotateBase(A), getBase()]).toEqual([B, B, B])
})

test("the server's list adds safe origins and takes none away", async () => {
  const mirrors = await load([A, B])
  // A bare host gets https and a trailing slash goes. Plain http, a number and another scheme are
  // dropped, and A isn't listed twice.
  mirrors.applyEndpointHosts(["c.example", "http://evil.example", "https://d.example:8443/", 7, "javascript://x", A])
  expect(mirrors.apiBases).toEqual([A, B, "https://c.example", "https://d.example:8443"])
  mirrors.applyEndpointHosts([])
  expect(mirrors.apiBases).toEqual([A, B])
  // Anything but an array is ignored, whereas the empty array above removes the announced mirrors.
  mirrors.applyEndpointHosts(undefined)
  expect(mirrors.apiBases).toEqual([A, B])
})

test("announced mirrors still serve after a restart, but not for ever", async () => {
  const C = "https://c.example"
  const first = await load([A, B])
  first.applyEndpointHosts([C])
  expect((await load([A, B], { choice: C })).getBase()).toBe(C)
  // Announced mirrors are believed for 30 days, and the load in between keeps the first deadline.
  vi.setSystemTime(Date.now() + 31 * 86_400_000)
  expect((await load([A, B])).apiBases).toEqual([A, B])
})

test("paths become addresses on the current mirror", async () => {
  const { mediaUrl, mirrorUrl, rotateBase } = await load([A, "https://page.example"])
  expect(mediaUrl("/uploads/x")).toBe(`${A}/uploads/x`)
  for (const ready of ["https://x.example/y", "blob:z", "data:,"]) expect(mediaUrl(ready)).toBe(ready)
  expect([mediaUrl(""), mediaUrl(null)]).toEqual([null, null])
  expect(mirrorUrl("/download")).toBe(`${A}/download`)
  expect(rotateBase()).toBe("https://page.example")
  // When the page's own origin is the current mirror, the path stays relative.
  expect(mirrorUrl("/download")).toBe("/download")
  expect(rotateBase()).toBe(A)
})
