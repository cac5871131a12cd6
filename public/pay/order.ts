import { isActiveOrder } from "../../client/src/exchange/order-texts.ts"
import type { OrderMessageReply, P2PMessage } from "../../contract/p2p.ts"
import type { PayAccept, PayOperator, PayReply, PayStatusMessage, PayView } from "../../contract/pay.ts"
import { device, keepDevice } from "./memory.ts"
import { forget, forgetActions, get, newKey, post, postForm, Refusal, waitsForAnswer } from "./requests.ts"
import { clearText, keepText, texts } from "./texts.ts"

/** What was said and has not arrived yet. */
export interface Outgoing {
  key: string
  text: string
  file?: File
  /** Why the service doesn't take it. */
  refused?: string
}

interface State {
  view?: PayView
  messages: P2PMessage[]
  outgoing: Outgoing[]
  picked?: PayOperator
  /** The customer has read the picked recipient's terms. */
  agreed: boolean
  /** Lets another device in; shown until the page is closed. */
  code?: string
  busy: boolean
  /** "Я перевёл деньги" was pressed, and nobody has answered yet. */
  marking: boolean
  loadError: string
  /** Of the last action: it stays until the next, or until the order has moved on. */
  error: string
}

export const state: State = {
  messages: [],
  outgoing: [],
  agreed: false,
  busy: false,
  marking: false,
  loadError: "",
  error: "",
}

const watchers = new Set<() => void>()
export function watch(draw: () => void): () => void {
  watchers.add(draw)
  return () => watchers.delete(draw)
}
export function change(more: Partial<State> = {}): void {
  Object.assign(state, more)
  for (const draw of watchers) draw()
}

const messageOf = (error: unknown) => (error as Error).message
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
const AGAIN_MS = 2000

let arrivedAt = 0
/** Until that time by the service's clock: the device's own may be hours off. */
export const msUntil = (time: string | undefined) =>
  Date.parse(time ?? "") - Date.parse(state.view!.order.now) - (performance.now() - arrivedAt)

let reported: string | undefined
function report({ id, status }: PayView["order"]) {
  if (status === reported || window.parent === window) return
  reported = status
  const message: PayStatusMessage = { type: "vellomirk:pay", status, deal_id: id }
  window.parent.postMessage(message, "*")
}

function merge(messages: P2PMessage[]) {
  const byId = new Map([...state.messages, ...messages].map((message) => [message.id, message]))
  state.messages = [...byId.values()].sort((a, b) => a.id - b.id)
}

const isRunning = () => {
  const { status, mod_invited } = state.view!.order
  return status === "awaiting_payment" && !mod_invited
}

/** Milliseconds to the next look; null while somebody reads a recipient's terms. */
function untilNext(): number | null {
  if (!state.view) return 3000
  if (state.picked) return null
  const { status, expires_at } = state.view.order
  if (isRunning() && msUntil(expires_at) <= 4000) return 1000
  if (status === "created") return 8000
  return isActiveOrder(state.view.order) ? 4000 : 20_000
}

let timer: ReturnType<typeof setTimeout> | undefined
function plan() {
  clearTimeout(timer)
  const wait = untilNext()
  if (wait !== null) timer = setTimeout(load, wait)
}

/** Rises with every load and every change: what was asked for before is old news. */
let edition = 0

export async function load(): Promise<void> {
  clearTimeout(timer)
  const mine = ++edition
  try {
    const view = await get<PayView>("")
    if (!state.view) keepDevice()
    if (mine !== edition) return
    if (state.view && state.view.order.status !== view.order.status) {
      forgetActions()
      state.error = ""
    }
    arrivedAt = performance.now()
    merge(view.messages)
    const picked = view.operators.find(({ user }) => user.id === state.picked?.user.id)
    // Other terms than those that were read have to be read again.
    const agreed = state.agreed && picked?.version === state.picked?.version
    change({ view, picked, agreed, loadError: "" })
    report(view.order)
    resume(view)
  } catch (error) {
    if (mine !== edition) return
    change({ loadError: messageOf(error) })
  }
  plan()
}

function take({ order, messages, access_code }: PayReply) {
  edition++
  arrivedAt = performance.now()
  const code = access_code ?? state.code
  change({ view: { ...state.view!, order, needs_code: undefined }, messages, code, picked: undefined, agreed: false })
}

/** What was pressed before a reload, or got lost on its way, still gets its answer. */
function resume({ order }: PayView) {
  const accept = waitsForAnswer("/accept")
  if (accept && order.status !== "created") void act("/accept", accept.body)
  if (waitsForAnswer("/paid")) void markPaid()
}

/** Returns whether it was done. */
export async function act(path: string, body: object = {}): Promise<boolean> {
  if (state.busy) return false
  change({ busy: true, error: "" })
  try {
    take(await post<PayReply>(path, body))
    return true
  } catch (error) {
    change({ error: messageOf(error) })
    return false
  } finally {
    change({ busy: false })
    void load()
  }
}

/** Whoever has pressed it may leave, and pays twice or loses the money when nobody hears of it: it is repeated. */
export async function markPaid(): Promise<void> {
  if (state.marking) return
  change({ marking: true, error: "" })
  while (state.view?.order.status === "awaiting_payment") {
    try {
      take(await post<PayReply>("/paid", {}))
    } catch (error) {
      if (error instanceof Refusal) {
        change({ error: error.message })
        break
      }
      await pause(AGAIN_MS)
    }
  }
  forget("/paid")
  change({ marking: false })
  void load()
}

export async function accept({ user, version }: PayOperator): Promise<void> {
  const payer = { payer_name: texts.payer_name.trim() || undefined, payer_bank: texts.payer_bank.trim() || undefined }
  const body: PayAccept = { operator_id: user.id, version, device, terms: true, ...payer }
  if (await act("/accept", body)) clearText("payer_name", "payer_bank")
}

export function pick(picked?: PayOperator): void {
  change({ picked, agreed: false, error: "" })
  plan()
}

/** A file is a receipt. It goes with the words that stand in the field. */
export function say(file?: File): void {
  const text = texts.message.trim()
  if (!text && !file) return
  clearText("message")
  const message: Outgoing = { key: newKey(), text, file }
  state.outgoing.push(message)
  keepUnsent()
  void send(message)
}

/** Files don't outlive the page. */
const keepUnsent = () => keepText("unsent", JSON.stringify(state.outgoing.filter(({ file }) => !file)))

/** What a reload has interrupted. */
export function sendUnsent(): void {
  state.outgoing = JSON.parse(texts.unsent)
  for (const message of state.outgoing) void send(message)
}

export async function send(message: Outgoing): Promise<void> {
  const { key, text, file } = message
  const form = new FormData()
  if (text) form.set("text", text)
  if (file) {
    form.set("file", file)
    form.set("receipt", "1")
  }
  message.refused = undefined
  change()
  while (state.outgoing.includes(message) && !message.refused) {
    try {
      const reply = await postForm<OrderMessageReply>("/messages", form, key, file?.size ?? 0)
      merge([reply.message])
      drop(message)
    } catch (error) {
      // A refusal is an answer too: the next try has to be another request.
      if (error instanceof Refusal) Object.assign(message, { refused: error.message, key: newKey() })
      else await pause(AGAIN_MS)
      change()
    }
  }
}

export function drop(message: Outgoing): void {
  change({ outgoing: state.outgoing.filter((other) => other !== message) })
  keepUnsent()
}
