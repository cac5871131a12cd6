import { beforeEach, expect, test, vi } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "ios" })
const { beginIosCallAudio, playRemoteCallAudio, prepareIosCallAudio, setIosSpeaker, stopIosCallAudio } = await import(
  "./ios-route.ts"
)

let outputs: string[] = []
vi.spyOn(navigator.mediaDevices, "enumerateDevices").mockImplementation(async () =>
  ["default", ...outputs].map((label) => ({ kind: "audiooutput", deviceId: label, label }) as MediaDeviceInfo),
)
const sinks = new WeakMap<HTMLMediaElement, string>()
HTMLMediaElement.prototype.setSinkId = async function (id) {
  sinks.set(this, id)
}
const voice = new AudioContext().createMediaStreamDestination().stream
/** Where the call's sound goes, and the silence that takes it along. */
const sound = () => {
  const playing = [...document.querySelectorAll("audio")].filter(({ srcObject }) => srcObject)
  const wayOf = (isVoice: boolean) =>
    playing.filter(({ srcObject }) => (srcObject === voice) === isVoice).map((player) => sinks.get(player) ?? "")
  return { voice: wayOf(true), along: wayOf(false) }
}
const on = (way: string) => ({ voice: [way], along: [way] })
const nearEar = () => shell.callsOf("IosCallAudio.setProximity").at(-1)?.on

beforeEach(() => {
  outputs = ["iPhone", "Динамик"]
})

test("a call sounds at the ear, from the loudspeaker or in the headset, and the next one too", async () => {
  prepareIosCallAudio()
  // "iPhone" tells nothing, but it is the only other one.
  expect(await beginIosCallAudio({})).toEqual({ speaker: false, wired: false, bluetooth: false, earpiece: true })
  playRemoteCallAudio(voice)
  await expect.poll(sound).toEqual(on("iPhone"))
  expect(nearEar()).toBe(true)

  await setIosSpeaker(true)
  expect(sound()).toEqual(on("Динамик"))
  expect(nearEar()).toBe(false)

  outputs.push("AirPods")
  shell.raise("IosCallAudio", "route")
  await expect.poll(sound).toEqual(on(""))
  outputs.pop()
  shell.raise("IosCallAudio", "route")
  await expect.poll(sound).toEqual(on("iPhone"))

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  stopIosCallAudio()
  expect(sound()).toEqual({ voice: [], along: [""] })
  vi.advanceTimersByTime(1000)
  await beginIosCallAudio({ video: true })
  playRemoteCallAudio(voice)
  vi.advanceTimersByTime(1000)
  expect(sound()).toEqual(on("Динамик"))
  stopIosCallAudio()
  vi.advanceTimersByTime(2000)
  expect(sound()).toEqual({ voice: [], along: [] })
  vi.useRealTimers()
})

test("what can't be chosen stays as it is", async () => {
  outputs = ["Динамик"]
  await beginIosCallAudio({ video: true })
  await expect(setIosSpeaker(false)).rejects.toThrow("iPhone не дал переключить звук на разговорный динамик")
  expect(await setIosSpeaker(true)).toMatchObject({ speaker: true })
  stopIosCallAudio()

  Object.assign(HTMLMediaElement.prototype, { setSinkId: undefined })
  expect(await beginIosCallAudio({})).toMatchObject({ speaker: true, earpiece: false })
  await expect(setIosSpeaker(false)).rejects.toThrow("Обновите iPhone до iOS 26")
  stopIosCallAudio()
})
