/*
 * Carries a call between two from the button press until its offer or answer has been sent; later
 * events and the link's watchdog take it from there. Both directions open the microphone or
 * camera, build a connection on the Talk's link, wait for its ICE candidates and then send the
 * local description. The caller asks the service for permission first, while the callee probes the
 * socket as its media opens. Each run keeps its own Talk and compares it with the current one
 * after waiting, so a call that was ended meanwhile stops quietly instead of changing its
 * successor.
 */
import type { CallKind } from "@contract/calls.ts"
import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { hasIosCallAudio } from "@/core/native/native.ts"
import {
  fetchIceServers,
  getCallMedia,
  mediaErrorText,
  preferVp8,
  reserveVideo,
  videoTransceiver,
  waitIceGathering,
} from "../media/call-media.ts"
import { prepareIosCallAudio } from "../media/ios-route.ts"
import { hasNativeRoute } from "../media/native-audio.ts"
import type { CurrentCall, Talk } from "./current-call.ts"
import type { OwnMedia } from "./own-media.ts"
import { probeSignalling } from "./signalling.ts"

const REINVITE_MS = 6000
/**
 * How long what was prepared during ringing may serve the answer. Picked up after 3 minutes,
 * 180,000 is below 1,200,000 and the warm connection is used; after 25 minutes it is closed and
 * servers are fetched anew.
 */
const WARM_MS = 20 * 60_000

/** From a press to the offer that rings there, and from a ring to the answer. */
export function createConnecting(app: AppStore, current: CurrentCall, media: OwnMedia) {
  const { request } = app.getState()
  const { view, update, isOn, send } = current
  const probe = (mine: Talk) => probeSignalling(request, mine.diag.log)
  // Null means that the request itself failed. startCall keeps this apart from a reply with `ok:
  // false`: the first leads to a probe, the second to a refusal.
  const check = (peer: User, kind: CallKind) =>
    request("call:check", { to_user_id: peer.id, call_type: kind }, 2500).catch(() => null)

  async function startCall({ id: chat_id, peer }: Pick<Chat, "id" | "peer">, call_type: CallKind): Promise<void> {
    if (!peer) return
    if (current.talk()) throw new Error("Звонок уже идёт")
    const speaker = hasNativeRoute() ? call_type === "video" : undefined
    const mine = current.begin(peer, true, { status: "connecting", call_type, chat_id, speaker })
    const offline = new Error("Нет соединения с сервером — проверьте сеть и попробуйте ещё раз")
    prepareIosCallAudio()
    try {
      let allowed = await check(peer, call_type)
      if (!isOn(mine)) return
      if (!allowed) {
        const alive = await probe(mine)
        if (!isOn(mine)) return
        if (!alive) throw offline
        // Only a connection that came back is worth a second question. With any other living one
        // `allowed` stays null, and the call goes on without relay, since only an explicit `ok:
        // false` stops it.
        if (alive === "back") allowed = await check(peer, call_type)
        if (!isOn(mine)) return
      }
      if (allowed?.ok === false) return current.deny(allowed)
      const relay = allowed?.relay === true
      const capture = await media.take(mine, getCallMedia(call_type === "video"))
      if (!capture) return
      if (relay) update({ relay })
      const servers = await fetchIceServers(app.getState().iceServers, request)
      if (!isOn(mine)) return
      const pc = mine.link.open(servers, relay)
      mine.link.addTracks(capture.tracks(), capture.stream)
      try {
        // A voice call offers video both ways from the start: whether the answer agrees decides
        // `canVideo`, and so whether a camera can be added later.
        reserveVideo(pc, call_type === "audio" ? "sendrecv" : "recvonly", capture.stream)
      } catch (error) {
        if (!hasIosCallAudio()) throw error
      }
      preferVp8(pc)
      await pc.setLocalDescription(await pc.createOffer())
      if (!isOn(mine)) return
      update({ status: "ringing-out" })
      await waitIceGathering(pc)
      if (isOn(mine)) sendInvite(mine, pc.localDescription!)
    } catch (error) {
      if (!isOn(mine)) return
      // The call is ended before the error is thrown, so the caller of this function only has to
      // show the text.
      current.end(error === offline ? "offline" : "media")
      if (error === offline) throw offline
      throw new Error(mediaErrorText(error, "Не удалось позвонить — попробуйте ещё раз"))
    }
  }

  function sendInvite(mine: Talk, { type, sdp }: RTCSessionDescription) {
    const { chat_id, call_type } = view().call!
    // Sent again, it is the same to the letter: by that the others know it is no new call.
    const invite = () => send("call:invite", { chat_id, call_type, offer: { type, sdp } })
    invite()
    current.timers.set("reinvite", REINVITE_MS, async () => {
      // Either log entry comes from "call:ringing", which proves that the invitation reached the
      // service; a repeat is needed only without it.
      if (!isOn(mine) || mine.answered || mine.diag.has("peer-online", "peer-offline")) return
      mine.diag.log("reinvite")
      await probe(mine)
      if (isOn(mine) && !mine.answered) invite()
    })
  }

  async function acceptCall(): Promise<void> {
    const { call } = view()
    const mine = current.talk()
    if (!mine || call?.status !== "ringing-in" || !call.offer) return
    // Pressed once more, it would answer twice, and never connect.
    update({ status: "connecting" })
    prepareIosCallAudio()
    try {
      const opening = mine.capture ? Promise.resolve(mine.capture.stream) : getCallMedia(call.call_type === "video")
      // A dead socket comes back first: without it the answer would wait.
      const probing = probe(mine)
      const capture = await media.take(mine, opening)
      await probing
      if (!capture || !isOn(mine)) return
      const { link, warm } = mine
      const isWarm = warm !== null && Date.now() - warm.at < WARM_MS
      const servers = isWarm ? warm.servers : await fetchIceServers(app.getState().iceServers, request)
      if (!isOn(mine)) return
      if (!isWarm) warm?.pc?.close()
      // From here the link owns the warm connection and closes it. Left in place, it would be
      // closed by the release as well.
      mine.warm = null
      const pc = link.open(servers, call.relay === true, isWarm ? warm.pc : null)
      link.addTracks(capture.tracks(), capture.stream)
      await link.applyOffer(pc, view().call?.offer ?? call.offer)
      // Stays null in a video call, or when the offer has no video line. Otherwise the direction
      // must be set before the answer is created, as the answer states it.
      const transceiver = call.call_type === "audio" ? videoTransceiver(pc) : null
      if (transceiver) {
        transceiver.direction = "sendrecv"
        transceiver.sender.setStreams?.(capture.stream)
      }
      preferVp8(pc)
      await pc.setLocalDescription(await pc.createAnswer())
      if (!isOn(mine)) return
      update({ canVideo: transceiver !== null })
      await waitIceGathering(pc, 1500, 150)
      if (!isOn(mine)) return
      // Set before sending: a hangup from now on says "call:hangup" and no longer "call:reject".
      mine.answered = true
      send("call:accept", { answer: pc.localDescription! })
      link.armWatchdog()
    } catch (error) {
      if (!isOn(mine)) return
      current.refuse()
      // In the call screen: over the app lock nothing else is seen.
      current.showFailure(mine, "remote", mediaErrorText(error, "Не удалось принять звонок — попробуйте ещё раз"))
    }
  }

  return { startCall, acceptCall }
}
