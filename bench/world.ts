/*
 * Builds the data for a benchmark: a running test service whose main person has about a thousand
 * chats. Three people register over the network, then the service is stopped and its storage
 * folder is opened directly, so that users, chats, keys and encrypted messages can be written
 * without a request for each. `addChat` does this for every kind of chat, and all its calls share
 * the same tables, id counters and photos. When the storage is closed, the service is started
 * again on the filled folder. What is returned names the chats and message ids that a measurement
 * needs to find.
 */
import { join } from "node:path"
import sharp from "sharp"
import {
  aeadEncrypt,
  base64,
  encryptJson,
  newKey,
  newKeyPair,
  publicKeyOf,
  sealFor,
} from "../client/src/core/base/crypto.ts"
import { createAccounts } from "../service/base/accounts.ts"
import { createClock, serverTime } from "../service/base/clock.ts"
import { keepFile } from "../service/base/files.ts"
import { openState } from "../service/base/state.ts"
import type { ChatRecord, MemberRecord, MessageRecord } from "../service/chats/chat-records.ts"
import { newPerson, type Person } from "../tests/harness/people.ts"
import { openService, type TestService } from "../tests/harness/service.ts"
import { textOf } from "./texts.ts"

/**
 * Groups included: 1000 - 200 leaves 800 generated people with one direct chat each. The chat with
 * Boris comes on top, which makes 1001.
 */
const CHATS = 1000
const LONG_CHAT = 10_000
export const PICTURES = 2000
const GROUPS = 200
const GROUP_SIZE = 40
const SHORT_CHAT = 3
const PAGE_CHAT = 100
const PAGE_CHATS = 8

export interface World {
  service: TestService
  /** Has every chat. */
  anna: Person
  boris: Person
  /** With Boris: 10,000 messages, of which the last one answers the first. */
  longChat: string
  /**
   * The id of the message that the last one replies to.
   */
  firstId: number
  /** With 100 messages each. */
  pageChats: string[]
  /** With 2,000 photos, of which the last one answers the first. */
  pictureChat: string
  firstPicture: number
  /** The photos as they were taken: each is sent many times. */
  photos: Photo[]
  /** A person without chats. */
  nobody: Person
}

export interface Photo {
  bytes: Uint8Array<ArrayBuffer>
  w: number
  h: number
}

const SHAPES = [
  [1600, 1200],
  [1200, 1600],
  [1920, 1080],
  [1500, 1500],
] as const

/** As large as from a phone's camera after they were made smaller: without the noise they would be next to nothing. */
const takePhotos = () =>
  Promise.all(
    SHAPES.map(async ([width, height], n): Promise<Photo> => {
      // Each shape gets a colour of its own: n = 0 gives red 0 and blue 200, n = 3 gives red 180
      // and blue 80.
      const background = { r: 60 * n, g: 120, b: 200 - 40 * n }
      const noise = { type: "gaussian", mean: 128, sigma: 14 } as const
      const picture = sharp({ create: { width, height, channels: 3, background, noise } })
      // The copy gives the bytes an ArrayBuffer of their own, while a Node Buffer may be a view
      // into a larger one.
      return { bytes: new Uint8Array(await picture.jpeg({ quality: 60 }).toBuffer()), w: width, h: height }
    }),
  )

/** Anna and her chats: stored by the service's own modules, as 20,000 requests would have done. */
export async function makeWorld(siteDir: string, maxFileMb: number): Promise<World> {
  const service = await openService({ siteDir, maxFileMb })
  const [anna, boris, nobody] = await Promise.all(
    ["Анна Соколова", "Борис Ли", "Вера Ким"].map((name) => newPerson(service.origin, { name })),
  )
  // From here until `startAgain` the folder belongs to the code below, so the service must not be
  // running on it.
  await service.stop()

  const state = await openState(join(service.folder, "service"))
  const clock = createClock()
  const accounts = createAccounts(state, clock)
  const chats = state.table<ChatRecord>("chats")
  const members = state.table<MemberRecord>("chat_members")
  const keys = state.table("chat_keys")
  const messages = state.table<MessageRecord>("messages")
  const me = anna!.user.id
  // 400 days back. The latest chat made below ends near day 308, so no message lies in the future.
  const start = Date.now() - 400 * 24 * 3600 * 1000

  // Only the public half of each key pair is kept: nobody can sign in as these people or open a
  // chat key sealed for them.
  const people = Array.from({ length: CHATS - GROUPS }, (_, n) => {
    const { pub } = newKeyPair()
    const name = `Человек ${n + 1}`
    return accounts.addUser({ username: `person_${n}`, display_name: name, identity_pub: base64.enc(pub) }).id
  })

  const photos = await takePhotos()
  const addChat = (
    type: ChatRecord["type"],
    name: string,
    others: number[],
    count: number,
    at: number,
    withPhotos = false,
  ) => {
    // One key for the whole chat, stored as version 1. The chat, its key record and each message
    // must name the same version.
    const key = newKey()
    const now = serverTime(at)
    const chat = chats.put({ id: state.nextId("chats"), type, name, created_at: now, key_version: 1, pinned: [] })
    const all = [me, ...others]
    // The chat key is sealed just for Anna and Boris, and only where they are members, since they
    // are the ones who will read. The generated people get no sealed key.
    const sealed = Object.fromEntries(
      [anna!, boris!]
        .filter(({ user }) => all.includes(user.id))
        .map(({ identity, user }) => {
          const pub = user.identity_pub ?? base64.enc(publicKeyOf(identity.priv))
          return [user.id, { from_user_id: me, sealed_key: sealFor(anna!.identity.priv, pub, key) }]
        }),
    )
    keys.put({ id: `${chat.id}:1`, chat_id: chat.id, version: 1, sealed } as never)
    // The photos are encrypted once per chat, as each chat has its own key. The 2,000 picture
    // messages then share these four files. Without photos the list is empty, and `files[...]`
    // below gives undefined.
    const files = withPhotos ? photos.map(({ bytes }) => keepFile(state, aeadEncrypt(key, bytes))) : []
    let first = 0
    let last = 0
    // The sender changes after runs of 3, 3 and 2: (n * 3) >> 3 is 0 for n = 0 to 2, 1 for 3 to 5,
    // and 2 for 6 and 7. At most the first five members write, and a chat of three messages has
    // only Anna's.
    for (let n = 0; n < count; n++) {
      last = state.nextId("messages")
      first ||= last
      const { w, h } = photos[n % photos.length]!
      const payload = withPhotos
        ? { t: "image", name: "photo.jpg", mime: "image/jpeg", text: "", w, h }
        : { t: "text", text: textOf(n) }
      // Runs of a few messages each.
      const sender = all[((n * 3) >> 3) % Math.min(all.length, 5)]!
      // Messages are a minute apart, or 30 minutes in chats of more than 1000. The 10,000 with
      // Boris thus cover about 208 days. Only those large chats get a reply from the last message
      // to the first.
      messages.put({
        id: last,
        chat_id: chat.id,
        sender_id: sender,
        type: "e2e",
        content: encryptJson(key, payload),
        file: files[n % photos.length],
        key_version: 1,
        meta: { client_id: `${chat.id}-${n}` },
        created_at: serverTime(at + n * 60_000 * (count > 1000 ? 30 : 1)),
        reply_to_id: count > 1000 && n === count - 1 ? first : undefined,
        reads: [],
        reactions: [],
      })
    }
    // Everybody has read up to the last message, so no chat starts with unread ones.
    for (const userId of all) {
      members.put({
        id: `${chat.id}:${userId}`,
        chat_id: chat.id,
        user_id: userId,
        role: type === "group" && userId === me ? "owner" : "member",
        read_to: last,
        delivered_to: last,
        cleared_to: 0,
      })
    }
    return first
  }

  // The first eight people are kept for the page chats and the ninth for the pictures, which
  // leaves 791 short chats here, an hour apart.
  for (const [n, person] of people.slice(PAGE_CHATS + 1).entries())
    addChat("direct", "", [person], SHORT_CHAT, start + n * 3_600_000)
  for (let n = 0; n < GROUPS; n++) {
    // Steps of 7 among 800 people give 39 different members, and each group starts 13 further on.
    // The Set below keeps member ids unique if the sizes are changed so that the steps wrap
    // around.
    const others = Array.from({ length: GROUP_SIZE - 1 }, (_, i) => people[(n * 13 + i * 7) % people.length]!)
    addChat("group", `Группа ${n + 1}`, [...new Set(others)], SHORT_CHAT, start + n * 14_400_000)
  }
  // These chats start on days 300 to 307. Direct chats are stored with an empty name, so the other
  // person's name is what identifies them.
  const pageChats = people.slice(0, PAGE_CHATS).map((person, n) => {
    addChat("direct", "", [person], PAGE_CHAT, start + (300 + n) * 24 * 3_600_000)
    return accounts.users.get(person)!.display_name
  })
  const firstId = addChat("direct", "", [boris!.user.id], LONG_CHAT, start + 100 * 24 * 3_600_000)
  const pictureChat = people[PAGE_CHATS]!
  const firstPicture = addChat("direct", "", [pictureChat], PICTURES, start + 200 * 24 * 3_600_000, true)
  // Both are shut before the service opens the same folder again.
  clock.stop()
  state.close()

  await service.startAgain()
  return {
    service,
    anna: anna!,
    boris: boris!,
    nobody: nobody!,
    pageChats,
    longChat: "Борис Ли",
    firstId,
    pictureChat: accounts.users.get(pictureChat)!.display_name,
    firstPicture,
    photos,
  }
}
