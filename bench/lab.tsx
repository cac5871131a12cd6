/*
 * Runs inside the browser and sets parts of the client against a floor: decoding and drawing a
 * page of messages, a socket round trip, and a file upload. The messages are sealed here with a
 * fresh key, so decoding does real work. Results are medians or sums of milliseconds, and
 * `window.lab` hands them to the measures that call in from Node.
 */
import type { Message } from "@contract/message.ts"
import { flushSync } from "react-dom"
import { createRoot } from "react-dom/client"
import { io } from "socket.io-client"
import { mapRows } from "@/conversation/engine/message-list.ts"
import { MessageRow } from "@/conversation/render/message-row.tsx"
import { aeadDecrypt, aeadEncrypt, base64, encryptJson, newKey } from "@/core/base/crypto.ts"
import { api } from "@/core/net/api.ts"
import { getAccessToken } from "@/core/net/session.ts"
import { toChatKey } from "@/core/vault/chat-keys.ts"
import { idb } from "@/core/vault/local-db.ts"
import "@/core/ui/kit.ts"
import "../tests/harness/engine-page.ts"
import { median } from "./figures.ts"
import { textOf } from "./texts.ts"

// Parts of the client beside the least that could do their work. Both sides take turns, so that both meet the same load.

const PAGE = 60
/**
 * Bytes in one slice of the plain upload, a binary megabyte.
 */
const MB = 1_048_576

interface Pair {
  value: number
  floor: number
}

/**
 * Both jobs must be synchronous: the clock stops when the call returns, so a promise's work would
 * be missed.
 */
function compare(turns: number, value: () => void, floor: () => void): Pair {
  const times = { value: [] as number[], floor: [] as number[] }
  const time = (run: () => void) => {
    const start = performance.now()
    run()
    return performance.now() - start
  }
  for (let turn = 0; turn < turns; turn++) {
    times.value.push(time(value))
    times.floor.push(time(floor))
  }
  return { value: median(times.value), floor: median(times.floor) }
}

/**
 * Version 1 here must match `key_version` in the rows, which are sealed with this same key.
 */
const key = toChatKey(new Map([[1, newKey()]]))
const sender = { id: 2, username: "boris", display_name: "Борис Ли" }
const rows = Array.from(
  { length: PAGE },
  (_, n): Message => ({
    id: n + 1,
    chat_id: 1,
    sender_id: sender.id,
    sender,
    type: "e2e",
    content: encryptJson(key, { t: "text", text: textOf(n) }),
    key_version: 1,
    meta: { client_id: `m${n}` },
    created_at: "2026-01-01 12:00:00",
    reads: [],
    reactions: [],
  }),
)

async function timed(job: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await job()
  return performance.now() - start
}

const lab = {
  /** Ten pages a turn: the browser's clock is coarse. */
  decode(): Pair {
    // Base64 is undone before the clock starts, so the floor holds the cipher alone, while
    // `mapRows` gets the rows still encoded.
    const sealed = rows.map(({ content }) => base64.dec(content))
    const tenTimes = (run: () => void) => () => {
      for (let i = 0; i < 10; i++) run()
    }
    const open = () => mapRows(rows, [], key)
    const cipher = () => sealed.map((bytes) => aeadDecrypt(key, bytes))
    const { value, floor } = compare(60, tenTimes(open), tenTimes(cipher))
    // Back to one page: 25 ms for ten runs become 2.5 ms.
    return { value: value / 10, floor: floor / 10 }
  },

  show(): Pair {
    const box = document.getElementById("lab")!
    const root = createRoot(box)
    const messages = mapRows(rows, [], key)
    const actions = {}
    const draw = (page: React.ReactNode) => () => {
      // `flushSync` makes React finish inside the timed stretch; a plain render could be put off
      // until after the clock was read.
      flushSync(() => root.render(page))
      // Laid out as well.
      void box.offsetHeight
    }
    // Empties the box outside the timed stretch. Without it the next turn would update rows that
    // are there instead of making them.
    const clear = draw(null)
    const page = messages.map((msg, n) => (
      <MessageRow key={msg.id} msg={msg} mine={n % 3 === 0} myId={1} actions={actions} chatKey={key} />
    ))
    // As wide as its words, like a bubble: the browser lays such a text out twice.
    const bare = messages.map((msg) => (
      <div key={msg.id} style={{ display: "flex" }}>
        <div style={{ maxWidth: "84%", padding: "7px 12px" }}>{msg.payload.text}</div>
      </div>
    ))
    const times = { value: [] as number[], floor: [] as number[] }
    for (let turn = 0; turn < 60; turn++) {
      for (const [side, rows] of [
        ["value", page],
        ["floor", bare],
      ] as const) {
        const start = performance.now()
        draw(rows)()
        times[side].push(performance.now() - start)
        clear()
      }
    }
    root.unmount()
    return { value: median(times.value), floor: median(times.floor) }
  },

  /** A word to the service and back. */
  async roundTrip(): Promise<number> {
    const socket = io({ transports: ["websocket"], forceNew: true, auth: { token: getAccessToken() } })
    // The handshake is over before the first time is taken, so the median holds round trips alone.
    await new Promise<void>((resolve) => socket.once("connect", resolve))
    const times: number[] = []
    for (let i = 0; i < 50; i++) times.push(await timed(() => socket.emitWithAck("ice:get", null)))
    socket.close()
    return median(times)
  },

  async upload(mb: number): Promise<Pair & { longestTask: number }> {
    const chat = await window.vm.app().openSaved()
    window.talk.openChat(chat.id)
    const file = window.talk.makeFile("film.zip", mb)
    const start = performance.now()
    // Everybody has the message then; what this device keeps of the file is written afterwards.
    const accepted = timed(() => new Promise((resolve) => addEventListener("vm:outbox-sent", resolve, { once: true })))
    // The listener for "vm:outbox-sent" is already in place, so an event that comes before
    // `sendFile` returns is not missed.
    await window.talk.chat.sendFile(file)
    const value = await accepted
    // Read before the floor's work begins, because sealing the whole file below in one go would
    // count as a task of this page too.
    const longestTask = probe.longestTask(start)

    let blob = new Blob()
    // The floor adds up three steps done one after another: seal, write, send. With 300, 200 and
    // 500 ms it is 1,000 ms. Deleting the stored copy in between is not timed.
    let floor = await timed(async () => {
      blob = new Blob([aeadEncrypt(key, new Uint8Array(await file.arrayBuffer()))])
      // Until the browser has taken it over.
      await blob.slice(0, 1).arrayBuffer()
    })
    floor += await timed(() => idb.set("kv", "bench", blob))
    await idb.del("kv", "bench")
    floor += await timed(async () => {
      const { id } = await api<{ id: string }>("/api/uploads", { method: "POST", body: { size: blob.size } })
      const headers = { Authorization: `Bearer ${getAccessToken()}`, "Content-Type": "application/octet-stream" }
      // A blob of 2.5 MiB goes out at offsets 0, 1,048,576 and 2,097,152; `slice` stops at the
      // end, so the last body is half as long.
      for (let at = 0; at < blob.size; at += MB) {
        const body = blob.slice(at, at + MB)
        const answer = await fetch(`/api/uploads/${id}?offset=${at}`, { method: "PUT", headers, body })
        // `fetch` doesn't reject on an error status; a refused slice would otherwise make the
        // floor look faster.
        if (!answer.ok) throw new Error(`The upload was answered with ${answer.status}`)
      }
    })
    return { value, floor, longestTask }
  },
}

declare global {
  interface Window {
    lab: typeof lab
  }
}
window.lab = lab
