/*
 * Runs the service worker against a faked worker scope, cache storage and network, and checks
 * which requests it takes and where their answers come from. Before each test the variables below
 * are reset and the worker is imported anew under a fake clock. A test sets answers by address,
 * and an address without one stays silent until the worker aborts the request. Then load sends a
 * request, lets the clock run and returns what came, with the addresses asked on the way.
 */
import { beforeEach, expect, test, vi } from "vitest"

const SITE = "https://www.vm.example"
const RESERVE = "https://api.vm.example"

type Answer = Response | "silent"
interface Taken {
  answer?: Promise<Response>
}

let kept: Map<string, Response>
/**
 * Given for whatever caches.match is asked, so it stands for the stored start page of the
 * messenger.
 */
let shell: Response | undefined
let answers: Record<string, Answer>
let asked: string[]
let listener: ((event: object) => void) | undefined

const page = (text: string, headers = {}) =>
  new Response(text, { headers: { "Content-Type": "text/html", ...headers } })

async function start(host = "www.vm.example") {
  // On a foreign host the worker registers nothing, and the listener of the previous start would
  // pass for its own.
  listener = undefined
  // The worker remembers in a module variable how long to pass over the main address. Without a
  // fresh module that would leak into the next test.
  vi.resetModules()
  vi.stubGlobal("self", {
    __VM_RESERVE: RESERVE,
    __VM_HOSTS: ["vm.example"],
    location: new URL(`https://${host}/sw.js`),
    addEventListener: (_: string, heard: typeof listener) => (listener = heard),
  })
  // Only after the stubs: the module reads self as soon as it is loaded.
  await import("./hub-sw.ts")
}

beforeEach(async () => {
  vi.useFakeTimers()
  kept = new Map()
  shell = undefined
  answers = {}
  asked = []
  vi.stubGlobal("caches", {
    open: async () => ({
      match: async (key: string) => kept.get(key)?.clone(),
      put: async (key: string, answer: Response) => void kept.set(key, answer),
    }),
    match: async () => shell,
  })
  vi.stubGlobal("fetch", async (address: string, { signal }: { signal: AbortSignal }) => {
    asked.push(address)
    const answer = answers[address] ?? "silent"
    // A body can be read once, and the same answer may serve several loads.
    if (answer !== "silent") return answer.clone()
    return new Promise((_, fail) => signal.addEventListener("abort", () => fail(signal.reason)))
  })
  await start()
  return () => vi.useRealTimers()
})

/**
 * Undefined means that the worker left the request to the browser.
 */
function request(path: string, more = {}): Promise<Response> | undefined {
  const taken: Taken = {}
  listener?.({
    request: { method: "GET", mode: "navigate", url: SITE + path, ...more },
    respondWith: (answer: Promise<Response>) => (taken.answer = answer),
    stopImmediatePropagation: () => {},
  })
  return taken.answer
}

/** The answer's text and whom it took; whoever is silent is given up in the meantime. */
async function load(path: string) {
  asked = []
  const answer = request(path)!
  // Two silent hosts take 4000 ms each, so this is enough for the longest way. Awaiting the answer
  // first would hang, since the clock moves only here.
  await vi.advanceTimersByTimeAsync(8000)
  const response = await answer
  return { text: await response.text(), headers: response.headers, type: response.type, asked }
}

test("takes the showcase's pages and files, and nothing else", async () => {
  const file = { mode: "no-cors" }
  const taken = ["/", "/get/", "/get/?ref=abc", "/get/home", "/get/pr/", "/get/assistant"]
  const left = ["/?chat=5", "/get", "/get/homes", "/settings", "/api/get/", "/get/shots/a.jpg/"]
  const files = ["/get/get.js", "/get/hub.js", "/get/pr-logo.png", "/get/shots/chat-2.jpg", "/get/assistant/face.jpg"]
  const otherFiles = ["/", "/get/", "/get/shots/Chat.jpg", "/get/other.js"]
  expect([...taken, ...left].filter((path) => request(path))).toEqual(taken)
  expect([...files, ...otherFiles].filter((path) => request(path, file))).toEqual(files)
  expect(request("/", { method: "POST" })).toBeUndefined()
  await start("casino.example")
  expect(listener).toBeUndefined()
})

test("a silent main address is asked last for a minute, one that only fails stays first", async () => {
  const csp = { "Content-Security-Policy": "default-src 'none'" }
  answers = { [`${RESERVE}/get/home`]: page('<a href="/download/a.apk">'), [`${RESERVE}/get/?ref=abc`]: page("get") }
  const first = await load("/")
  expect(first.asked).toEqual([`${SITE}/`, `${RESERVE}/get/home`])
  expect(first.text).toBe(`<a href="${RESERVE}/download/a.apk">`)
  expect(first.headers.get("Content-Security-Policy")).toMatch("frame-ancestors 'none'")
  expect(first.headers.get("Cache-Control")).toBe("no-store")
  expect((await load("/get/?ref=abc")).asked).toEqual([`${RESERVE}/get/?ref=abc`])

  // The main address was given up at 4 s and is passed over until 64 s. Two loads of 8 s and this
  // minute make 76 s.
  vi.setSystemTime(Date.now() + 60_000)
  answers[`${SITE}/`] = new Response("", { status: 503 })
  // The second round shows that a 503 in the first didn't move the main address to the end.
  for (let i = 0; i < 2; i++) expect((await load("/")).asked).toEqual([`${SITE}/`, `${RESERVE}/get/home`])
  answers[`${SITE}/`] = page('<a href="/download/a.apk">', csp)
  const own = await load("/")
  expect([own.text, own.headers.get("Content-Security-Policy")]).toEqual([
    '<a href="/download/a.apk">',
    csp["Content-Security-Policy"],
  ])
})

test("without any host there is the copy, and for the start page the messenger", async () => {
  answers = { [`${SITE}/get/?ref=abc`]: page('<a href="/download/a.apk">') }
  await load("/get/?ref=abc")
  answers = {}
  // The copy was kept under the address without its query, so "/get/?ref=abc" serves "/get/" as
  // well.
  expect((await load("/get/")).text).toBe(`<a href="${RESERVE}/download/a.apk">`)
  expect((await load("/get/assistant/")).type).toBe("error")
  shell = page("messenger")
  expect((await load("/")).text).toBe("messenger")
})

test("a browser without storage still gets the page", async () => {
  vi.stubGlobal("caches", { open: () => Promise.reject(new Error("no storage")) })
  answers = { [`${SITE}/get/`]: page("get") }
  expect((await load("/get/")).text).toBe("get")
})
