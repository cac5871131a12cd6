import type { IceServer } from "@contract/auth.ts"
import type { Description } from "@contract/calls.ts"
import { sleep } from "@/core/base/async.ts"
import type { SocketActions } from "@/core/chats/app-store.ts"
import { hasIosCallAudio } from "@/core/native/native.ts"
import { api } from "@/core/net/api.ts"
import { isIceServerList, readIceCache, writeIceCache } from "@/core/net/ice-cache.ts"
import { applyNoiseSuppression } from "../shared/noise-suppression.ts"

/** Safari and all of the iPhone. It gets no candidates in advance. */
export const IS_APPLE_WEBKIT =
  /iPhone|iPad|iPod/.test(globalThis.navigator?.userAgent ?? "") ||
  /Macintosh.*Version\/[\d.]+.*Safari/.test(globalThis.navigator?.userAgent ?? "")

const ICE_MS = 4000

/** Whoever answers first, the server's routes or its socket; else what is known from before. */
export async function fetchIceServers(
  fallback: IceServer[] | undefined,
  request?: SocketActions["request"],
): Promise<IceServer[] | undefined> {
  const usable = async (answer: Promise<{ ice_servers?: unknown }>) => {
    const { ice_servers: list } = await answer
    if (!isIceServerList(list)) throw new Error("no usable list")
    return list
  }
  const sources = [usable(api("/api/me/ice"))]
  if (request) sources.push(usable(request("ice:get", null, ICE_MS)))
  const winner = await Promise.race([Promise.any(sources).catch(() => null), sleep(ICE_MS).then(() => null)])
  if (!winner) return readIceCache() ?? fallback
  writeIceCache(winner)
  return winner
}

/** Ends with the gathering, after `maxMs`, or `relayMs` after the first way through a relay was found. */
export function waitIceGathering(pc: RTCPeerConnection, maxMs = 2500, relayMs = 400): Promise<void> {
  if (pc.iceGatheringState === "complete") return Promise.resolve()
  return new Promise((resolve) => {
    const listeners = new AbortController()
    const { signal } = listeners
    const timers = [setTimeout(done, maxMs)]
    function done() {
      for (const timer of timers) clearTimeout(timer)
      listeners.abort()
      resolve()
    }
    pc.addEventListener("icegatheringstatechange", () => pc.iceGatheringState === "complete" && done(), { signal })
    pc.addEventListener(
      "icecandidate",
      ({ candidate }) => {
        if (candidate?.candidate.includes(" typ relay ") && timers.length === 1) timers.push(setTimeout(done, relayMs))
      },
      { signal },
    )
  })
}

const kindOf = ({ receiver, sender }: RTCRtpTransceiver) => receiver?.track?.kind ?? sender?.track?.kind

/** The iPhone's own shell draws VP8 with less trouble. */
export function preferVp8(pc: RTCPeerConnection): void {
  if (!hasIosCallAudio() || !pc.getTransceivers) return
  try {
    const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? []
    const rank = ({ mimeType }: { mimeType: string }) => (/vp8/i.test(mimeType) ? 0 : /h264/i.test(mimeType) ? 1 : 2)
    if (!codecs.some((codec) => rank(codec) === 0)) return
    const preferred = [...codecs].sort((a, b) => rank(a) - rank(b))
    for (const transceiver of pc.getTransceivers()) {
      if ((kindOf(transceiver) ?? "video") !== "video") continue
      try {
        transceiver.setCodecPreferences(preferred)
      } catch {
        // It keeps its own order.
      }
    }
  } catch {
    // The call works with any codec.
  }
}

interface Stat {
  id: string
  type: string
  kind?: string
  [field: string]: unknown
}

type Sample = Map<string, number>

export const statsOf = (report: RTCStatsReport): Stat[] => [...(report as unknown as Map<string, Stat>).values()]

/** The pair of candidates by which the call goes. */
export const chosenPair = (stats: Stat[]) =>
  stats.find(({ type, nominated, state }) => type === "candidate-pair" && nominated && state === "succeeded")

/** One line about the link, and the sample that the next line is counted from. */
export function callStatsLine(report: RTCStatsReport, before: Sample, seconds: number): { line: string; next: Sample } {
  const stats = statsOf(report)
  const num = (stat: Stat, field: string) => Number(stat[field] ?? 0)
  const find = (type: string, kind: string) => stats.findLast((stat) => stat.type === type && stat.kind === kind)
  const next: Sample = new Map()

  const measure = (stat: Stat) => {
    const { id } = stat
    const now = { bytes: num(stat, stat.type === "outbound-rtp" ? "bytesSent" : "bytesReceived") }
    const [lost, got] = [num(stat, "packetsLost"), num(stat, "packetsReceived")]
    const codec = stats.find(({ id }) => id === stat.codecId)?.mimeType
    const was = before.get(id)
    const [lostBefore, gotBefore] = [before.get(`${id}:l`), before.get(`${id}:g`)]
    next.set(id, now.bytes).set(`${id}:l`, lost).set(`${id}:g`, got)
    const newlyLost = Math.max(0, lost - (lostBefore ?? 0))
    const all = newlyLost + Math.max(0, got - (gotBefore ?? 0))
    return {
      codec: String(codec ?? "").split("/")[1] || "?",
      rate: was === undefined ? "?" : Math.round(((now.bytes - was) * 8) / seconds / 1000),
      loss: lostBefore === undefined ? "?" : all && Math.round((100 * newlyLost) / all),
      size: `${num(stat, "frameWidth")}x${num(stat, "frameHeight")}@${Math.round(num(stat, "framesPerSecond"))}`,
      bytes: now.bytes,
    }
  }

  const rtt = chosenPair(stats)?.currentRoundTripTime
  const parts = [`rtt=${rtt === undefined ? "?" : Math.round(Number(rtt) * 1000)}`]
  const audioIn = find("inbound-rtp", "audio")
  if (audioIn) parts.push(`aIn=${measure(audioIn).loss}%`)
  const videoOut = find("outbound-rtp", "video")
  if (videoOut) {
    const { codec, size, rate, bytes } = measure(videoOut)
    const limit = videoOut.qualityLimitationReason
    if (bytes) parts.push(`vOut=${codec} ${size} ${rate}k${limit && limit !== "none" ? `(${limit})` : ""}`)
  }
  const videoIn = find("inbound-rtp", "video")
  if (videoIn) {
    const { codec, size, rate, loss, bytes } = measure(videoIn)
    if (bytes) parts.push(`vIn=${codec} ${size} ${rate}k ${loss}%`)
  }
  return { line: `q:${parts.join(" ")}`, next }
}

function isPermissionError(error: unknown): boolean {
  return /NotAllowed|PermissionDenied|Security/.test((error as Error | null)?.name ?? "")
}

export function mediaErrorText(error: unknown, fallback: string): string {
  const name = (error as Error | null)?.name ?? ""
  if (isPermissionError(error)) return "Нет доступа к микрофону или камере — разрешите его в настройках"
  if (/NotFound|DevicesNotFound|Overconstrained/.test(name)) return "Не найден микрофон или камера"
  if (/NotReadable|TrackStart|Abort/.test(name)) return "Микрофон или камера заняты другим приложением"
  return fallback
}

const SIZE = { width: { ideal: 1280 }, height: { ideal: 720 } }
const getMedia = (constraints: MediaStreamConstraints) => navigator.mediaDevices.getUserMedia(constraints)

/**
 * The camera with this id, while it is there, else the one at the front. Some phones refuse the size: in the iPhone's
 * shell the facing alone is asked for then.
 */
async function openFront(audio: MediaTrackConstraints | false, deviceId?: string): Promise<MediaStream> {
  // As a mere wish it would count less than the size.
  const same = deviceId && getMedia({ audio, video: { deviceId: { exact: deviceId }, ...SIZE } }).catch(() => null)
  try {
    return (await same) || (await getMedia({ audio, video: { facingMode: "user", ...SIZE } }))
  } catch (error) {
    if (!hasIosCallAudio() || isPermissionError(error)) throw error
    return getMedia({ audio, video: { facingMode: "user" } })
  }
}

const MICROPHONE = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }

/** There is none, or another app holds it. */
const isAway = (error: unknown) =>
  /^(Devices)?NotFound|NotReadable|TrackStart|Abort/.test((error as Error | null)?.name ?? "")

/** The microphone, and for a call with pictures the camera, if it can be had. */
export async function getCallMedia(video: boolean, deviceId?: string): Promise<MediaStream> {
  const openVoice = () => getMedia({ audio: MICROPHONE, video: false })
  if (!video) return applyNoiseSuppression(await openVoice())
  const stream = await openFront(MICROPHONE, deviceId).catch((error) => {
    if (isAway(error)) return openVoice()
    throw error
  })
  return applyNoiseSuppression(stream)
}

export const openCamera = async (deviceId?: string): Promise<MediaStreamTrack> =>
  (await openFront(false, deviceId)).getVideoTracks()[0]!

export function facingOf(track: MediaStreamTrack): "user" | "environment" {
  const { facingMode } = track.getSettings()
  if (facingMode === "user" || facingMode === "environment") return facingMode
  return /back|rear|environment/i.test(track.label) ? "environment" : "user"
}

async function listCameras(): Promise<MediaDeviceInfo[]> {
  try {
    return (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === "videoinput")
  } catch {
    return []
  }
}

export const countCameras = async (): Promise<number> => (await listCameras()).length

/** Stops this camera and opens the one that looks the other way, or the next one. */
export async function flipCamera(track: MediaStreamTrack): Promise<MediaStreamTrack> {
  const facing = facingOf(track)
  const { deviceId } = track.getSettings()
  const cameras = await listCameras()
  track.stop()

  const open = async (video: MediaTrackConstraints) => (await getMedia({ audio: false, video })).getVideoTracks()[0]!
  const other = async () => {
    const opposite = await open({ facingMode: { exact: facing === "user" ? "environment" : "user" }, ...SIZE })
    if (!deviceId || opposite.getSettings().deviceId !== deviceId) return opposite
    opposite.stop()
    return null
  }
  const following = async () => {
    if (cameras.length < 2) return null
    const next = cameras[(cameras.findIndex((camera) => camera.deviceId === deviceId) + 1) % cameras.length]!
    return open({ deviceId: { exact: next.deviceId }, ...SIZE })
  }
  return (
    (await other().catch(() => null)) ??
    (await following().catch(() => null)) ??
    (await open(deviceId ? { deviceId: { exact: deviceId } } : { facingMode: facing }))
  )
}

export const senderOf = (pc: RTCPeerConnection | null, kind: "audio" | "video"): RTCRtpSender | null =>
  pc?.getSenders().find(({ track }) => track?.kind === kind) ?? null

export function videoTransceiver(pc: RTCPeerConnection | null): RTCRtpTransceiver | null {
  const isVideo = (transceiver: RTCRtpTransceiver) => {
    const { currentDirection, direction, mid } = transceiver
    if (currentDirection === "stopped" || direction === "stopped") return false
    return (kindOf(transceiver) ?? (/video/i.test(mid ?? "") ? "video" : "")) === "video"
  }
  return pc?.getTransceivers().find(isVideo) ?? null
}

/** An offer with a place for pictures: without it the other side's could never be answered. */
export function reserveVideo(pc: RTCPeerConnection, direction: "sendrecv" | "recvonly", stream: MediaStream): void {
  if (!videoTransceiver(pc)) pc.addTransceiver("video", { direction, streams: [stream] })
}

/**
 * Sends this picture from now on; null: none. The browser asks for a new offer where one is needed. `told`: the other
 * side hears of the end in another way.
 */
export async function sendVideo(
  pc: RTCPeerConnection,
  track: MediaStreamTrack | null,
  stream: MediaStream,
  told = false,
): Promise<void> {
  const transceiver = videoTransceiver(pc)
  if (!transceiver) {
    if (track) pc.addTrack(track, stream)
    return
  }
  await transceiver.sender.replaceTrack(track)
  if (track) transceiver.sender.setStreams?.(stream)
  // Without a word the others would go on seeing the last picture.
  transceiver.direction = track || told ? "sendrecv" : "recvonly"
}

/**
 * Tells what comes in, whenever it is something else. After two offers at once Chromium calls a track muted though its
 * pictures arrive: only the directions tell the truth.
 */
export function watchReceived(pc: RTCPeerConnection, onStream: (stream: MediaStream) => void): void {
  let known = ""
  pc.addEventListener("signalingstatechange", () => {
    if (pc.signalingState !== "stable") return
    const tracks = pc
      .getTransceivers()
      .filter(({ currentDirection }) => currentDirection === "sendrecv" || currentDirection === "recvonly")
      .map(({ receiver }) => receiver.track)
    const ids = tracks.map(({ id }) => id).join()
    if (ids === known) return
    known = ids
    onStream(new MediaStream(tracks))
  })
}

/** New with every offer and answer, whatever candidates it names. */
export const versionOf = (description: Description | null) => /^o=.*$/m.exec(description?.sdp ?? "")?.[0]

/** Whether the other side takes a picture and may send one. */
export function hasSendrecvVideo(sdp: string | undefined): boolean {
  const video = (sdp ?? "").split(/\r?\n(?=m=)/).find((section) => section.startsWith("m=video"))
  return video !== undefined && !video.startsWith("m=video 0 ") && /^a=sendrecv\s*$/m.test(video)
}

/** Named timers: setting one again replaces it. */
export function createTimers() {
  const running = new Map<string, ReturnType<typeof setTimeout>>()
  const clear = (name: string) => {
    clearTimeout(running.get(name))
    running.delete(name)
  }
  return {
    set(name: string, ms: number, job: () => void) {
      clear(name)
      running.set(
        name,
        setTimeout(() => {
          running.delete(name)
          job()
        }, ms),
      )
    },
    clear,
    clearAll() {
      for (const name of [...running.keys()]) clear(name)
    },
  }
}
