/*
 * Mounts CallHost for one signed-in user, Anna, in a real browser page and checks how calls ring,
 * wait, move and end. A small store takes the place of the server: `open` builds it, `hear` plays
 * an event into the handlers the app registered, and `told` gathers the names of the events the
 * app emits. Media is replaced too, so the microphone is a synthetic stream and new peer
 * connections land in `connections`, which `beforeEach` has to set up before `open` runs. Tests
 * then drive calls through `talkTo`, `isCalledBy` and window events, and poll because most answers
 * come asynchronously.
 */
import type { CallInvite, CallKind } from "@contract/calls.ts"
import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import { listen, raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { makeVoice } from "../../../../tests/harness/media.ts"
import { createCallHandle } from "../shared/call-handle.ts"
import { setNoiseSuppression } from "../shared/noise-suppression.ts"
import { CallHost } from "./call-host.tsx"

/**
 * Only these three fields exist at run time; the cast hides that the rest of User is absent.
 */
const someone = (id: number, display_name: string) => ({ id, username: `u${id}`, display_name }) as User
const [anna, boris, vera] = [someone(1, "Анна"), someone(2, "Борис"), someone(3, "Вера")]
/**
 * A direct chat has the peer's id as its own, which is why `isCalledBy` can send the caller's id
 * as `chat_id`.
 */
const chatOf = (peer: User) => ({ id: peer.id, type: "direct", peer }) as Chat

/**
 * The last argument tells whether it rings: `undefined` (no call since the clear) and 0 (stop)
 * both count as silence, and any other pattern counts as ringing.
 */
const vibrate = vi.spyOn(navigator, "vibrate").mockReturnValue(true)
/** Its sound begins and ends together with the vibration. */
const rings = () => ![undefined, 0].includes(vibrate.mock.lastCall?.[0] as 0 | undefined)
const connections: RTCPeerConnection[] = []
/**
 * An audio destination node gives a stream with one audio track, without a device or a permission
 * prompt.
 */
const openMicrophone = async () => new AudioContext().createMediaStreamDestination().stream
const getUserMedia = vi.spyOn(navigator.mediaDevices, "getUserMedia")

beforeEach(() => {
  // Clears the recorded calls but keeps the mocked return value.
  vibrate.mockClear()
  setNoiseSuppression(false)
  getUserMedia.mockImplementation(openMicrophone)
  // Emptied in place, because the class below and the tests hold this same array.
  connections.length = 0
  // Taken before the stub goes in. `unstubAllGlobals` puts the real class back after each test, so
  // the next one does not extend an earlier stub.
  const { RTCPeerConnection: Real } = window
  vi.stubGlobal(
    "RTCPeerConnection",
    class extends Real {
      constructor(config: RTCConfiguration) {
        super(config)
        connections.push(this)
      }
    },
  )
})
afterEach(() => {
  // The body outlives a test, so a lock class left on it would leak into the next one.
  document.body.classList.remove("vm-locked")
  raise("vm:session-over")
  vi.unstubAllGlobals()
})

/** Anna's page, without a server: the test says what comes from there, and reads what was told. */
async function open() {
  const handlers = new Map<string, Set<(payload: unknown) => void>>()
  const told: string[] = []
  const app = createStore(() => ({
    user: anna,
    chats: [],
    iceServers: [],
    connected: true,
    // Keeps the name and drops the payload, so tests can check that an event was sent but not what
    // it carried.
    emit: (event: string) => void told.push(event),
    request: async () => ({ ok: true, ice_servers: [] }),
    on(event: string, handler: (payload: unknown) => void) {
      // `Set.add` returns the set, so one expression creates it when needed, adds the handler and
      // stores it.
      handlers.set(event, (handlers.get(event) ?? new Set()).add(handler))
      return () => void handlers.get(event)?.delete(handler)
    },
  })) as unknown as AppStore
  const hear = (event: string, payload: object) => {
    // Handlers run synchronously. That is why a test may check `rings()` right after `isCalledBy`,
    // with no polling.
    for (const handler of handlers.get(event) ?? []) handler(payload)
  }
  const handle = createCallHandle(app.getState().on, () => {})
  await render(
    <AppContext value={app}>
      <ToastProvider>
        <CallHost handle={handle} me={anna} />
      </ToastProvider>
    </AppContext>,
  )
  // A real offer with an audio section, so that an answering connection can parse it. This
  // connection also lands in `connections`, but it sends no track.
  const { sdp } = await new RTCPeerConnection().createOffer({ offerToReceiveAudio: true })
  return {
    handle,
    told,
    hear,
    // Waits for the invite to be sent, then takes the newest connection, since the one that made
    // the offer in `open` comes before it.
    async talkTo(peer: User) {
      handle.startCall(chatOf(peer), "audio")
      await expect.poll(() => told).toContain("call:invite")
      const connection = connections.at(-1)!
      // `connectionState` is a getter on the prototype; an own property shadows it, so listeners
      // of the event below read "connected" although no network link exists.
      Object.defineProperty(connection, "connectionState", { value: "connected" })
      connection.dispatchEvent(new Event("connectionstatechange"))
    },
    isCalledBy(from_user: User, call_type: CallKind = "audio") {
      const invite: CallInvite = { from_user, chat_id: from_user.id, call_type, offer: { type: "offer", sdp } }
      hear("call:incoming", invite)
    },
  }
}
const waiting = page.getByText("Звонит · вы сейчас разговариваете")

test("who waits is seen over the app lock too, and rings aloud once the call is over", async () => {
  const { talkTo, isCalledBy, hear } = await open()
  await talkTo(boris)
  document.body.classList.add("vm-locked")
  isCalledBy(vera)
  await expect.element(waiting).toBeVisible()
  expect(rings()).toBe(false)
  // Boris leaves, so Vera's waiting call becomes an ordinary incoming one and may ring aloud.
  hear("call:hangup", { from_user: boris })
  await expect.element(page.getByText("Входящий звонок")).toBeVisible()
  expect(rings()).toBe(true)
})

test("a video call that comes in opens no camera in a tab that nobody sees", async () => {
  const { isCalledBy } = await open()
  // Forgets earlier requests, so that the final count of 1 belongs to this call alone.
  getUserMedia.mockClear()
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  isCalledBy(vera, "video")
  expect(rings()).toBe(true)
  expect(getUserMedia).not.toHaveBeenCalled()
  hidden.mockRestore()
  // Restoring the getter notifies nobody, so the event has to be sent by hand for the page to
  // learn that it is visible again.
  document.dispatchEvent(new Event("visibilitychange"))
  await expect.poll(() => getUserMedia.mock.calls.length).toBe(1)
})

test("who waits goes on waiting while the call takes in a third person, and answered ends it", async () => {
  const { talkTo, isCalledBy, hear, told } = await open()
  await talkTo(boris)
  isCalledBy(vera)
  // The call with Boris turns into a group call in chat -5, while Vera's invite has to survive the
  // change.
  hear("call:moved", { from_user: boris, chat_id: -5, call_type: "audio" })
  await expect.poll(() => told).toContain("gcall:start")
  await expect.element(waiting).toBeVisible()
  // On the phone's own call screen.
  raise("vm:accept-call", String(vera.id))
  await expect.poll(() => told).toContain("call:accept")
  expect(told).toContain("gcall:leave")
})

test("what plays is silent from the ring on, and whoever answers ends what records", async () => {
  const { isCalledBy } = await open()
  const audio = document.body.appendChild(new Audio(URL.createObjectURL(makeVoice(1))))
  audio.loop = true
  // Browsers may refuse `play()` with sound until the user has interacted with the page, so a
  // click comes first.
  await userEvent.click(document.body)
  await audio.play()
  const onTalk = vi.fn()
  const stop = listen("vm:talk-begins", onTalk)
  isCalledBy(vera)
  expect(audio.paused).toBe(true)
  // Ringing pauses playback but does not yet announce a talk; that event has to come once, with
  // the answer.
  expect(onTalk).not.toHaveBeenCalled()
  await page.getByRole("button", { name: "Принять" }).click()
  expect(onTalk).toHaveBeenCalledOnce()
  stop()
  audio.remove()
})

test("a mask chosen while a group call connects is all that the others hear of the voice", async () => {
  const { handle, hear, told } = await open()
  // Holds the microphone back until `allow` is called, which keeps the call connecting while the
  // mask is picked.
  let allow = () => {}
  const allowed = new Promise<void>((done) => {
    allow = done
  })
  const voice = await openMicrophone()
  getUserMedia.mockReturnValueOnce(allowed.then(() => voice))
  handle.startCall({ id: 9, type: "group", name: "Дача" } as Chat, "audio")
  await page.getByRole("button", { name: "Маска голоса" }).click()
  await page.getByRole("button", { name: "Робот" }).click()
  allow()
  await expect.poll(() => told).toContain("gcall:start")
  hear("gcall:joined", { chat_id: 9, call_type: "audio", participants: [anna, boris], ringing: [], peers: [boris.id] })
  // Senders without a track give an empty array, which `flatMap` drops, so just the tracks really
  // being sent remain.
  const sent = () => connections.flatMap((connection) => connection.getSenders().flatMap(({ track }) => track ?? []))
  await expect.poll(sent).toHaveLength(1)
  // The one track sent to Boris must differ from the raw microphone track, or he would hear the
  // unmasked voice.
  expect(sent()[0]).not.toBe(voice.getAudioTracks()[0])
})
