/*
 * Carries call ringing between the page and the phone's shell: it starts and ends native rings,
 * asks what became of them, and passes on the setup screen and the person's profile. Plugin
 * failures are absorbed on the way, by `tell`, `ask` or a catch. `stopRing` is the last step of
 * both `checkPendingRing` and the fallback in `endCallRing`, which look at the pending event
 * first. Paths meant for Android alone take their handle from `android`, the others from `shell`.
 */
import { isNative } from "../base/platform.ts"
import { readKey } from "../base/storage.ts"
import { ask, plugin, tell } from "./plugin.ts"

type Id = string | number | null | undefined

interface PendingCall {
  event: "accept" | "decline" | "incoming"
  chatId?: string
}

export interface CallSetupStatus {
  camera: boolean
  mic: boolean
  notifications: boolean
  fullscreen: boolean
  overlay: boolean
}

interface IncomingCallPlugin {
  ring(call: { title: string; body: string; chatId: string; callType: string; callId: string }): Promise<void>
  stop(): Promise<void>
  endSession(): Promise<void>
  peek(): Promise<Partial<PendingCall>>
  endRing(call: { chatId: string; callId: string }): Promise<void>
  setupStatus(): Promise<CallSetupStatus>
  openSetup(screen: { which: string }): Promise<void>
  setProfile(profile: { name: string; avatar: string }): Promise<void>
}

declare global {
  interface Window {
    /** A call keeps the app from locking itself while this is set. */
    __vmCallBypass?: boolean
  }
}

const shell = () => plugin<IncomingCallPlugin>("IncomingCall")
const android = () => plugin<IncomingCallPlugin>("IncomingCall", "android")
/**
 * Ids cross to the plugin as text: 7 becomes "7" and 0 stays "0", while null and undefined become
 * "".
 */
const idText = (id: Id) => String(id ?? "")

export function ringIncomingCall(call: {
  title?: string
  body?: string
  chatId?: Id
  callType?: string
  callId?: Id
}): Promise<void> {
  const { title = "Входящий звонок", body = "", callType = "audio" } = call
  return tell(() => shell()?.ring({ title, body, chatId: idText(call.chatId), callType, callId: idText(call.callId) }))
}

export const stopRing = (): Promise<void> => tell(() => shell()?.stop())

/** Stops a native ring behind which no call is waiting any more. */
export async function checkPendingRing(): Promise<"none" | "pending" | "stopped"> {
  const pending = await ask(() => android()?.peek(), null)
  // Null means no Android plugin or a failed peek: nothing is known about a ring, so none is
  // stopped.
  if (!pending) return "none"
  if (pending.event) return "pending"
  await stopRing()
  return "stopped"
}

/**
 * Ends the ring of one call. The fallback holds back for an answered or declined call and for a
 * ring known to be another chat's; when the peek fails or a chat id is empty, it still stops the
 * ring.
 */
export async function endCallRing(chatId: Id, callId: Id): Promise<void> {
  const handle = android()
  if (!handle) return
  try {
    await handle.endRing({ chatId: idText(chatId), callId: idText(callId) })
  } catch {
    // An older shell can only stop whatever rings: not a call that was answered, nor the ring of another chat.
    const pending = await ask(() => handle.peek(), null)
    if (pending?.event === "accept" || pending?.event === "decline") return
    // Compared as text, so chat 7 matches a pending "7", while a pending "8" is another chat.
    const another = pending?.chatId && idText(chatId) && idText(pending.chatId) !== idText(chatId)
    if (pending?.event === "incoming" && another) return
    await stopRing()
  }
}

export async function endIncomingSession(): Promise<void> {
  // Dropped before the shell is asked, so a slow or failing plugin can't keep the app from
  // locking.
  window.__vmCallBypass = false
  await tell(() => shell()?.endSession())
}

export const callSetupStatus = (): Promise<CallSetupStatus | null> => ask(() => android()?.setupStatus(), null)

export const openCallSetup = (which: string): Promise<void> => tell(() => shell()?.openSetup({ which }))

/**
 * The order counts: `find` takes the first key present, so an accepted or declined call wins over
 * an incoming one.
 */
const TAB_KEYS = [
  ["vm:accept-call", "accept"],
  ["vm:decline-call", "decline"],
  ["vm:incoming-call", "incoming"],
] as const

/** What the person did on the system's call screen before the page could listen. */
export async function pendingCallAction(): Promise<PendingCall | null> {
  const pending = isNative ? await ask(() => shell()?.peek(), null) : null
  if (pending?.event) return pending as PendingCall
  const [, event] = TAB_KEYS.find(([key]) => readKey(key, "sessionStorage") !== null) ?? []
  return event ? { event } : null
}

/** What the native call screen shows as the person's own name and picture. */
export async function setCallerProfile(profile: { name?: string; avatarUrl?: string | null }): Promise<void> {
  const handle = android()
  if (!handle) return
  // A picture that can't be fetched or decoded becomes "", and the name still gets through.
  const avatar = await ask(async () => (profile.avatarUrl ? squarePicture(profile.avatarUrl) : ""), "")
  await tell(() => handle.setProfile({ name: profile.name ?? "", avatar }))
}

async function squarePicture(url: string): Promise<string> {
  const size = 256
  const answer = await fetch(url)
  if (!answer.ok) throw new Error(`status ${answer.status}`)
  const image = await createImageBitmap(await answer.blob())
  try {
    const canvas = document.createElement("canvas")
    canvas.width = canvas.height = size
    // The larger ratio fills the square and crops the rest: 512×1024 gives max(0.5, 0.25) = 0.5,
    // drawn as 256×512 from y = -128.
    const scale = Math.max(size / image.width, size / image.height)
    const [width, height] = [image.width * scale, image.height * scale]
    canvas.getContext("2d")!.drawImage(image, (size - width) / 2, (size - height) / 2, width, height)
    return canvas.toDataURL("image/jpeg", 0.85)
  } finally {
    image.close()
  }
}
