import type { IceServer } from "@contract/auth.ts"
import type { Candidate, Description } from "@contract/calls.ts"
import type { GroupSignal } from "@contract/group-calls.ts"
import { runSerial } from "@/core/base/async.ts"
import { newSendId } from "@/core/net/api.ts"
import {
  createTimers,
  preferVp8,
  reserveVideo,
  senderOf,
  sendVideo,
  statsOf,
  versionOf,
  waitIceGathering,
  watchReceived,
} from "../media/call-media.ts"
import type { GroupPeer } from "./group-state.ts"

const WATCH_MS = 8000
const RESTART_PAUSE_MS = 3000
const MOST_EARLY = 100
const STALL_MS = 15_000
const STALL_PAUSE_MS = 30_000

interface MeshHost {
  myId: number
  stream: MediaStream
  /** What goes out now. */
  tracks(): MediaStreamTrack[]
  isSharing(): boolean
  servers: IceServer[] | undefined
  fetchServers(known: IceServer[] | undefined): Promise<IceServer[] | undefined>
  send(userId: number, data: GroupSignal): void
  /** It connects anew: what is said about that needs the service. */
  onLost(): void
  /** The person's tile; null takes it away. */
  show(userId: number, patch: Partial<GroupPeer> | null): void
  isActive(): boolean
}

interface PeerLink {
  pc: RTCPeerConnection
  /**
   * Of two first offers at once, the polite side takes its own back. From then on whoever made the first one is polite,
   * and asks the other side for offers: a Chromium that takes a later one back may never hear or see anybody again.
   */
  polite: boolean
  session: string
  peerSession: string | null
  /** One offer or answer after the other: an offer sent before the last answer would be lost. */
  inTurn: ReturnType<typeof runSerial>
  /** An offer waits for its turn or is being made. */
  makingOffer: boolean
  /** It has been connected. */
  isMet: boolean
  /** Checks that found no connection since the last one that did. */
  attempts: number
  restartedAt: number
  created: number
  timers: ReturnType<typeof createTimers>
  stall: { bytes: number; since: number; restartedAt: number } | null
}

const fingerprintOf = (sdp: string | undefined) => /^a=fingerprint:\S+ (\S+)/m.exec(sdp ?? "")?.[1]?.toUpperCase()
/** From a page that was loaded anew. */
const isAnother = (pc: RTCPeerConnection, { sdp }: Description) => {
  const [old, next] = [fingerprintOf(pc.remoteDescription?.sdp), fingerprintOf(sdp)]
  return Boolean(next && pc.remoteDescription && next !== old)
}
const stateOf = (pc: RTCPeerConnection): RTCSignalingState => pc.signalingState
const report = (what: string) => (error: unknown) => console.warn(`[group call] ${what}`, error)
const isBroken = (error: unknown) => ["InvalidAccessError", "OperationError"].includes((error as Error).name)

/** A group call without a server in between: everybody has a connection to everybody. */
export function createMesh(host: MeshHost) {
  const links = new Map<number, PeerLink>()
  /** Candidates that came before the offer they belong to. */
  const early = new Map<number, { candidate: Candidate; session?: string }[]>()
  const rebuiltAt = new Map<number, number>()
  let { servers } = host
  let isClosed = false

  const isOld = (id: number, link: PeerLink) => links.get(id) !== link

  function ensureLink(id: number, user?: GroupPeer["user"]): PeerLink {
    const known = links.get(id)
    if (known) return known
    const pc = new RTCPeerConnection({
      iceServers: (servers ?? []) as RTCIceServer[],
      iceCandidatePoolSize: 2,
      bundlePolicy: "max-bundle",
      iceTransportPolicy: "relay",
    })
    const link: PeerLink = {
      pc,
      polite: host.myId > id,
      session: newSendId(),
      peerSession: null,
      inTurn: runSerial(),
      makingOffer: false,
      isMet: false,
      attempts: 0,
      restartedAt: 0,
      created: Date.now(),
      timers: createTimers(),
      stall: null,
    }
    links.set(id, link)
    for (const track of host.tracks()) pc.addTrack(track, host.stream)

    pc.onicecandidate = ({ candidate }) => {
      if (candidate && !isOld(id, link)) host.send(id, { candidate: candidate.toJSON(), session: link.session })
    }
    // A track is new after the first exchange.
    pc.onnegotiationneeded = () => {
      if (!isOld(id, link) && pc.remoteDescription && stateOf(pc) === "stable") renegotiate(id, link)
    }
    watchReceived(pc, (stream) => !isOld(id, link) && host.show(id, { stream }))
    pc.onsignalingstatechange = () => {
      // Said before, it may have been lost with the last connection.
      if (!isOld(id, link) && stateOf(pc) === "stable") host.send(id, { media: { screen: host.isSharing() } })
    }
    pc.onconnectionstatechange = () => {
      if (isOld(id, link)) return
      link.timers.clear("disconnected")
      const { connectionState: state } = pc
      if (state === "connected") {
        link.attempts = 0
        link.isMet = true
        link.timers.clear("watch")
        host.show(id, { reconnecting: false })
      } else if (state === "disconnected") {
        host.onLost()
        host.show(id, { reconnecting: true })
        const again = () => void (pc.connectionState !== "connected" && restartLink(id))
        link.timers.set("disconnected", 2500, again)
        armWatchdog(id, link)
      } else if (state === "failed") {
        host.show(id, { reconnecting: true })
        void restartLink(id, true)
        armWatchdog(id, link)
      }
    }
    host.show(id, { ...(user && { user }), stream: null })
    armWatchdog(id, link)
    return link
  }

  function offerLink(id: number, link: PeerLink, iceRestart = false): Promise<void> {
    const { pc } = link
    link.makingOffer = true
    return link.inTurn(async () => {
      try {
        if (isOld(id, link)) return
        // The answer to the last one went lost with the connection: this one takes its place.
        const isLost = iceRestart && stateOf(pc) === "have-local-offer"
        // What the last one doesn't have yet comes with its answer, or with the browser's next question.
        if (stateOf(pc) !== "stable" && !isLost) return
        // Whoever made the first offer can't make the next one: a camera that is switched on later needs its place.
        reserveVideo(pc, "recvonly", host.stream)
        preferVp8(pc)
        await pc.setLocalDescription(await pc.createOffer({ iceRestart }))
        await waitIceGathering(pc, 2000)
        if (isOld(id, link)) return
        sendLocal(id, link)
        armWatchdog(id, link)
      } catch (error) {
        report("offer")(error)
        if (isBroken(error) && !isOld(id, link)) rebuildLink(id)
      } finally {
        link.makingOffer = false
      }
    })
  }

  function renegotiate(id: number, link: PeerLink) {
    if (!link.polite) return void offerLink(id, link)
    // In turn: it must not overtake an answer.
    void link.inTurn(async () => isOld(id, link) || host.send(id, { restart: true, tracks: true }))
  }

  const sendDescription = (id: number, link: PeerLink, { type, sdp }: RTCSessionDescription) => {
    const { session, peerSession } = link
    host.send(id, { sdp: { type, sdp }, session, ...(type === "answer" && { for: peerSession ?? undefined }) })
  }
  const sendLocal = (id: number, link: PeerLink) => sendDescription(id, link, link.pc.localDescription!)

  function connectLink(id: number, user?: GroupPeer["user"]) {
    void offerLink(id, ensureLink(id, user))
  }

  async function restartLink(id: number, force = false): Promise<void> {
    const link = links.get(id)
    if (!link || link.pc.connectionState === "closed") return
    const { pc } = link
    if (!pc.remoteDescription) {
      if (stateOf(pc) === "have-local-offer" && !link.makingOffer) sendLocal(id, link)
      else if (!link.makingOffer) host.send(id, { hello: true })
      return
    }
    if (!force && Date.now() - link.restartedAt < RESTART_PAUSE_MS) return
    link.restartedAt = Date.now()
    if (link.polite) return host.send(id, { restart: true })
    // Its first offer may still wait for an answer that was lost, and is repeated until then.
    const { currentLocalDescription: answer } = pc
    if (!link.isMet && answer?.type === "answer") sendDescription(id, link, answer)
    const fresh = await host.fetchServers(servers)
    if (isOld(id, link)) return
    if (fresh) {
      servers = fresh
      try {
        pc.setConfiguration({ ...pc.getConfiguration(), iceServers: fresh as RTCIceServer[] })
      } catch {
        // The old ones may still do.
      }
    }
    await offerLink(id, link, true)
  }

  function rebuildLink(id: number, force = false) {
    if (isClosed || !host.isActive() || (!force && Date.now() - (rebuiltAt.get(id) ?? 0) < RESTART_PAUSE_MS)) return
    rebuiltAt.set(id, Date.now())
    closeLink(id, { keepTile: true })
    if (host.myId < id) return connectLink(id)
    ensureLink(id)
    host.send(id, { hello: true })
  }

  function armWatchdog(id: number, link: PeerLink) {
    link.timers.set("watch", WATCH_MS + link.attempts * 3000, () => {
      if (isOld(id, link) || !host.isActive()) return
      if (link.pc.connectionState === "connected") {
        link.attempts = 0
        return
      }
      if (++link.attempts > 4) return rebuildLink(id, true)
      void restartLink(id, true)
      armWatchdog(id, link)
    })
  }

  function closeLink(id: number, { keepTile = false, keepIce = false } = {}) {
    const link = links.get(id)
    links.delete(id)
    link?.timers.clearAll()
    link?.pc.close()
    if (!keepIce) early.delete(id)
    host.show(id, keepTile ? { stream: null, reconnecting: true } : null)
  }

  const fits = (link: PeerLink, session: string | undefined) => !session || session === link.peerSession

  async function flushCandidates(id: number, link: PeerLink) {
    const waiting = early.get(id) ?? []
    early.set(
      id,
      waiting.filter(({ session }) => !fits(link, session)),
    )
    for (const { candidate, session } of waiting) if (fits(link, session)) await add(link, candidate)
  }
  const add = ({ pc }: PeerLink, candidate: Candidate) =>
    pc.addIceCandidate(candidate as RTCIceCandidateInit).catch(() => {})

  async function takeOffer(id: number, sdp: Description, session: string) {
    const before = links.get(id)
    if (before && isAnother(before.pc, sdp)) closeLink(id, { keepTile: true, keepIce: true })
    const link = ensureLink(id)
    await link.inTurn(() => answerOffer(id, link, sdp, session))
  }

  async function answerOffer(id: number, link: PeerLink, sdp: Description, session: string) {
    const { pc } = link
    // Both have offered: the polite side gives way.
    if (isOld(id, link) || (stateOf(pc) !== "stable" && !link.polite)) return
    if (stateOf(pc) === "have-local-offer") await pc.setLocalDescription({ type: "rollback" })
    if (!pc.remoteDescription) link.polite = false
    await pc.setRemoteDescription(sdp as RTCSessionDescriptionInit)
    link.peerSession = session
    await flushCandidates(id, link)
    preferVp8(pc)
    await pc.setLocalDescription(await pc.createAnswer())
    await waitIceGathering(pc, 2000)
    if (isOld(id, link)) return
    sendLocal(id, link)
    armWatchdog(id, link)
  }

  async function takeAnswer(id: number, sdp: Description, session: string, to: string | undefined) {
    const link = links.get(id)
    await link?.inTurn(async () => {
      if (isOld(id, link) || (to && to !== link.session)) return
      if (versionOf(sdp) === versionOf(link.pc.currentRemoteDescription)) return
      // The answer to an offer that was replaced has passed for this one, which may tell of another camera.
      if (stateOf(link.pc) !== "have-local-offer") return renegotiate(id, link)
      if (isAnother(link.pc, sdp)) return rebuildLink(id, true)
      if (!link.pc.remoteDescription) link.polite = true
      await link.pc.setRemoteDescription(sdp as RTCSessionDescriptionInit)
      link.peerSession = session
      await flushCandidates(id, link)
      armWatchdog(id, link)
    })
  }

  async function takeSignal(id: number, data: GroupSignal): Promise<void> {
    const { session, sdp, candidate } = data
    const link = links.get(id)
    if (data.hello) {
      const isFresh = link && Date.now() - link.created < 5000
      if (isFresh && link.makingOffer) return
      if (isFresh && stateOf(link.pc) === "have-local-offer") return sendLocal(id, link)
      closeLink(id, { keepTile: true })
      return connectLink(id)
    }
    if (data.restart) {
      if (!link) return connectLink(id)
      return data.tracks ? offerLink(id, link) : restartLink(id, true)
    }
    if (data.media) return host.show(id, { screen: data.media.screen })
    try {
      if (sdp?.type === "offer") await takeOffer(id, sdp, session ?? "legacy")
      else if (sdp) await takeAnswer(id, sdp, session ?? "legacy", data.for)
      else if (candidate) {
        const to = link ?? ensureLink(id)
        if (to.pc.remoteDescription && fits(to, session)) return void (await add(to, candidate))
        early.set(id, [...(early.get(id) ?? []), { candidate, session }].slice(-MOST_EARLY))
      }
    } catch (error) {
      report("signal")(error)
      if (isBroken(error)) rebuildLink(id)
    }
  }

  /** Connected, and yet nothing comes. */
  const stallTimer = setInterval(async () => {
    if (!host.isActive()) return
    for (const [id, link] of links) {
      if (link.pc.connectionState !== "connected") {
        link.stall = null
        continue
      }
      const stats = await link.pc.getStats().catch(() => null)
      if (!stats || isOld(id, link)) continue
      const bytes = statsOf(stats)
        .filter(({ type }) => type === "inbound-rtp")
        .reduce((sum, { bytesReceived }) => sum + Number(bytesReceived ?? 0), 0)
      const now = Date.now()
      const { stall } = link
      if (!stall || bytes > stall.bytes) {
        link.stall = { bytes, since: now, restartedAt: stall?.restartedAt ?? 0 }
      } else if (now - stall.since >= STALL_MS && now - stall.restartedAt >= STALL_PAUSE_MS) {
        console.warn("[group call] nothing comes from", id)
        link.stall = { bytes, since: now, restartedAt: now }
        void restartLink(id, true)
      }
    }
  }, 5000)

  return {
    ids: () => [...links.keys()],
    has: (id: number) => links.has(id),
    ensureLink,
    connectLink,
    restartLink,
    closeLink,
    takeSignal,
    async send(kind: "audio" | "video", track: MediaStreamTrack | null) {
      for (const { pc } of links.values()) {
        try {
          if (kind === "audio") await senderOf(pc, "audio")?.replaceTrack(track)
          else await sendVideo(pc, track, host.stream)
        } catch (error) {
          report("track")(error)
        }
      }
    },
    tellAll(data: GroupSignal) {
      for (const id of links.keys()) host.send(id, data)
    },
    close() {
      if (isClosed) return
      isClosed = true
      clearInterval(stallTimer)
      for (const id of [...links.keys()]) closeLink(id)
    },
  }
}

export type Mesh = ReturnType<typeof createMesh>
