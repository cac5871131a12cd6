import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { SignalResponse } from "@livekit/protocol"
import { expect, test } from "vitest"
import { WebSocket } from "ws"
import { createSfu } from "./sfu.ts"

test("whoever has waited alone, and over another network since, is met by those who come later", async () => {
  const server = createServer()
  const seat = (identity: string) => ({ room: "1", identity })
  const sfu = createSfu("/sfu", { seat, renew: () => "", iceServers: () => [] })
  sfu.attach(server)
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done))
  const { port } = server.address() as AddressInfo
  /** Returns who is there already. */
  const enter = async (identity: string) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/sfu/rtc?access_token=${identity}`)
    const first = await new Promise<Buffer>((done) => socket.once("message", done))
    const { message } = SignalResponse.fromBinary(first)
    return message.case === "join" && message.value.otherParticipants.map((other) => other.identity)
  }
  await enter("anna")
  expect(await enter("anna")).toEqual([])
  expect(await enter("boris")).toEqual(["anna"])
  sfu.close()
  server.close()
})
