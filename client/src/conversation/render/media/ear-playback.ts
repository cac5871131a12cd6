import { base64 } from "@/core/base/crypto.ts"
import { earPlayer } from "@/core/native/ear-player.ts"
import { hear, tell } from "@/core/native/plugin.ts"

interface Voice {
  element: HTMLAudioElement
  mime: string
  /** The phone plays it; the element waits. */
  atEar: boolean
}

const HAND_OVER_MS = 150
const WATCH_ON_MS = 1500

let current: Voice | null = null
let isNear = false
let release: ReturnType<typeof setTimeout> | undefined
let listens = false

async function toEar(): Promise<void> {
  const voice = current
  const player = earPlayer()
  if (!player || !voice || voice.atEar || voice.element.paused) return
  const { element } = voice
  voice.atEar = true
  // The phone may be taken away again at any moment.
  const isWanted = () => current === voice && voice.atEar
  try {
    const file = await (await fetch(element.currentSrc)).blob()
    const data = base64.enc(new Uint8Array(await file.arrayBuffer()))
    if (!isWanted()) return
    element.pause()
    const { currentTime: at = 0, playbackRate: rate = 1 } = element
    await player.play({ data, mime: voice.mime || file.type, at, rate })
  } catch {
    if (!isWanted()) return
    voice.atEar = false
    if (element.paused) element.play().catch(() => {})
  }
}

async function toPage(): Promise<void> {
  const voice = current
  if (!voice?.atEar) return
  voice.atEar = false
  const { element } = voice
  try {
    const { at, playing } = (await earPlayer()!.stop()) ?? {}
    if (Number.isFinite(at)) element.currentTime = at!
    if (current !== voice) return
    if (playing) await element.play()
    else if (element.paused) routeVoiceToEar(element, false)
  } catch {}
}

function onEnded(): void {
  if (!current?.atEar) return
  const { element } = current
  current.atEar = false
  element.currentTime = 0
  element.dispatchEvent(new Event("ended"))
}

function listen(): void {
  if (listens) return
  listens = true
  const player = earPlayer()
  hear<{ near?: boolean }>(player, "ear", ({ near }) => {
    isNear = near === true
    void (isNear ? toEar() : toPage())
  })
  hear(player, "ended", onEnded)
}

/** A voice message began to play on the page, or stopped: held to the ear, the phone plays it on through its earpiece. */
export function routeVoiceToEar(element: HTMLAudioElement, playing: boolean, mime = ""): void {
  const player = earPlayer()
  if (!player) return
  listen()
  if (playing) {
    clearTimeout(release)
    current = { element, mime, atEar: false }
    void tell(() => player.watch({ on: true }))
    if (isNear) setTimeout(toEar, HAND_OVER_MS)
  } else if (current?.element === element && !current.atEar) {
    current = null
    clearTimeout(release)
    release = setTimeout(() => {
      isNear = false
      void tell(() => player.watch({ on: false }))
    }, WATCH_ON_MS)
  }
}

/** For a voice message whose bubble has left the page. */
export function dropFromEar(element: HTMLAudioElement): void {
  if (current?.element !== element) return
  if (current.atEar) void tell(() => earPlayer()?.stop())
  current.atEar = false
  routeVoiceToEar(element, false)
}
