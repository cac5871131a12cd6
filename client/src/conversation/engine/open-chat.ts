import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import type { AppContextValue, AppStore } from "@/core/chats/app-store.ts"
import { removeMessages } from "@/core/chats/remove-messages.ts"
import { getAccountId } from "@/core/net/session.ts"
import { uploadCancelled } from "@/core/net/uploads.ts"
import { chatRings } from "@/core/vault/key-store.ts"
import { dropMedia } from "@/core/vault/media-vault.ts"
import { isBotOrChannel } from "../shared/chat-rights.ts"
import { mapMessage } from "../shared/decode.ts"
import { type ChatMessage, hasServerId, type ServerChatMessage } from "../shared/message.ts"
import type { ConversationState } from "./conversation.ts"
import { isBeingDeleted } from "./deletions.ts"
import { addMessage } from "./message-list.ts"

type Edit = (list: ChatMessage[], hasMore: boolean) => ChatMessage[]

/** What the parts of the engine share: the state of one open chat and the ways to change it. */
export interface OpenChat {
  id: number
  store: StoreApi<ConversationState>
  app: () => AppContextValue
  /** The chat's newest record. */
  record(): Chat
  /** Bot chats and channels carry plain messages and have no key. Where this device holds one, all is sealed. */
  isSealed: boolean
  isAtBottom(): boolean
  /** To be called right before a request: whoever has signed in since must not say what the person before wanted to say. */
  checkAccount(): void
  /** Every change of the list but the joining of a page. */
  change(edit: Edit): void
  add(row: Message): ServerChatMessage
  /** Takes messages out of the list, and their files from this device. */
  remove(ids: (number | string)[]): void
  /** Takes a message out of the list while it is being deleted, and returns it: it may have to come back. */
  takeOut(id: number): ServerChatMessage | undefined
  /** Takes messages out of the list; their files stay. */
  hide(ids: (number | string)[]): void
  isGone(message: Pick<Message, "id">): boolean
  /**
   * Notes the changes from now on. `replay` makes them again on a list that holds a page which was on its way
   * meanwhile: what came since the server wrote it would vanish.
   */
  note(): { replay: Edit; end: () => void }
}

export interface OpenChatOptions {
  app: AppStore
  chat: Chat
  isAtBottom?: () => boolean
}

export function openChat({ app, chat, isAtBottom = () => true }: OpenChatOptions): OpenChat {
  const store = createStore<ConversationState>()(() => ({
    messages: [],
    loading: true,
    loadError: false,
    gate: null,
    hasMore: false,
    progress: null,
    scheduled: [],
    chatKey: null,
  }))
  const notes = new Set<Edit[]>()
  /** Answers that were on their way would bring deleted messages back. */
  const gone = new Set<number | string>()

  const change = (edit: Edit) => {
    for (const note of notes) note.push(edit)
    const { messages, hasMore } = store.getState()
    const next = edit(messages, hasMore)
    if (next !== messages) store.setState({ messages: next })
  }

  const withoutGone = (list: ChatMessage[]) => (gone.size ? removeMessages(list, (id) => gone.has(id)) : list)

  const without = (list: ChatMessage[], id: number) => list.filter((message) => message.id !== id)

  const hide = (ids: (number | string)[]) => {
    for (const id of ids) gone.add(id)
    change(withoutGone)
  }

  return {
    id: chat.id,
    store,
    app: app.getState,
    record: () => app.getState().chats.find(({ id }) => id === chat.id) ?? chat,
    get isSealed() {
      return !isBotOrChannel(chat) || chatRings.has(chat.id)
    },
    isAtBottom,
    checkAccount() {
      if (getAccountId() !== app.getState().user.id) throw uploadCancelled()
    },
    change,
    add(row) {
      const message = mapMessage(row, store.getState().chatKey) as ServerChatMessage
      // Deleted while its answer was on its way, it still takes the copy along.
      change((list, hasMore) => {
        const next = withoutGone(addMessage(list, message, hasMore))
        return isBeingDeleted(row.id) ? without(next, row.id) : next
      })
      return message
    },
    remove(ids) {
      for (const id of ids) if (typeof id === "number") dropMedia(id).catch(() => {})
      hide(ids)
    },
    takeOut(id) {
      const { messages } = store.getState()
      // It may come back: answers go on quoting it.
      change((list) => without(list, id))
      return messages.filter(hasServerId).find((message) => message.id === id)
    },
    hide,
    isGone: ({ id }) => gone.has(id) || isBeingDeleted(id),
    note() {
      const edits: Edit[] = []
      notes.add(edits)
      return {
        replay: (list, hasMore) => edits.reduce((result, edit) => edit(result, hasMore), list),
        end: () => void notes.delete(edits),
      }
    },
  }
}
