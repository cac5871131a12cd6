import type { Chat } from "@contract/chat.ts"
import type { SocketEvents } from "@contract/events.ts"
import type { Message } from "@contract/message.ts"
import type { User } from "@contract/user.ts"
import { isSharingLiveHere, startLiveLocation, stopLiveLocation } from "@/core/chats/live-location.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { isSignedIn, saveSession } from "@/core/net/session.ts"
import { createSessionStore } from "@/core/session/session-store.ts"
import { decryptPayload, encryptPayload, fetchChatKey } from "@/core/vault/chat-keys.ts"
import { adoptIdentity, deleteIdentityKeys } from "@/core/vault/key-store.ts"
import { newPerson } from "./people.ts"

// A signed-in page without a single screen. The tests drive it from outside.

const logouts: (string | undefined)[] = []
const store = createSessionStore({ onLoggedOut: (reason) => logouts.push(reason) })
const app = () => store.getState()

const page = {
  store,
  app,
  api,
  logouts,
  /** Ids of the messages that a subscription from the very start has heard of. */
  heard: [] as number[],
  base: getBase,
  /** What the session showed before any network answered. */
  first: { ready: app().ready, chats: app().chats.map(({ id }) => id) },

  /** The store reads who is signed in when it is made: the page has to be loaded again. */
  async signUp(name: string): Promise<User> {
    const person = await newPerson(getBase(), { name })
    saveSession(person.tokens)
    await adoptIdentity(person.identity.priv, person.user.identity_pub!)
    return person.user
  },

  async write(chatId: number, text: string, more: object = {}): Promise<Message> {
    const chat = app().chats.find(({ id }) => id === chatId)!
    const key = (await fetchChatKey(chat))!
    const client_id = crypto.randomUUID()
    const content = encryptPayload(key, { t: "text", text })
    const body = { type: "e2e", content, key_version: key.version, client_id, ...more }
    return (await api<{ message: Message }>(`/api/chats/${chatId}/messages`, { method: "POST", body })).message
  },

  /** The text of a chat's last message, opened with this device's keys. */
  async lastText(chatId: number): Promise<string | undefined> {
    const chat = app().chats.find(({ id }) => id === chatId)
    if (!chat?.last_message) return undefined
    const key = await fetchChatKey(chat)
    return key ? decryptPayload(key, chat.last_message.content).text : undefined
  },

  async keyVersion(chatId: number): Promise<number | undefined> {
    return (await fetchChatKey(app().chats.find(({ id }) => id === chatId)!))?.version
  },
  startLiveLocation,
  stopLiveLocation,
  isSharingLiveHere,
  /** Where the last position that was heard of lies, opened with this device's keys. */
  async lastPlace(): Promise<unknown> {
    const event = page.places.at(-1)
    const key = event && (await fetchChatKey(app().chats.find(({ id }) => id === event.chat_id)!))
    return key && decryptPayload(key, event.data)
  },
  places: [] as SocketEvents["live:loc"][],
  loseKeys: deleteIdentityKeys,
  chat: (chatId: number): Chat | undefined => app().chats.find(({ id }) => id === chatId),
}

declare global {
  interface Window {
    vm: typeof page
  }
}
window.vm = page
app().on("live:loc", (event) => page.places.push(event))
app().on("message:new", ({ id }) => page.heard.push(id))
if (isSignedIn()) store.start()
