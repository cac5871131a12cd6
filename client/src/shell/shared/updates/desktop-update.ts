/*
 * Turns the states sent by the desktop shell's updater into the shared update offer, and lets a
 * manual check wait for their outcome. The subscription starts when the module loads, so an offer
 * can appear without a check. A check and the subscription meet in two module variables: the last
 * state and the set of waiters.
 */
import { sleep, withTimeout } from "@/core/base/async.ts"
import { CLIENT_VERSION } from "@/core/base/config.ts"
import { type DesktopUpdateState, desktopBridge } from "@/core/base/platform.ts"
import { askVersion, getUpdateInfo, setUpdateInfo, type UpdateInfo, unreachable } from "./update-info.ts"

const ANSWER_MS = 20_000
/**
 * States that end a check's wait; "downloading" is one, as there is an offer by then.
 */
const FINAL = ["none", "error", "ready", "downloading"]

let last: DesktopUpdateState = { state: "idle" }
const waiters = new Set<() => void>()

/** Follows the shell's own updater. */
async function onDesktopUpdate(now: DesktopUpdateState = { state: "idle" }): Promise<void> {
  last = now
  // Waking them before the offer is stored does no harm: they resume in a later microtask, after
  // the synchronous part below has stored it.
  if (FINAL.includes(now.state ?? "")) for (const waiter of waiters) waiter()
  const { state, percent, version: name = "" } = now
  if (state !== "ready" && state !== "downloading") return

  const held = getUpdateInfo()
  // The same name keeps its notes while state and percent change; another name starts a new offer.
  const known = held?.desktop && held.name === name ? held : undefined
  const update = known ?? { desktop: true, name, notes: [], installedName: CLIENT_VERSION }
  setUpdateInfo({ ...update, state, percent })
  if (known) return
  const version = await askVersion().catch(() => null)
  // Read again after the request: the percent may have moved on, or another version may have taken
  // its place.
  const current = getUpdateInfo()
  if (version?.notes?.length && version.name === name && current?.desktop && current.name === name)
    setUpdateInfo({ ...current, notes: version.notes })
}

if (desktopBridge) {
  desktopBridge.onUpdate?.((state) => void onDesktopUpdate(state))
  desktopBridge.updateState?.().then(onDesktopUpdate, () => {})
}

export async function checkInDesktop(): Promise<UpdateInfo | null> {
  const held = getUpdateInfo()
  if (held) return held
  let answered = () => {}
  const answer = new Promise<void>((resolve) => {
    answered = resolve
  })
  waiters.add(answered)
  try {
    desktopBridge?.checkUpdate?.()
    await withTimeout(answer, ANSWER_MS)
    // After one source the updater may try another.
    await sleep(300)
  } catch {
    // Silence for 20 seconds counts as a failure, not as "no update".
    last = { state: "error" }
  } finally {
    waiters.delete(answered)
  }
  const found = getUpdateInfo()
  if (!found && last.state === "error") throw unreachable()
  return found
}
