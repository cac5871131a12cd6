import type { Page } from "playwright/test"
import { test as base, expect, type Person } from "../../../../tests/harness/page.ts"

interface Pair {
  anna: Person
  boris: Person
  call: (from: Person, kind?: "audio" | "video") => Promise<string>
}

const test = base.extend<{ pair: () => Promise<Pair> }>({
  pair: ({ person }, use) =>
    use(async () => {
      const [anna, boris] = [await person("Анна"), await person("Борис")]
      const chatId = await anna.page.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, boris.user)
      for (const { page } of [anna, boris]) await page.evaluate(() => void window.calls.engine)
      const call = (from: Person, kind: "audio" | "video" = "audio") =>
        from.page.evaluate(
          ([chat, kind]) =>
            window.calls.engine.startCall(chat, kind).then(
              () => "",
              (error: Error) => error.message,
            ),
          [{ id: chatId, peer: (from === anna ? boris : anna).user }, kind] as const,
        )
      return { anna, boris, call }
    }),
})
test.use({ screens: "none" })

const is = (status: string, ...people: Person[]) =>
  Promise.all(people.map(({ page }) => expect.poll(() => statusOf(page)).toBe(status)))
const statusOf = (page: Page) => page.evaluate(() => window.calls.status())
const accept = ({ page }: Person) => page.evaluate(() => void window.calls.engine.acceptCall())
const lose = ({ page }: Person, event: string) => page.evaluate((event) => void window.calls.lost.add(event), event)

test("two people who call each other at once talk", async ({ pair }) => {
  const { anna, boris, call } = await pair()
  await Promise.all([call(anna), call(boris)])
  await is("active", anna, boris)
})

test("a call survives what is lost on its way", async ({ pair, service }) => {
  const { anna, boris, call } = await pair()
  await lose(anna, "call:invite")
  await call(anna)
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

test("a call goes on when the network comes back", async ({ pair, mirrors, service }) => {
  const { anna, boris, call } = await pair()
  await call(anna)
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

test("without a connection the caller is told, and can call again", async ({ pair, mirrors }) => {
  const { anna, boris, call } = await pair()
  await mirrors[0]!.down()
  expect(await call(anna)).toBe("Нет соединения с сервером — проверьте сеть и попробуйте ещё раз")
  await mirrors[0]!.up()
  await call(anna)
  await is("ringing-in", boris)
})

test("nobody is seen whose camera is off or whose app is away", async ({ pair }) => {
  const { anna, boris, call } = await pair()
  const isSeen = ({ page }: Person) =>
    page.evaluate(() => window.calls.engine.getState().remoteStream?.getVideoTracks().length === 1)
  const comesToFront = (isActive: boolean) =>
    anna.page.evaluate((isActive) => dispatchEvent(new CustomEvent("app:state", { detail: { isActive } })), isActive)
  await call(anna)
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  await anna.page.evaluate(() => window.calls.engine.toggleCam())
  await expect.poll(() => isSeen(boris)).toBe(true)
  await comesToFront(false)
  await expect.poll(() => isSeen(boris)).toBe(false)
  await comesToFront(true)
  await expect.poll(() => isSeen(boris)).toBe(true)
  await boris.page.evaluate(() => window.calls.engine.hangup())
  await is("none", anna, boris)

  await call(anna, "video")
  await is("ringing-in", boris)
  await accept(boris)
  await is("active", anna, boris)
  const isOn = await anna.page.evaluate(async () => {
    const { engine } = window.calls
    const flip = engine.switchCamera()
    engine.toggleCam()
    await flip
    return engine.getState().localStream?.getVideoTracks()[0]?.enabled
  })
  expect(isOn).toBe(false)
})
