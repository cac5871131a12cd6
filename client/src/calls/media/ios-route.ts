import { isNative, runtimePlatform } from "@/core/base/platform.ts"
import { readJson, writeKey } from "@/core/base/storage.ts"
import { getIosAudioRoute, onIosAudioRoute, setIosProximity } from "@/core/native/native.ts"
import { createTimers } from "./call-media.ts"

// In the iPhone's shell the page itself chooses where a call sounds: hidden players, one for each way out, of which the
// one that plays (silence, mostly) takes the call's sound along.

export const IS_IOS_NATIVE = isNative && runtimePlatform === "ios"

const KEY = "vm_ios_outputs"
const HEADSET =
  /airpods|bluetooth|beats|headphone|headset|earbud|buds|наушник|гарнитур|carplay|car audio|line out|usb|airplay|hdmi/i
const BLUETOOTH = /airpods|bluetooth|beats|buds|carplay|car audio/i
const SPEAKER = /speaker|динамик|громкоговор|haut-parleur|lautsprecher|altavoz|altoparlante|alto-falante|hoparl/i
const RECEIVER = /receiver|при[её]мник|earpiece|récepteur|hörer|auricular|ricevitore|receptor|ahize/i

type Output = Pick<MediaDeviceInfo, "deviceId" | "label">

interface IosOutputs {
  list: Output[]
  headset?: Output
  receiver?: Output
  speaker?: Output
}

interface IosRouteState {
  speaker: boolean
  wired: boolean
  bluetooth: boolean
  /** The sound can go to the ear. */
  earpiece: boolean
}

type Place = "receiver" | "speaker" | "def"

/** Before iOS 26 the page can't choose: calls sound from the loudspeaker. */
const canRouteIosAudio = () =>
  IS_IOS_NATIVE &&
  typeof HTMLMediaElement.prototype.setSinkId === "function" &&
  typeof navigator.mediaDevices?.enumerateDevices === "function"

/** The phone names its outputs in its own language; the names that the shell has told count first. */
function classifyIosOutputs(list: Output[]): IosOutputs {
  const names = readJson<{ receiver?: string; speaker?: string }>(KEY) ?? {}
  const headset = list.find(({ label }) => HEADSET.test(label))
  const others = list.filter(({ label }) => !HEADSET.test(label))
  const named = (name: string | undefined) => (name ? list.find(({ label }) => label === name) : undefined)
  const receiver = named(names.receiver) ?? others.find(({ label }) => RECEIVER.test(label))
  let speaker = named(names.speaker) ?? others.find((output) => output !== receiver && SPEAKER.test(output.label))
  if (speaker === receiver) speaker = undefined
  const beside = (known: Output | undefined) =>
    known && others.length === 2 && others.includes(known) ? others.find((output) => output !== known) : undefined
  return { list, headset, receiver: receiver ?? beside(speaker), speaker: speaker ?? beside(receiver) }
}

let wanted: "speaker" | "receiver" | null = null
let outputs: IosOutputs = { list: [] }
let log: (line: string) => void = () => {}
const players = new Map<Place, HTMLAudioElement>()
const applied = new Map<Place, string>()
let remote: HTMLAudioElement | null = null
let remoteSink = ""
let silence: { context: AudioContext; stream: MediaStream } | null = null
let listening = false
let awaitingTouch = false
const timers = createTimers()
const listeners = new Set<(state: IosRouteState) => void>()

const ignore = () => {}

function createPlayer(): HTMLAudioElement {
  const player = document.createElement("audio")
  player.autoplay = true
  player.setAttribute("playsinline", "")
  player.hidden = true
  document.body.append(player)
  return player
}

const playerFor = (place: Place) => {
  const player = players.get(place) ?? createPlayer()
  players.set(place, player)
  return player
}

const readIosRouteState = (): IosRouteState => {
  const isBluetooth = BLUETOOTH.test(outputs.headset?.label ?? "")
  return {
    speaker: wanted !== "receiver",
    wired: outputs.headset !== undefined && !isBluetooth,
    bluetooth: outputs.headset !== undefined && isBluetooth,
    earpiece: canRouteIosAudio(),
  }
}

function notify(): IosRouteState {
  const state = readIosRouteState()
  for (const listener of listeners) {
    try {
      listener(state)
    } catch (error) {
      reportError(error)
    }
  }
  return state
}

async function refreshIosOutputs() {
  const devices = await navigator.mediaDevices.enumerateDevices().catch(() => [])
  const route = await getIosAudioRoute()
  const learnt = Object.fromEntries(
    (route?.outputs ?? [])
      .filter(({ type, name }) => name && (type === "receiver" || type === "speaker"))
      .map(({ type, name }) => [type, name]),
  )
  if (Object.keys(learnt).length > 0) writeKey(KEY, JSON.stringify({ ...readJson<object>(KEY), ...learnt }))
  const isOutput = ({ kind, deviceId }: MediaDeviceInfo) => kind === "audiooutput" && deviceId && deviceId !== "default"
  outputs = classifyIosOutputs(devices.filter(isOutput))
}

/** A stream without a sound: playing it is what opens a way out. */
function ensureSilentStream(): boolean {
  try {
    if (!silence || silence.context.state === "closed") {
      const context = new AudioContext()
      const destination = context.createMediaStreamDestination()
      const source = context.createConstantSource()
      source.offset.value = 0
      source.connect(destination)
      source.start()
      silence = { context, stream: destination.stream }
    }
    if (silence.context.state !== "running") silence.context.resume().catch(ignore)
    return true
  } catch {
    silence = null
    return false
  }
}

function playKeepAliveOn(place: Place) {
  if (!ensureSilentStream()) return
  const player = playerFor(place)
  for (const other of players.values()) {
    if (other === player || !other.srcObject) continue
    other.pause()
    other.srcObject = null
  }
  player.srcObject = null
  player.srcObject = silence!.stream
  player.play().catch(ignore)
}

/** Null: as it is. */
function remoteSinkFor(): string | null {
  if (wanted === "speaker") return outputs.speaker?.deviceId ?? ""
  if (wanted === null || outputs.headset) return ""
  return outputs.receiver?.deviceId ?? null
}

async function applyIosSinks(): Promise<void> {
  const jobs = (["receiver", "speaker"] as const).map(async (place) => {
    const id = outputs[place]?.deviceId
    if (!id || applied.get(place) === id) return
    try {
      await playerFor(place).setSinkId(id)
      applied.set(place, id)
    } catch (error) {
      log(`ios-sink-${place}:${(error as Error).name || "error"}`)
    }
  })
  const sink = remoteSinkFor()
  if (remote && sink !== null && sink !== remoteSink) {
    jobs.push(
      remote.setSinkId(sink).then(() => {
        remoteSink = sink
      }, ignore),
    )
  }
  await Promise.all(jobs)
}

function placeFor(): Place | null {
  if (wanted === "speaker") return applied.has("speaker") ? "speaker" : "def"
  if (wanted === null || outputs.headset) return "def"
  return applied.has("receiver") ? "receiver" : null
}

/** The system lets a page open the ear's way only after a touch. */
function awaitTouchForRoute() {
  if (awaitingTouch) return
  awaitingTouch = true
  const stop = new AbortController()
  const onTouch = async () => {
    stop.abort()
    awaitingTouch = false
    if (!wanted) return
    await applyIosSinks()
    applyIosRoute("touch")
  }
  for (const event of ["touchend", "pointerup"]) {
    document.addEventListener(event, onTouch, { capture: true, signal: stop.signal })
  }
}

function applyIosRoute(reason = "") {
  if (!wanted) return
  const place = placeFor()
  if (!place) return awaitTouchForRoute()
  playKeepAliveOn(place)
  void setIosProximity(wanted === "receiver" && !outputs.headset)
  if (reason) log(`ios-out:${wanted}>${place}:${reason}`)
}

async function applyTwice(reason: string) {
  const sinks = applyIosSinks()
  applyIosRoute(reason)
  await sinks
  applyIosRoute(`${reason}2`)
}

const logRouteIn = (ms: number) =>
  timers.set("now", ms, async () => {
    const route = wanted && (await getIosAudioRoute())
    if (wanted) log(`ios-now:${(route || null)?.outputs.map(({ type }) => type).join("+") || "?"}`)
  })

async function onIosDevicesChanged() {
  if (!wanted || !canRouteIosAudio()) return
  const had = outputs.headset !== undefined
  await refreshIosOutputs()
  if (!wanted) return
  const has = outputs.headset !== undefined
  if (has && !had) wanted = "receiver"
  if (has !== had) await applyTwice("devices")
  notify()
}

/** Another player that starts may draw the sound back to its own way. */
function followNewPlayback({ target }: Event) {
  const player = target as HTMLMediaElement
  if (!wanted || player.muted || [...players.values()].includes(player as HTMLAudioElement)) return
  timers.set("follow", 120, () => applyIosRoute("follow"))
  timers.set("follow2", 700, applyIosRoute)
  timers.set("follow3", 2000, applyIosRoute)
}

function listen() {
  if (listening) return
  listening = true
  document.addEventListener("playing", followNewPlayback, true)
  navigator.mediaDevices?.addEventListener("devicechange", () => void onIosDevicesChanged())
  onIosAudioRoute(() => void onIosDevicesChanged())
}

/** At the press that starts or takes a call: later the system would want another touch. */
export function prepareIosCallAudio(): void {
  if (!IS_IOS_NATIVE) return
  listen()
  ensureSilentStream()
  remote ??= createPlayer()
  if (outputs.list.length > 0 && canRouteIosAudio()) void applyIosSinks()
}

export async function beginIosCallAudio({
  video = false,
  speaker,
  log: write = ignore,
}: {
  video?: boolean
  speaker?: boolean
  log?: (line: string) => void
}): Promise<IosRouteState | null> {
  if (!IS_IOS_NATIVE) return null
  listen()
  log = write
  wanted = (speaker ?? video) ? "speaker" : "receiver"
  const version = /OS (\d+)[_.](\d+)/.exec(navigator.userAgent)
  log(`ios-v:${version ? `${version[1]}.${version[2]}` : "?"} sink:${canRouteIosAudio() ? 1 : 0}`)
  if (!canRouteIosAudio()) {
    wanted = "speaker"
    return readIosRouteState()
  }
  await refreshIosOutputs()
  if (!wanted) return null
  if (outputs.headset && video && speaker === undefined) wanted = "receiver"
  const { receiver, speaker: loud, headset, list } = outputs
  const letter = (output: Output) =>
    output === receiver ? "R" : output === loud ? "S" : output === headset ? "H" : "?"
  log(`ios-outs:${list.map((output) => `${letter(output)}=${output.label.slice(0, 20) || "-"}`).join("|") || "none"}`)
  void applyTwice("begin")
  watchReceiver()
  logRouteIn(1500)
  return readIosRouteState()
}

function watchReceiver() {
  timers.set("receiver", 5000, async () => {
    if (!wanted) return
    const route = wanted === "receiver" ? await getIosAudioRoute() : null
    if (wanted === "receiver" && !route?.receiver && !route?.wired && !route?.bluetooth) applyIosRoute()
    if (wanted) watchReceiver()
  })
}

export async function setIosSpeaker(on: boolean): Promise<IosRouteState | null> {
  if (!IS_IOS_NATIVE || !wanted) return null
  if (!canRouteIosAudio()) {
    if (on) return readIosRouteState()
    throw new Error(
      "На этой версии iOS звонок идёт только через громкую связь. Обновите iPhone до iOS 26, и звук можно будет слушать у уха",
    )
  }
  const before = wanted
  wanted = on ? "speaker" : "receiver"
  if (outputs.list.length === 0) await refreshIosOutputs()
  if (wanted === "receiver" && !outputs.receiver && !outputs.headset) {
    wanted = before
    throw new Error("iPhone не дал переключить звук на разговорный динамик")
  }
  await applyTwice("tap")
  logRouteIn(1200)
  return notify()
}

/** The other side's sound; null ends it. */
export function playRemoteCallAudio(stream: MediaStream | null): void {
  if (!IS_IOS_NATIVE) return
  if (!stream) {
    if (!remote?.srcObject) return
    remote.pause()
    remote.srcObject = null
    return
  }
  remote ??= createPlayer()
  if (remote.srcObject !== stream) remote.srcObject = stream
  remote.play().catch(ignore)
}

export function stopIosCallAudio(): void {
  if (!IS_IOS_NATIVE) return
  const was = wanted
  wanted = null
  log = ignore
  timers.clearAll()
  void setIosProximity(false)
  playRemoteCallAudio(null)
  if (!was) return
  playKeepAliveOn("def")
  // Cut at once, the end of the call would click.
  timers.set("quiet", 1500, () => {
    // The next call has begun.
    if (wanted) return
    for (const player of players.values()) {
      if (!player.srcObject) continue
      player.pause()
      player.srcObject = null
    }
    silence?.context.suspend().catch(ignore)
  })
}

export function onIosRouteChange(listener: (state: IosRouteState) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
