import type { GroupSignal } from "@contract/group-calls.ts"
import { expect, test, vi } from "vitest"
import type { GroupPeer } from "./group-state.ts"
import { createMesh, type Mesh } from "./mesh.ts"

const openMicrophone = () => new AudioContext().createMediaStreamDestination().stream
const openCamera = () => {
  const canvas = document.createElement("canvas")
  canvas.getContext("2d")
  return canvas.captureStream().getVideoTracks()[0]!
}

/** Two people in a voice call, each with a line to the other. */
function connectTwo() {
  const meshes = new Map<number, Mesh>()
  /** While it is there, offers wait in it. */
  const network: { late?: GroupSignal[]; isActive: boolean } = { isActive: true }
  const seen = new Map<number, boolean>()
  const descriptions: string[] = []
  for (const [myId, otherId] of [
    [1, 2],
    [2, 1],
  ] as const) {
    const stream = openMicrophone()
    const mesh = createMesh({
      myId,
      stream,
      tracks: () => stream.getTracks(),
      isSharing: () => false,
      servers: [],
      fetchServers: async () => [],
      send(_, data: GroupSignal) {
        if (data.sdp?.type === "offer" && network.late) return void network.late.push(data)
        if (data.sdp) descriptions.push(`${myId} ${data.sdp.type}`)
        queueMicrotask(() => void meshes.get(otherId)!.takeSignal(myId, data))
      },
      onLost() {},
      show(_, patch: Partial<GroupPeer> | null) {
        if (patch?.stream) seen.set(myId, patch.stream.getVideoTracks().length > 0)
      },
      isActive: () => network.isActive,
    })
    meshes.set(myId, mesh)
  }
  return { meshes, seen, descriptions, network }
}

test.for([
  { first: [1], on: 1 },
  { first: [1], on: 2 },
  { first: [2], on: 2 },
  // Both offer at once, and one gives way.
  { first: [1, 2], on: 1 },
  { first: [1, 2], on: 2 },
])("a voice call that $first began sees the camera of $on", async ({ first, on }) => {
  const { meshes, seen, descriptions } = connectTwo()
  for (const id of first) meshes.get(id)!.connectLink(3 - id)
  await vi.waitFor(() => expect([...seen.keys()].sort()).toEqual([1, 2]))
  await meshes.get(on)!.send("video", openCamera())
  await vi.waitFor(() => expect(seen.get(3 - on)).toBe(true))
  expect(seen.get(on)).toBe(false)
  await meshes.get(on)!.send("video", null)
  await vi.waitFor(() => expect(seen.get(3 - on)).toBe(false))
  // Nobody goes on asking for what is there.
  expect(descriptions.length, descriptions.join()).toBeLessThan(12)
  for (const mesh of meshes.values()) mesh.close()
})

test("a camera switched on while the connection is offered anew is seen", async () => {
  const { meshes, seen, network } = connectTwo()
  const [first, second] = [meshes.get(1)!, meshes.get(2)!]
  first.connectLink(2)
  await vi.waitFor(() => expect([...seen.keys()].sort()).toEqual([1, 2]))
  // Nothing is offered by itself, as in a call that is connected again.
  network.isActive = false
  const late: GroupSignal[] = []
  network.late = late
  for (const count of [1, 2]) {
    void second.restartLink(1, true)
    await vi.waitFor(() => expect(late).toHaveLength(count))
  }
  network.late = undefined
  const { createAnswer } = RTCPeerConnection.prototype
  const answers = vi.spyOn(RTCPeerConnection.prototype, "createAnswer")
  answers.mockImplementationOnce(createAnswer).mockImplementationOnce(async function (this: RTCPeerConnection) {
    await first.send("video", openCamera())
    return Reflect.apply(createAnswer, this, [])
  } as typeof createAnswer)
  for (const offer of late) void first.takeSignal(2, offer)
  await vi.waitFor(() => expect(seen.get(2)).toBe(true))
  answers.mockRestore()
  for (const mesh of meshes.values()) mesh.close()
})
