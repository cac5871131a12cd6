import type { Page } from "playwright/test"
import { hearsPeople, seesPeople } from "../../../../tests/harness/calls.ts"
import { test as base, expect, type Person } from "../../../../tests/harness/page.ts"

const test = base.extend<{ caller: (name: string) => Promise<Person> }>({
  caller: ({ person }, use) =>
    use(async (name) => {
      const someone = await person(name)
      await someone.page.evaluate(() => void window.calls.engine)
      return someone
    }),
})
test.use({ screens: "none" })

/** Returns what the caller is told when it fails. */
const call = (from: Person, to: Person, kind: "audio" | "video" = "audio") =>
  from.page.evaluate(
    async ([peer, kind]) => {
      const { chats, createDirect } = window.vm.app()
      const { id } = chats.find((chat) => chat.peer?.id === peer.id) ?? (await createDirect(peer))
      return window.calls.engine.startCall({ id, peer }, kind).then(
        () => "",
        (error: Error) => error.message,
      )
    },
    [to.user, kind] as const,
  )
const is = (status: string, ...people: Person[]) =>
  Promise.all(people.map(({ page }) => expect.poll(() => statusOf(page)).toBe(status)))
const statusOf = (page: Page) => page.evaluate(() => window.calls.status())
const accept = ({ page }: Person) => page.evaluate(() => void window.calls.engine.acceptCall())
/** Whether the other one's picture comes in. */
const isSeen = ({ page }: Person) =>
  page.evaluate(() => window.calls.engine.getState().remoteStream?.getVideoTracks().length === 1)
/** Makes the other one audible and visible, which is the call screen's work. */
const play = (page: Page) =>
  page.evaluate(() => {
    for (const kind of ["audio", "video"] as const) {
      const player = document.body.appendChild(document.createElement(kind))
      player.autoplay = true
      player.muted = kind === "video"
      player.srcObject = window.calls.engine.getState().remoteStream
    }
  })
const lose = ({ page }: Person, event: string) => page.evaluate((event) => void window.calls.lost.add(event), event)

test("two people who call each other at once talk", async ({ caller }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  // The one that gives way may never say so: browsers drop what a closed connection was still doing.
  call(anna, boris).catch(() => {})
  call(boris, anna).catch(() => {})
  await is("active", anna, boris)
})

test("a second call waits, a third one is told to try later", async ({ caller }) => {
  const people = [await caller("Анна"), await caller("Борис"), await caller("Вера"), await caller("Глеб")] as const
  const [anna, boris, vera, gleb] = people
  const waiting = () => boris.page.evaluate(() => window.calls.engine.getState().waiting?.from_user.display_name)
  await call(anna, boris)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  await call(vera, boris)
  await expect.poll(waiting).toBe("Вера")
  // It says so for three seconds, which a look from here may miss.
  const refusal = await gleb.page.evaluateHandle(() => ({
    told: new Promise<void>((done) => {
      window.calls.engine.subscribe(({ call }) => call?.status === "failed" && done())
    }),
  }))
  await call(gleb, boris)
  await refusal.evaluate(({ told }) => told)
  await boris.page.evaluate(() => window.calls.engine.answerWaiting())
  await is("active", vera, boris)
  await is("none", anna, gleb)
})

test("a call survives what is lost on its way", async ({ caller, service }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  await lose(anna, "call:invite")
  await call(anna, boris)
  await is("ringing-in", boris)
  await lose(boris, "call:accept")
  await accept(boris)
  await expect.poll(() => boris.page.evaluate(() => window.calls.lost.size)).toBe(0)
  await service.tell("drop-sockets", { user_id: boris.user.id })
  await is("active", anna, boris)
  // The other one doesn't wait for somebody who has gone.
  await lose(anna, "call:hangup")
  await anna.page.evaluate(() => window.calls.engine.hangup())
  await is("none", anna, boris)
})

test("who hangs up on a dead connection leaves nobody behind", async ({ caller, mirrors }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  await call(anna, boris)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  mirrors[0]!.freeze()
  await anna.page.evaluate(() => window.calls.engine.hangup())
  // By itself a browser would notice after 45 seconds.
  await expect.poll(() => statusOf(boris.page), { timeout: 30_000 }).toBe("none")
})

test("two who switch their cameras off and on at once hear and see each other", async ({ caller }) => {
  const people = [await caller("Анна"), await caller("Борис")] as const
  await call(...people, "video")
  await is("ringing-in", people[1])
  await accept(people[1])
  await is("active", ...people)
  const toggle = ({ page }: Person) => page.evaluate(() => window.calls.engine.toggleCam())
  for (const { page } of people) {
    await page.evaluate(() => {
      // What is offered is on its way for so long that it would cross.
      const { setLocalDescription } = RTCPeerConnection.prototype
      RTCPeerConnection.prototype.setLocalDescription = async function (description) {
        await Reflect.apply(setLocalDescription, this, [description])
        await new Promise((resolve) => setTimeout(resolve, 300))
      }
    })
  }
  for (const seen of [false, true]) {
    await Promise.all(people.map(toggle))
    for (const person of people) await expect.poll(() => isSeen(person)).toBe(seen)
  }
  for (const { page } of people) {
    await play(page)
    await hearsPeople(page, 1)
    await seesPeople(page, 1)
  }
})

test("somebody whose headset is unplugged is heard over the next microphone", async ({ caller }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  const unplug = await anna.page.evaluateHandle(() => {
    const opened: MediaStreamTrack[] = []
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wish) => {
      const stream = await open(wish)
      opened.push(...stream.getAudioTracks())
      return stream
    }
    return () => {
      const microphone = opened.at(-1)!
      microphone.stop()
      microphone.dispatchEvent(new Event("ended"))
    }
  })
  await call(anna, boris)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  await play(boris.page)
  await hearsPeople(boris.page, 1)
  await unplug.evaluate((unplug) => unplug())
  await hearsPeople(boris.page, 1)
})

test("a call goes on when the network comes back", async ({ caller, mirrors, service }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  await call(anna, boris)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  const isReconnecting = (page: Page) => page.evaluate(() => window.calls.engine.getState().call?.reconnecting)
  await Promise.all([service.tell("relay", { paused: true }), mirrors[0]!.down()])
  for (const { page } of [anna, boris]) await expect.poll(() => isReconnecting(page)).toBe(true)
  await Promise.all([service.tell("relay", { paused: false }), mirrors[0]!.up()])
  for (const { page } of [anna, boris]) await expect.poll(() => isReconnecting(page)).toBe(false)
  await is("active", anna, boris)
})

test("without a connection the caller is told, and can call again", async ({ caller, mirrors }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  await anna.page.evaluate((user) => window.vm.app().createDirect(user), boris.user)
  await mirrors[0]!.down()
  expect(await call(anna, boris)).toBe("Нет соединения с сервером — проверьте сеть и попробуйте ещё раз")
  await mirrors[0]!.up()
  await call(anna, boris)
  await is("ringing-in", boris)
})

test("nobody is seen whose camera is off or whose app is away", async ({ caller, service }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  const comesToFront = (isActive: boolean) =>
    anna.page.evaluate((isActive) => dispatchEvent(new CustomEvent("app:state", { detail: { isActive } })), isActive)
  await call(anna, boris)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  await anna.page.evaluate(() => window.calls.engine.toggleCam())
  await expect.poll(() => isSeen(boris)).toBe(true)
  await comesToFront(false)
  await expect.poll(() => isSeen(boris)).toBe(false)
  await comesToFront(true)
  await expect.poll(() => isSeen(boris)).toBe(true)
  // It was on its way to a connection that had died, and is said again to the next one.
  const isToldOf = () => boris.page.evaluate(() => window.calls.engine.getState().call?.peerVideo)
  expect(await isToldOf()).toBe(true)
  await lose(anna, "call:video")
  await anna.page.evaluate(() => window.calls.engine.toggleCam())
  await service.tell("drop-sockets", { user_id: boris.user.id })
  await expect.poll(isToldOf).toBe(false)
  await boris.page.evaluate(() => window.calls.engine.hangup())
  await is("none", anna, boris)

  await call(anna, boris, "video")
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  const camera = await anna.page.evaluate(async () => {
    const { engine } = window.calls
    const flip = engine.switchCamera()
    engine.toggleCam()
    await flip
    return engine.getState().localStream?.getVideoTracks()[0]?.readyState
  })
  expect(camera).toBe("ended")
  await expect.poll(() => isSeen(boris)).toBe(false)
  await anna.page.evaluate(() => window.calls.engine.toggleCam())
  await expect.poll(() => isSeen(boris)).toBe(true)
  // What was said while nobody heard it is said again.
  await lose(anna, "call:sdp")
  await anna.page.evaluate(() => window.calls.engine.toggleCam())
  await expect.poll(() => anna.page.evaluate(() => window.calls.lost.size)).toBe(0)
  await service.tell("drop-sockets", { user_id: anna.user.id })
  await expect.poll(() => isSeen(boris)).toBe(false)
})

test("who has no camera calls and answers with the voice alone, and can plug one in", async ({ caller }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  const plugIn = await anna.page.evaluateHandle(() => {
    const devices = navigator.mediaDevices
    const open = devices.getUserMedia.bind(devices)
    devices.getUserMedia = (wish) => (wish?.video ? Promise.reject(new DOMException("", "NotFoundError")) : open(wish))
    return () => {
      devices.getUserMedia = open
    }
  })
  for (const [from, to] of [
    [boris, anna],
    [anna, boris],
  ] as const) {
    await call(from, to, "video")
    await is("ringing-in", to)
    await accept(to)
    await is("active", from, to)
    await expect.poll(() => isSeen(anna)).toBe(true)
    expect(await isSeen(boris)).toBe(false)
    if (from === anna) await plugIn.evaluate((plugIn) => plugIn())
    const failure = await anna.page.evaluate(() => window.calls.engine.toggleCam()?.catch(({ message }) => message))
    expect(failure).toBe(from === anna ? undefined : "Не найден микрофон или камера")
    if (from === anna) await expect.poll(() => isSeen(boris)).toBe(true)
    await anna.page.evaluate(() => window.calls.engine.hangup())
    await is("none", from, to)
  }
})

test("who can't answer for want of a microphone reads why", async ({ caller }) => {
  const [anna, boris] = [await caller("Анна"), await caller("Борис")]
  await call(anna, boris)
  await is("ringing-in", boris)
  const reason = await boris.page.evaluate(async (from_user) => {
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException("", "NotAllowedError"))
    const { engine } = window.calls
    await engine.acceptCall()
    // The service tells all tabs that it rings no more.
    engine.take("call:taken", { from_user_id: from_user.id })
    engine.take("call:hangup", { from_user })
    return engine.getState().call?.failReason
  }, anna.user)
  expect(reason).toBe("Нет доступа к микрофону или камере — разрешите его в настройках")
  await is("none", anna, boris)
})
