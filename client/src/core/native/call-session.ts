import { ask, hear, plugin, tell } from "./plugin.ts"

export interface CallAudioRoute {
  speaker: boolean
  wired: boolean
  bluetooth: boolean
}

export interface CallSessionEvents {
  network: { type?: string; vpn?: boolean; dead?: boolean }
  route: CallAudioRoute
  pip: { active: boolean }
  hangup: Record<string, never>
}

interface CallSessionPlugin {
  start(call: { video: boolean; title: string }): Promise<CallAudioRoute>
  stop(): Promise<void>
  setSpeaker(state: { on: boolean }): Promise<CallAudioRoute>
  enterPip(): Promise<{ ok?: boolean }>
}

let callSessionActive = false
let callSessionUsed = false
let speakerTimers: ReturnType<typeof setTimeout>[] = []

const session = () => plugin<CallSessionPlugin>("CallSession", "android")

function stopSpeakerTimers(): void {
  for (const timer of speakerTimers) clearTimeout(timer)
  speakerTimers = []
}

export const hasCallSession = (): boolean => session() !== null

/** Keeps a call alive and audible while the app is in the background. */
export async function startCallSession({ video = false, title = "" } = {}): Promise<CallAudioRoute | null> {
  const handle = session()
  if (!handle) return null
  stopSpeakerTimers()
  callSessionActive = true
  callSessionUsed = true
  return ask(() => handle.start({ video, title: title || "Звонок" }), null)
}

export async function stopCallSession(): Promise<void> {
  const handle = session()
  if (!handle) return
  callSessionActive = false
  stopSpeakerTimers()
  await tell(() => handle.stop())
  if (callSessionActive) return
  // Some phones fall back to the earpiece a moment after the call: voice messages would then seem mute.
  void reforceSpeaker()
  stopSpeakerTimers()
  speakerTimers = [150, 500, 1200].map((delay) => setTimeout(reforceSpeaker, delay))
}

export async function setCallSpeaker(on: boolean): Promise<CallAudioRoute | null> {
  if (on || callSessionActive) return ask(() => session()?.setSpeaker({ on }), null)
  await reforceSpeaker()
  return null
}

export async function reforceSpeaker(): Promise<void> {
  if (!callSessionActive) await tell(() => session()?.setSpeaker({ on: true }))
}

/** On every return to the app: a call of earlier may have left the sound at the ear. */
export async function restoreSpeaker(): Promise<void> {
  if (callSessionUsed) await reforceSpeaker()
}

export async function enterCallPip(): Promise<boolean> {
  return (await ask(() => session()?.enterPip(), null))?.ok === true
}

export function onCallSessionEvent<K extends keyof CallSessionEvents>(
  name: K,
  handler: (payload: CallSessionEvents[K]) => void,
): () => void {
  return hear(session(), name, handler)
}
