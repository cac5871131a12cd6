import type { IceServer } from "@contract/auth.ts"
import type { CallSignals, Candidate, Description } from "@contract/calls.ts"
import { runSerial } from "@/core/base/async.ts"
import { callEmoji } from "@/core/base/crypto.ts"
import { hasIosCallAudio } from "@/core/native/native.ts"
import type { CallDiag } from "../media/call-diag.ts"
import {
  callStatsLine,
  chosenPair,
  createTimers,
  IS_APPLE_WEBKIT,
  senderOf,
  sendVideo,
  statsOf,
  versionOf,
  waitIceGathering,
  watchReceived,
} from "../media/call-media.ts"

const MOST_RESTARTS = 3
const RESTART_PAUSE_MS = 3000
const CONNECT_MS = 15_000

export type TellPeer = <K extends keyof CallSignals>(event: K, data?: Omit<CallSignals[K], "to_user_id">) => void

interface PeerLinkHost {
  isCaller: boolean
  diag: CallDiag
  emit: TellPeer
  fetchServers(): Promise<IceServer[] | undefined>
  onStream(stream: MediaStream): void
  /** An offer and its answer have passed: whatever was said before may have been lost with the last connection. */
  onAgreed(): void
  onConnected(emoji: string[] | null): void
  onRoute(route: "relay" | "direct"): void
  onLost(): void
  /** It connects anew: what is said about that needs the service. */
  onRestart(): void
  onQuality(weak: boolean, weakLong: boolean): void
  /** Every try to connect is spent. */
  onFailed(): void
}

const configOf = (iceServers: IceServer[] | undefined): RTCConfiguration => ({
  iceServers: (iceServers ?? []) as RTCIceServer[],
  iceCandidatePoolSize: IS_APPLE_WEBKIT ? 0 : 4,
  bundlePolicy: "max-bundle",
  // Nobody learns the other's address.
  iceTransportPolicy: "relay",
})

/** A connection made while the call still rings: its ways through the relay are known at the answer. */
export function prewarmPeer(servers: IceServer[]): RTCPeerConnection | null {
  if (IS_APPLE_WEBKIT) return null
  try {
    return new RTCPeerConnection(configOf(servers))
  } catch {
    return null
  }
}

/** Asked after an await, when it may be another one. */
const stateOf = (pc: RTCPeerConnection): RTCSignalingState => pc.signalingState

const report = (what: string) => (error: unknown) => console.warn(`[call] ${what}`, error)

/**
 * The connection of a call between two: makes it, keeps it alive and tells how it is. Only the caller makes offers, the
 * other side asks for them: a Chromium that takes an offer back may never hear or see anybody again.
 */
export function createPeerLink(host: PeerLinkHost) {
  const { diag, isCaller } = host
  const timers = createTimers()
  let pc: RTCPeerConnection | null = null
  const pending: Candidate[] = []
  /** One offer or answer after the other: an offer sent before the last answer would be lost. */
  const inTurn = runSerial()
  let restarts = 0
  let restartedAt = 0
  let isRestarting = false
  let isClosed = false
  /** An offer may come twice, and its second answer must not pass for that of the next one. */
  let lastOffer: { version?: string; answer: Description } | null = null
  let lastAnswer: string | undefined

  /** Past its end, or replaced. */
  const isOld = (connection: RTCPeerConnection) => isClosed || pc !== connection
  const isConnected = () => pc?.connectionState === "connected"

  const connected = (connection: RTCPeerConnection) => {
    timers.clear("connect")
    restarts = 0
    host.onConnected(callEmoji(connection.localDescription?.sdp, connection.remoteDescription?.sdp))
  }

  async function readPair(connection: RTCPeerConnection) {
    const stats = statsOf(await connection.getStats())
    const named = stats.find(({ type }) => type === "transport")?.selectedCandidatePairId
    const pair = stats.find(({ id }) => id === named) ?? chosenPair(stats)
    const local = stats.find(({ id }) => id === pair?.localCandidateId)
    const far = stats.find(({ id }) => id === pair?.remoteCandidateId)
    if (!pair || !local || !far) return
    const ways = [local.relayProtocol ?? local.protocol, local.url ?? local.address ?? ""]
    const rtt = pair.currentRoundTripTime ?? "?"
    diag.pair = `${local.candidateType}/${ways.join(" ")} <-> ${far.candidateType}/${far.protocol} rtt=${rtt}`
    if (!isOld(connection)) host.onRoute([local, far].some((end) => end.candidateType === "relay") ? "relay" : "direct")
  }

  function watch(connection: RTCPeerConnection) {
    connection.onicecandidate = ({ candidate, url }: RTCPeerConnectionIceEvent & { url?: string | null }) => {
      if (isOld(connection)) return
      if (!candidate) return diag.log("gathered")
      diag.count("local", candidate.candidate)
      const from = url ?? (candidate as { url?: string | null }).url
      if (from && candidate.candidate.includes(" typ relay ")) diag.relayWorked(from)
      host.emit("call:ice", { candidate: candidate.toJSON() })
    }
    // A track or a direction is new. The first offer is made when the call begins.
    connection.onnegotiationneeded = () => {
      if (isOld(connection) || !connection.remoteDescription || connection.signalingState !== "stable") return
      renegotiate(connection)
    }
    connection.onicecandidateerror = (event) => diag.iceError(event)
    connection.oniceconnectionstatechange = () => diag.log(`ice:${connection.iceConnectionState}`)
    watchReceived(connection, (stream) => !isOld(connection) && host.onStream(stream))
    connection.onsignalingstatechange = () => {
      if (!isOld(connection) && connection.signalingState === "stable") host.onAgreed()
    }
    connection.onconnectionstatechange = () => {
      if (isOld(connection)) return
      const { connectionState: state } = connection
      diag.log(`pc:${state}`)
      timers.clear("disconnected")
      if (state === "connected") {
        diag.connected = true
        readPair(connection).catch(() => {})
        connected(connection)
        watchQuality()
      } else if (state === "disconnected") {
        host.onLost()
        timers.set("disconnected", 2500, () => void (!isConnected() && restart()))
      } else if (state === "failed") {
        if (restarts >= MOST_RESTARTS) return host.onFailed()
        host.onLost()
        void restart(true, true)
        armWatchdog()
      }
    }
  }

  function armWatchdog() {
    timers.set("connect", CONNECT_MS, () => {
      if (!pc) return
      if (isConnected()) return connected(pc)
      if (restarts >= MOST_RESTARTS) return host.onFailed()
      void restart(true, true)
      armWatchdog()
    })
  }

  /** `counted`: one of the few tries after a failure. */
  async function restart(atOnce = false, counted = false) {
    if (counted) restarts++
    const connection = pc
    if (
      !connection ||
      connection.signalingState === "closed" ||
      !connection.remoteDescription ||
      !connection.localDescription
    )
      return
    if (!atOnce && Date.now() - restartedAt < RESTART_PAUSE_MS) return
    restartedAt = Date.now()
    host.onRestart()
    if (!isCaller) {
      // The answer may have been lost on its way.
      if (!diag.connected) host.emit("call:accept", { answer: connection.localDescription })
      return host.emit("call:sdp", { restart: true })
    }
    isRestarting = true
    try {
      const iceServers = await host.fetchServers()
      if (isOld(connection)) return
      if (iceServers) {
        try {
          connection.setConfiguration({ ...connection.getConfiguration(), iceServers: iceServers as RTCIceServer[] })
        } catch {
          // The old ones may still do.
        }
      }
      connection.restartIce()
      await offer(connection, 2000)
    } catch (error) {
      report("ice restart")(error)
    } finally {
      isRestarting = false
    }
  }

  const offer = (connection: RTCPeerConnection, waitMs: number) =>
    inTurn(async () => {
      if (isOld(connection)) return
      // An unanswered one is sent again: it may be lost. A new way to connect takes its place.
      if (stateOf(connection) === "stable" || isRestarting)
        await connection.setLocalDescription(await connection.createOffer())
      await waitIceGathering(connection, waitMs)
      if (!isOld(connection)) host.emit("call:sdp", { description: connection.localDescription! })
    })

  function renegotiate(connection: RTCPeerConnection) {
    // In turn: it must not overtake an answer.
    const ask = async () => isOld(connection) || host.emit("call:sdp", { restart: true, tracks: true })
    void (isCaller ? offer(connection, 1500) : inTurn(ask)).catch(report("renegotiate"))
  }

  async function flushPending(connection: RTCPeerConnection) {
    for (const candidate of pending.splice(0))
      await connection.addIceCandidate(candidate as RTCIceCandidateInit).catch(() => {})
  }

  function watchQuality() {
    let bad = 0
    let good = 0
    let ticks = 0
    let weak = false
    let before: { lost: number; received: number } | null = null
    let sample: { at: number; values: Map<string, number> } | null = null
    let lines = 0
    const tick = async () => {
      const connection = pc
      if (isClosed || !connection) return
      timers.set("quality", 1000, () => void tick())
      const full = await connection.getStats().catch(() => null)
      if (!full || isOld(connection)) return
      ticks++
      if (hasIosCallAudio() && (ticks === 5 || ticks % 20 === 0) && lines < 6) {
        const now = Date.now()
        const { line, next } = callStatsLine(full, sample?.values ?? new Map(), sample ? (now - sample.at) / 1000 : 1)
        if (sample) {
          diag.log(line)
          lines++
        }
        sample = { at: now, values: next }
      }
      const stats = statsOf(full)
      const rtt = Number(chosenPair(stats)?.currentRoundTripTime ?? 0)
      const sound = stats.filter(({ type, kind }) => type === "inbound-rtp" && kind === "audio")
      const sum = (field: string) => sound.reduce((all, stat) => all + Number(stat[field] ?? 0), 0)
      const now = { lost: sum("packetsLost"), received: sum("packetsReceived") }
      const lost = before ? now.lost - before.lost : 0
      const all = before ? lost + now.received - before.received : 0
      before = now
      if (rtt > 0.5 || (all > 0 && lost / all > 0.08)) [bad, good] = [bad + 1, 0]
      else [bad, good] = [0, good + 1]
      weak = weak ? good < 3 : bad >= 3
      host.onQuality(weak, weak && bad >= 10)
    }
    timers.set("quality", 1000, () => void tick())
  }

  return {
    /** Null while there is no connection. */
    pc: () => pc,
    restarts: () => restarts,
    /** Takes `warm` over, or makes a connection with these servers. */
    open(servers: IceServer[] | undefined, relayOnly: boolean, warm: RTCPeerConnection | null = null) {
      diag.servers = (servers ?? []).flatMap(({ urls }) => urls).length
      diag.relayOnly = relayOnly
      if (warm) diag.log("warm")
      pc = warm ?? new RTCPeerConnection(configOf(servers))
      watch(pc)
      return pc
    },
    addTracks(tracks: MediaStreamTrack[], stream: MediaStream) {
      for (const track of tracks) pc?.addTrack(track, stream)
    },
    armWatchdog,
    /**
     * The other side wants an offer: for its `tracks`, or to connect anew. Both notice a lost network: an offer that is
     * on its way must not be replaced.
     */
    onAsked(tracks: boolean) {
      if (tracks) return pc ? renegotiate(pc) : undefined
      const isSent = pc?.signalingState === "have-local-offer" && Date.now() - restartedAt < RESTART_PAUSE_MS
      if (!isRestarting && !isSent) void restart(true)
    },

    async applyOffer(connection: RTCPeerConnection, description: Description) {
      diag.countSdp("remote", description.sdp)
      await connection.setRemoteDescription(description as RTCSessionDescriptionInit)
      await flushPending(connection)
    },
    /** True when it was the one that was waited for. */
    applyAnswer: (answer: Description) =>
      inTurn(async () => {
        const connection = pc
        if (connection?.signalingState !== "have-local-offer" || versionOf(answer) === lastAnswer) return false
        lastAnswer = versionOf(answer)
        diag.countSdp("remote", answer.sdp)
        await connection.setRemoteDescription(answer as RTCSessionDescriptionInit)
        await flushPending(connection)
        return !isOld(connection)
      }),
    /** An offer or answer during the call. */
    applyDescription: (description: Description) =>
      inTurn(async () => {
        const connection = pc
        if (!connection) return
        const isOffer = description.type === "offer"
        const version = versionOf(description)
        if (!isOffer && version === lastAnswer) return
        // Both have offered, as older versions do: the caller's counts.
        if (isOffer && connection.signalingState !== "stable") return
        if (isOffer && lastOffer?.version === version) {
          host.emit("call:sdp", { description: lastOffer!.answer })
          // What has changed here since that answer needs another offer.
          return host.emit("call:sdp", { restart: true, tracks: true })
        }
        if (!isOffer) lastAnswer = version
        // The answer to an offer that was replaced has passed for this one, which may tell of another camera.
        if (!isOffer && connection.signalingState !== "have-local-offer") return renegotiate(connection)
        diag.log(`sdp:${description.type}`)
        diag.countSdp("remote", description.sdp)
        await connection.setRemoteDescription(description as RTCSessionDescriptionInit)
        await flushPending(connection)
        if (isOffer) {
          await connection.setLocalDescription(await connection.createAnswer())
          await waitIceGathering(connection, 2000)
          if (isOld(connection)) return
          lastOffer = { version, answer: connection.localDescription! }
          host.emit("call:sdp", { description: lastOffer.answer })
        }
        armWatchdog()
      }),
    async addCandidate(candidate: Candidate) {
      diag.count("remote", candidate)
      if (pc?.remoteDescription) await pc.addIceCandidate(candidate as RTCIceCandidateInit).catch(() => {})
      else pending.push(candidate)
    },

    /** `told`: the other side is told of the picture's end in another way than by an offer. */
    async send(kind: "audio" | "video", track: MediaStreamTrack | null, stream: MediaStream, told: boolean) {
      const connection = pc
      if (!connection) return
      if (kind === "audio") return senderOf(connection, "audio")?.replaceTrack(track)
      await sendVideo(connection, track, stream, told)
    },

    renegotiate: () => (pc?.remoteDescription ? renegotiate(pc) : undefined),
    /** The network is another one, or back. */
    onNetwork(forced = false) {
      if (pc?.remoteDescription && pc.signalingState !== "closed") void restart(forced)
    },
    isConnected,
    close() {
      isClosed = true
      timers.clearAll()
      pc?.close()
      pc = null
    },
  }
}

export type PeerLink = ReturnType<typeof createPeerLink>
