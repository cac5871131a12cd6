import type { Chat } from "@contract/chat.ts"
import type { SocketEvents } from "@contract/events.ts"
import type { Message } from "@contract/message.ts"
import { type CallEngine, createCallEngine } from "@/calls/one/call-engine.ts"
import type { Conversation } from "@/conversation/engine/conversation.ts"
import { createConversation } from "@/conversation/engine/create-conversation.ts"
import { flushOutbox, hasUnsent } from "@/conversation/engine/for-core.ts"
import { letters } from "@/conversation/engine/sealed-send.ts"
import { type ChatMessage, hasServerId } from "@/conversation/shared/message.ts"
import { previewText } from "@/conversation/shared/preview-text.ts"
import type { AppContextValue } from "@/core/chats/app-store.ts"
import { setConversationLoader } from "@/core/chats/conversation-loader.ts"
import { isSharingLiveHere, startLiveLocation, stopLiveLocation } from "@/core/chats/live-location.ts"
import * as api from "@/core/net/api.ts"
import * as mirrors from "@/core/net/mirrors.ts"
import * as report from "@/core/net/net-report.ts"
import * as effect from "@/core/net/one-effect.ts"
import * as session from "@/core/net/session.ts"
import * as uploads from "@/core/net/uploads.ts"
import { createSessionStore } from "@/core/session/session-store.ts"
import { type ChatKey, decryptPayload, encryptPayload, fetchChatKey } from "@/core/vault/chat-keys.ts"
import { deleteIdentityKeys } from "@/core/vault/key-store.ts"
import { getStoredMedia, loadMessageMedia, storeMedia } from "@/core/vault/media-vault.ts"

// What a page without screens runs. The tests drive it from outside.

const logouts: (string | undefined)[] = []
const store = createSessionStore({ onLoggedOut: (reason) => logouts.push(reason) })
const app = () => store.getState()

const vm = {
  store,
  app,
  api: api.api,
  logouts,
  /** Ids of the messages that a subscription from the very start has heard of. */
  heard: [] as number[],
  base: mirrors.getBase,
  /** What the session showed before any network answered. */
  first: { ready: app().ready, chats: app().chats.map(({ id }) => id) },

  async write(chatId: number, text: string, more: object = {}): Promise<Message> {
    const key = (await fetchChatKey(vm.chat(chatId)!))!
    const client_id = crypto.randomUUID()
    const content = encryptPayload(key, { t: "text", text })
    const body = { type: "e2e", content, key_version: key.version, client_id, ...more }
    return (await vm.api<{ message: Message }>(`/api/chats/${chatId}/messages`, { method: "POST", body })).message
  },

  /** The text of a chat's last message, opened with this device's keys. */
  async lastText(chatId: number): Promise<string | undefined> {
    const chat = vm.chat(chatId)
    if (!chat?.last_message) return undefined
    const key = await fetchChatKey(chat)
    return key ? decryptPayload(key, chat.last_message.content).text : undefined
  },

  keyVersion: async (chatId: number): Promise<number | undefined> => (await fetchChatKey(vm.chat(chatId)!))?.version,
  startLiveLocation,
  stopLiveLocation,
  isSharingLiveHere,
  /** Where the last position that was heard of lies, opened with this device's keys. */
  async lastPlace(): Promise<unknown> {
    const event = vm.places.at(-1)
    const key = event && (await fetchChatKey(vm.chat(event.chat_id)!))
    return key && decryptPayload(key, event.data)
  },
  places: [] as SocketEvents["live:loc"][],
  loseKeys: deleteIdentityKeys,
  chat: (chatId: number): Chat | undefined => app().chats.find(({ id }) => id === chatId),
}

let engine: CallEngine | undefined

/** Calls between two people; `lost` are events that this page sends in vain, once each. */
const calls = {
  lost: new Set<string>(),
  get engine(): CallEngine {
    const { emit, ...rest } = app()
    const lossy: AppContextValue = {
      ...rest,
      emit: (event, payload) => calls.lost.delete(event) || emit(event, payload),
    }
    engine ??= createCallEngine({ ...store, getState: () => ({ ...app(), ...lossy }) }, () => {})
    return engine
  },
  /** What the call screen would say. */
  status: () => calls.engine.getState().call?.status ?? "none",
}

let open: Conversation | null = null

/** One open chat. */
const talk = {
  flushOutbox,
  getStoredMedia,
  hasUnsent,
  storeMedia,
  /** Nothing waits for the chat's key: a restart loses none of it. */
  isSealed: () => letters.size === 0,
  download: (message: ChatMessage, key: ChatKey | null): Promise<Blob> =>
    hasServerId(message) ? loadMessageMedia(message, key, {}) : Promise.reject(new Error("Not sent yet")),
  get chat(): Conversation {
    if (!open) throw new Error("No chat is open")
    return open
  },
  openChat(chatId: number) {
    open?.stop()
    open = createConversation({ app: store, chat: vm.chat(chatId)! })
    open.start()
  },
  /** Every message as its reader sees it; behind a "…" what is on its way, behind a "!" what failed. */
  lines: (): string[] =>
    talk.chat.getState().messages.map((message) => {
      const mark = message.pending ? "…" : message.failed ? "!" : ""
      return previewText(message) + mark
    }),
  ids: () => talk.chat.getState().messages.map(({ id }) => id),
  /** A file whose bytes can be told apart from any other's. */
  makeFile(name: string, mb: number): File {
    const part = crypto.getRandomValues(new Uint8Array(65_536))
    return new File(new Array(mb * 16).fill(part), name, { type: "application/zip" })
  },
}

const modules = { api, effect, mirrors, report, session, uploads }

declare global {
  var core: typeof modules
  interface Window {
    vm: typeof vm
    calls: typeof calls
    talk: typeof talk
    /** Set before the page loads, it leaves the requests to the test: no session lives by them. */
    idle?: boolean
  }
}
Object.assign(window, { vm, calls, talk, core: modules })
setConversationLoader(() => import("@/conversation/engine/for-core.ts"))
app().on("live:loc", (event) => vm.places.push(event))
app().on("message:new", ({ id }) => vm.heard.push(id))
if (session.isSignedIn() && !window.idle) store.start()
