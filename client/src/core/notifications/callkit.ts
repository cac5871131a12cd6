import { writeKey } from "../base/storage.ts"
import { raise } from "../base/window-events.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { ask, hear, plugin, tell } from "../native/plugin.ts"
import { api } from "../net/api.ts"
import { sendPushToken } from "./push.ts"

interface CallKitState {
  enabled?: boolean
  token?: string
}

interface SystemCallEvent {
  event: string
  chat_id?: string | number
}

interface CallKitPlugin {
  enable(state: { on: boolean }): Promise<CallKitState>
  state(): Promise<CallKitState>
  /** What the person did before the page listened. */
  takePending(): Promise<{ events?: SystemCallEvent[] }>
  endCall(call: { chat_id: string; call_id: string }): Promise<void>
}

/** The iPhone's own call screen, which rings on a locked phone too. Null in every other host. */
export const callKit = plugin<CallKitPlugin>("CallKit", "ios")

/** The token that the server knows for the account signed in here. */
let registered = ""
let listening = false

onAccountWipe(() => {
  registered = ""
})

async function register(token: string | undefined): Promise<void> {
  if (!token || token === registered) return
  registered = token
  try {
    await sendPushToken({ token, platform: "voip" })
  } catch (error) {
    registered = ""
    throw error
  }
}

const forget = (token: string) => api("/api/push/token", { method: "DELETE", body: { token } }).catch(() => {})

const EVENTS = { answer: "vm:accept-call", decline: "vm:decline-call", hangup: "vm:callkit-hangup" } as const

function dispatchCallKitEvent({ event, chat_id }: SystemCallEvent): void {
  const chatId = String(chat_id ?? "")
  if (!chatId || !Object.hasOwn(EVENTS, event)) return
  const name = EVENTS[event as keyof typeof EVENTS]
  // The call engine may load only later, and looks here then.
  if (name !== "vm:callkit-hangup") writeKey(name, chatId, "sessionStorage")
  raise(name, chatId)
}

/** At every sign-in: each account gets its own calls. */
export async function initCallKit(): Promise<void> {
  if (!callKit) return
  if (!listening) {
    listening = true
    hear(callKit, "token", ({ token }: { token?: string }) => void register(token).catch(() => {}))
    hear(callKit, "call", dispatchCallKitEvent)
  }
  const state = await ask(() => callKit?.state(), null)
  if (state?.enabled) await register(state.token).catch(() => {})
  const pending = await ask(() => callKit?.takePending(), null)
  for (const event of pending?.events ?? []) dispatchCallKitEvent(event)
}

/** Returns the new state. Fails when the server didn't take the phone's token: no call would come. */
export async function setCallKit(on: boolean): Promise<boolean> {
  if (!callKit) return false
  if (!on && registered) {
    const token = registered
    registered = ""
    await forget(token)
  }
  const { enabled, token } = await callKit.enable({ on })
  if (!on || !enabled) return enabled === true
  try {
    registered = ""
    await register(token)
    return true
  } catch (error) {
    // The server may have taken the token though its answer was lost. Taken back at once: later it would undo the next
    // try.
    if (token) await forget(token)
    await tell(() => callKit?.enable({ on: false }))
    throw error
  }
}

export const endCallKit = (chatId?: number, callId?: number | null): Promise<void> =>
  tell(() => callKit?.endCall({ chat_id: String(chatId ?? ""), call_id: String(callId ?? "") }))
