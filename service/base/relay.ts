import { createHash, createHmac, randomBytes } from "node:crypto"
import { createSocket, type RemoteInfo } from "node:dgram"
import type { IceServer } from "../../contract/auth.ts"

// A relay for calls between browsers on one machine (TURN over UDP). Packets pass only between its own clients, so one
// socket serves all calls, and nothing else can be reached through it.

const COOKIE = 0x2112a442
const REALM = "vellomirk"
const LIFETIME_S = 600

const BINDING = 0x001
const ALLOCATE = 0x003
const REFRESH = 0x004
const PERMIT = 0x008
const BIND_CHANNEL = 0x009
const SEND = 0x016
const DATA = 0x017
const SUCCESS = 0x100
const FAILURE = 0x110

const FIELD = {
  integrity: 0x08,
  error: 0x09,
  channel: 0x0c,
  lifetime: 0x0d,
  peer: 0x12,
  data: 0x13,
  realm: 0x14,
  nonce: 0x15,
  relayed: 0x16,
  mapped: 0x20,
}

type Field = [type: number, value: Buffer]

interface Client {
  name: string
  address: string
  from: number
  /** By which the others know it; no socket stands behind it. */
  port: number
  permits: boolean
  channelOf: Map<number, number>
  portOf: Map<number, number>
  timer?: NodeJS.Timeout
}

const uint32 = (value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

const writeAddress = (host: string, port: number) => {
  const bytes = Buffer.from([0, 1, 0, 0, ...host.split(".").map(Number)])
  bytes.writeUInt16BE(port ^ (COOKIE >>> 16), 2)
  bytes.writeUInt32BE((bytes.readUInt32BE(4) ^ COOKIE) >>> 0, 4)
  return bytes
}
const readPort = (address: Buffer) => address.readUInt16BE(2) ^ (COOKIE >>> 16)

const writeField = ([type, value]: Field) => {
  const head = Buffer.alloc(4)
  head.writeUInt16BE(type)
  head.writeUInt16BE(value.length, 2)
  return Buffer.concat([head, value, Buffer.alloc(-value.length & 3)])
}

/** Signed when there is a key. */
function write(type: number, id: Buffer, fields: Field[], key?: Buffer) {
  const body = Buffer.concat(fields.map(writeField))
  const head = Buffer.alloc(8)
  head.writeUInt16BE(type)
  head.writeUInt16BE(body.length + (key ? 24 : 0), 2)
  head.writeUInt32BE(COOKIE, 4)
  const message = Buffer.concat([head, id, body])
  if (!key) return message
  return Buffer.concat([message, writeField([FIELD.integrity, createHmac("sha1", key).update(message).digest()])])
}

function read(packet: Buffer, key: Buffer) {
  const fields = new Map<number, Buffer>()
  for (let at = 20; at + 4 <= packet.length; ) {
    const type = packet.readUInt16BE(at)
    const length = packet.readUInt16BE(at + 2)
    if (type === FIELD.integrity) {
      const signed = Buffer.from(packet.subarray(0, at))
      // What follows the signature was not there yet when it was made.
      signed.writeUInt16BE(at + 4, 2)
      const expected = createHmac("sha1", key).update(signed).digest()
      return { fields, trusted: expected.equals(packet.subarray(at + 4, at + 24)) }
    }
    fields.set(type, packet.subarray(at + 4, at + 4 + length))
    at += 4 + length + (-length & 3)
  }
  return { fields, trusted: false }
}

export interface Relay {
  iceServers: IceServer[]
  /** Media stops as if the network had gone; signalling goes on. */
  pause(on: boolean): void
  close(): Promise<void>
}

/**
 * The port may be the service's own: that one is TCP. Username and credential stay the same over restarts: whoever took
 * a call never asks for new ones, and the call could not recover.
 */
export async function startRelay({
  port,
  host,
  username,
  credential,
}: {
  port: number
  host: string
  username: string
  credential: string
}): Promise<Relay> {
  const key = createHash("md5").update(`${username}:${REALM}:${credential}`).digest()
  const socket = createSocket("udp4")
  const byAddress = new Map<string, Client>()
  const byPort = new Map<number, Client>()
  let lastPort = 49151
  let paused = false

  function remove(client: Client) {
    clearTimeout(client.timer)
    byAddress.delete(client.name)
    byPort.delete(client.port)
  }
  function keep(client: Client) {
    clearTimeout(client.timer)
    client.timer = setTimeout(remove, LIFETIME_S * 1000, client).unref()
  }
  function add(name: string, { address, port: from }: RemoteInfo): Client {
    do lastPort = lastPort === 65535 ? 49152 : lastPort + 1
    while (byPort.has(lastPort))
    const maps = { channelOf: new Map<number, number>(), portOf: new Map<number, number>() }
    const client: Client = { name, address, from, port: lastPort, permits: false, ...maps }
    byAddress.set(name, client)
    byPort.set(client.port, client)
    return client
  }
  function pass(sender: Client, toPort: number, data: Buffer) {
    const receiver = byPort.get(toPort)
    if (paused || !receiver?.permits) return
    const channel = receiver.channelOf.get(sender.port)
    const from: Field = [FIELD.peer, writeAddress(host, sender.port)]
    const packet = channel ? writeField([channel, data]) : write(DATA, randomBytes(12), [from, [FIELD.data, data]])
    socket.send(packet, receiver.from, receiver.address)
  }

  function take(packet: Buffer, from: RemoteInfo) {
    const name = `${from.address}:${from.port}`
    let client = byAddress.get(name)
    const type = packet.readUInt16BE(0)
    if (type >= 0x4000) {
      const toPort = client?.portOf.get(type)
      if (client && toPort) pass(client, toPort, packet.subarray(4, 4 + packet.readUInt16BE(2)))
      return
    }
    if (packet.readUInt32BE(4) !== COOKIE) return
    const id = packet.subarray(8, 20)
    const reply = (fields: Field[]) => socket.send(write(type | SUCCESS, id, fields, key), from.port, from.address)
    const refuse = (code: number, ...fields: Field[]) => {
      const error = Buffer.from([0, 0, Math.floor(code / 100), code % 100])
      socket.send(write(type | FAILURE, id, [[FIELD.error, error], ...fields]), from.port, from.address)
    }
    const mapped: Field = [FIELD.mapped, writeAddress(from.address, from.port)]
    if (type === BINDING) return socket.send(write(type | SUCCESS, id, [mapped]), from.port, from.address)

    const { fields, trusted } = read(packet, key)
    if (type === SEND) {
      if (client) pass(client, readPort(fields.get(FIELD.peer)!), fields.get(FIELD.data)!)
      return
    }
    if (!trusted) return refuse(401, [FIELD.realm, Buffer.from(REALM)], [FIELD.nonce, Buffer.from("always")])
    if (type === ALLOCATE) {
      client ??= add(name, from)
      keep(client)
      return reply([[FIELD.relayed, writeAddress(host, client.port)], mapped, [FIELD.lifetime, uint32(LIFETIME_S)]])
    }
    if (!client) return refuse(437)
    if (type === REFRESH) {
      const over = fields.get(FIELD.lifetime)?.readUInt32BE(0) === 0
      if (over) remove(client)
      else keep(client)
      return reply([[FIELD.lifetime, uint32(over ? 0 : LIFETIME_S)]])
    }
    if (type !== PERMIT && type !== BIND_CHANNEL) return refuse(400)
    client.permits = true
    if (type === BIND_CHANNEL) {
      const channel = fields.get(FIELD.channel)!.readUInt16BE(0)
      const toPort = readPort(fields.get(FIELD.peer)!)
      client.channelOf.set(toPort, channel)
      client.portOf.set(channel, toPort)
    }
    reply([])
  }

  socket.on("message", (packet, from) => {
    try {
      take(packet, from)
    } catch {
      // A packet that is cut short or none of ours.
    }
  })
  await new Promise<void>((done, fail) => {
    socket.once("error", fail)
    socket.bind(port, host, done)
  })
  socket.on("error", (error) => console.error("[relay]", error))

  return {
    iceServers: [{ urls: `turn:${host}:${socket.address().port}?transport=udp`, username, credential }],
    pause(on) {
      paused = on
    },
    close() {
      for (const client of [...byAddress.values()]) remove(client)
      return new Promise((done) => socket.close(() => done()))
    },
  }
}
