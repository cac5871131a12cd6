/*
 * Joins two real peer links in the browser through direct function calls instead of the service,
 * and checks that a camera added by the callee reaches the caller although offers overlapped.
 * Offers are collected and delivered by hand, which lets the test choose their order; answers and
 * requests for an offer reach the caller at once.
 */
import type { Description } from "@contract/calls.ts"
import { expect, test, vi } from "vitest"
import { createCallDiag } from "../media/call-diag.ts"
import { reserveVideo } from "../media/call-media.ts"
import { createPeerLink, type PeerLink } from "./peer-link.ts"

test("a camera switched on while the connection is offered anew is seen", async () => {
  const offers: Description[] = []
  let isSeen = false
  const links: Record<"caller" | "callee", PeerLink> = { caller: makeLink("caller"), callee: makeLink("callee") }
  function makeLink(role: "caller" | "callee"): PeerLink {
    return createPeerLink({
      isCaller: role === "caller",
      diag: createCallDiag(role, 1),
      emit(_, data) {
        const { description, restart, tracks } = data as { description?: Description; restart?: true; tracks?: true }
        if (description?.type === "offer") offers.push(description)
        else if (description) void links.caller.applyDescription(description)
        else if (restart) links.caller.onAsked(tracks === true)
      },
      fetchServers: async () => [],
      onStream(stream) {
        if (role === "caller") isSeen = stream.getVideoTracks().length > 0
      },
      onAgreed() {},
      onConnected() {},
      onRoute() {},
      onLost() {},
      onRestart() {},
      onQuality() {},
      onFailed() {},
    })
  }
  const { caller, callee } = links
  const voice = new AudioContext().createMediaStreamDestination().stream
  const [from, to] = [caller.open([], true), callee.open([], true)]
  for (const link of [caller, callee]) link.addTracks(voice.getTracks(), voice)
  reserveVideo(from, "recvonly", voice)
  await from.setLocalDescription()
  await callee.applyOffer(to, from.localDescription!)
  await to.setLocalDescription()
  await caller.applyAnswer(to.localDescription!)

  // Both are on their way when the network returns: the second has taken the place of the first.
  const late: Description[] = []
  // Once connected again, nothing is offered by itself.
  for (const pc of [from, to]) Object.defineProperty(pc, "connectionState", { value: "connected" })
  for (const count of [1, 2]) {
    caller.onNetwork(true)
    // Distinct descriptions are counted, as an unanswered offer may be sent again unchanged. The
    // second round replaces the first offer while that is still unanswered.
    await vi.waitFor(() => expect(new Set(offers.map(({ sdp }) => sdp)).size).toBe(count))
    late.push(offers.at(-1)!)
  }
  offers.length = 0
  // The caller already holds its second offer, so this answer to the first one is taken for an
  // answer to the second.
  await callee.applyDescription(late[0]!)
  const canvas = document.createElement("canvas")
  canvas.getContext("2d")
  const answer = to.createAnswer.bind(to)
  const createAnswer = async () => {
    // Adds the camera after the offer was applied but before the answer exists, when the
    // signalling state is not stable and the link does not ask for an offer by itself.
    await callee.send("video", canvas.captureStream().getVideoTracks()[0]!, voice, false)
    return answer()
  }
  Object.assign(to, { createAnswer })
  await callee.applyDescription(late[1]!)
  await vi.waitFor(async () => {
    // Each attempt delivers what has been offered since the last one; the check fails and is
    // retried until the video track arrives.
    for (const offer of offers.splice(0)) await callee.applyDescription(offer)
    expect(isSeen).toBe(true)
  })
  for (const link of [caller, callee]) link.close()
})
