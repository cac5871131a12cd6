import type { Workbox } from "workbox-window"
import { sleep, withTimeout } from "@/core/base/async.ts"
import { CLIENT_VERSION } from "@/core/base/config.ts"
import { askVersion, getUpdateInfo, setUpdateInfo, type UpdateInfo, unreachable } from "./update-info.ts"

const EVERY_MS = 30 * 60_000
const PAUSE_MS = 60_000
const INSTALL_MS = 30_000
/** A slow phone needs its time: reloaded before, the page would be the old one again. */
const TAKE_OVER_MS = 15_000
/** The old page is shown until the new one answers. */
const LEAVE_MS = 10_000

let registrar: Workbox | undefined
let registration: ServiceWorkerRegistration | undefined
let lastCheck = Number.NEGATIVE_INFINITY

async function offerUpdate(): Promise<UpdateInfo> {
  const { code = 0, name = "", notes = [] } = (await askVersion().catch(() => null)) ?? {}
  const update: UpdateInfo = { web: true, code, name, notes, installedName: CLIENT_VERSION }
  setUpdateInfo(update)
  return update
}

const settles = (worker: ServiceWorker) =>
  new Promise<boolean>((resolve) => {
    worker.addEventListener("statechange", () => resolve(worker.state !== "redundant"), { once: true })
  })

/** False when there is still no worker: on a bad line one lost file is enough, and in a private window it may be forbidden. */
async function install(): Promise<boolean> {
  try {
    const { Workbox } = await import("workbox-window")
    registrar = new Workbox("/sw.js")
    registrar.addEventListener("waiting", () => void offerUpdate())
    // Another tab has let it take over, or there was none to wait for: this page still runs the old version.
    registrar.addEventListener("activated", ({ isExternal }) => isExternal && void offerUpdate())
    registration = await registrar.register({ immediate: true })
    const { active, installing } = registration ?? {}
    return Boolean(active) || !installing || (await settles(installing))
  } catch {
    return false
  }
}

/** The browser keeps the client with a service worker, and each new build comes with a new one. */
export async function registerServiceWorker(): Promise<void> {
  setInterval(checkSwUpdate, EVERY_MS)
  document.addEventListener("visibilitychange", () => document.visibilityState === "visible" && checkSwUpdate())
  // Without one nobody learns of a call while the page is closed.
  while (!(await install())) await sleep(PAUSE_MS)
}

function checkSwUpdate(): void {
  if (!registration || performance.now() - lastCheck < PAUSE_MS) return
  lastCheck = performance.now()
  registration.update().catch(() => {})
}

const isInstalled = (worker: ServiceWorker) => withTimeout(settles(worker), INSTALL_MS).catch(() => false)

export async function checkInBrowser(): Promise<UpdateInfo | null> {
  const known = getUpdateInfo()
  // Without a worker so far, this page is as new as the one that is being installed.
  if (known || !registration?.active) return known
  lastCheck = performance.now()
  await withTimeout(registration.update(), INSTALL_MS).catch(() => {
    throw unreachable()
  })
  const { installing } = registration
  if (installing && !(await isInstalled(installing))) throw new Error("Новая версия ещё не скачалась, попробуйте позже")
  return installing || registration.waiting ? offerUpdate() : getUpdateInfo()
}

/** Only this tab reloads: in another one somebody may be writing. Ends when the person chose to stay after all. */
export async function applyWebUpdate(): Promise<void> {
  const waiting = registration?.waiting
  if (waiting) {
    const activated = new Promise<void>((resolve) => {
      waiting.addEventListener("statechange", () => waiting.state === "activated" && resolve())
    })
    registrar?.messageSkipWaiting()
    await withTimeout(activated, TAKE_OVER_MS).catch(() => {})
  }
  // With something unsent, the browser asks first, and the page stands still meanwhile.
  location.reload()
  await sleep(LEAVE_MS)
}
