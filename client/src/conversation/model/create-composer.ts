import type { Chat } from "@contract/chat.ts"
import type { PostAccess } from "@contract/message.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { type ApiError, newIdempotencyKey } from "@/core/net/api.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Conversation, ConversationState, SendOptions } from "../engine/conversation.ts"
import { getUnsent, setUnsent, type Unsent } from "../engine/unsent.ts"
import { isBotOrChannel, isChatAdmin } from "../shared/chat-rights.ts"
import { STICKER_PREFIX } from "../shared/copy-text.ts"
import { getDraft, getDraftReply, setDraft, setDraftReply } from "../shared/drafts.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import { previewText } from "../shared/preview-text.ts"
import { slowModeLeft } from "./slow-mode.ts"

const TYPING_STOP_MS = 1500
/** The menu that led here gives the focus back first. */
const FOCUS_MS = 50

export interface ComposerState {
  text: string
  replyTarget: ChatMessage | null
  edited: ChatMessage | null
  /** Who may read the next post of an 18+ channel; null: whoever reads the channel. */
  access: PostAccess | null
}

export interface Composer extends StoreApi<ComposerState> {
  startReply(message: ChatMessage): void
  startEdit(message: ChatMessage): void
  cancelReplyOrEdit(): void
  changeComposerText(text: string): void
  /** Puts it in place of the field's selection. */
  insertEmoji(emoji: string): void
  submitComposer(options?: { silent?: boolean }): void
  sendSticker(id: string): void
  /** The reply part of what is sent. */
  replyOptions(): Pick<SendOptions, "replyToId" | "replyPreview">
  /** Hands out the chosen access of a post, once. */
  takePostAccess(): PostAccess | null
  /** Tells the person how long to wait, when the group's slow mode holds the message back. */
  checkSlowMode(): boolean
  /** The message field, while it is drawn. */
  field: { current: HTMLTextAreaElement | null }
  start(): () => void
}

interface ComposerOptions {
  app: AppStore
  chat: () => Chat
  conversation: Conversation
  toast: ShowToast
  followBottom: () => void
}

/** Of the chats that are open, by id: a send may fail after its chat was closed and opened again. */
const takers = new Map<number, () => void>()

export function createComposer({ app, chat, conversation, toast, followBottom }: ComposerOptions): Composer {
  const { chatId } = conversation
  const store = createStore<ComposerState>(() => ({
    text: getDraft(chatId),
    replyTarget: null,
    edited: null,
    access: null,
  }))
  const { getState: get, setState: set } = store
  const field: Composer["field"] = { current: null }
  /** The reply that the draft was written to; its message may still be on its way. */
  let draftReply = getDraftReply(chatId)
  /** Whether the person changed the text since it was last put into the field. */
  let touched = false
  /** What is in the field since it failed to go out. It stays stored until the person goes on with it. */
  let failed: Unsent | undefined
  let typing: ReturnType<typeof setTimeout> | undefined
  let focusing: ReturnType<typeof setTimeout> | undefined

  const focus = () => field.current?.focus({ preventScroll: true })
  const focusSoon = () => {
    clearTimeout(focusing)
    focusing = setTimeout(focus, FOCUS_MS)
  }

  const stopTyping = () => {
    if (typing === undefined) return
    clearTimeout(typing)
    typing = undefined
    app.getState().emit("typing:stop", { chat_id: chatId })
  }
  const markTyping = () => {
    if (isBotOrChannel(chat())) return
    app.getState().emit("typing:start", { chat_id: chatId })
    clearTimeout(typing)
    typing = setTimeout(stopTyping, TYPING_STOP_MS)
  }

  const setReply = (replyTarget: ChatMessage | null) => {
    draftReply = null
    set({ replyTarget })
    setDraftReply(chatId, replyTarget?.id)
  }

  /** Its text stays where the draft is stored: leaving the edit brings it back. */
  const endEdit = () => {
    touched = false
    set({ edited: null, text: getDraft(chatId) })
    bringBack()
  }

  const takeFailed = () => {
    const taken = failed
    failed = undefined
    if (taken) {
      setUnsent(
        chatId,
        getUnsent(chatId).filter(({ key }) => key !== taken.key),
      )
    }
    return taken
  }

  /** Messages around it are loaded, and it isn't there. */
  const isGone = (id: number) => {
    const { messages, loading, loadError, hasMore } = conversation.getState()
    if (loading || loadError || messages.length === 0 || messages.some((message) => message.id === id)) return false
    return !hasMore || messages.some((message) => hasServerId(message) && message.id < id)
  }

  /** The oldest of what failed, once nothing that the person wrote since then is in its way. */
  function bringBack() {
    const { text: typed, edited: editing, replyTarget, access: chosen } = get()
    if (editing) return
    for (const unsent of getUnsent(chatId)) {
      const { text, edited: id, reply, access = null } = unsent
      // The new text of a message that was deleted meanwhile can only become a new message.
      const edited = id && !isGone(id) ? conversation.getState().messages.find((message) => message.id === id) : null
      const isThere = !edited && !touched && typed === text
      // A draft that an edit covers stays stored, and comes back after it.
      const isFree = !replyTarget && !chosen && (!typed.trim() || (edited && !touched))
      if (edited === undefined || !(isThere || isFree)) continue
      failed = unsent
      touched = false
      set({ text, edited, access })
      if (edited) return
      setDraft(chatId, text)
      setDraftReply(chatId, reply)
      draftReply = reply ?? null
      return findDraftReply()
    }
  }

  const giveBack = (text: string, error: unknown, { key, ...more }: Omit<Unsent, "text">) => {
    const isAnswered = Boolean((error as ApiError).status)
    setUnsent(chatId, [...getUnsent(chatId), { key: isAnswered ? newIdempotencyKey() : key, text, ...more }])
    const take = takers.get(chatId)
    if (take) take()
    // The chat list tells of it.
    else if (!more.edited && !getDraft(chatId)) setDraft(chatId, text)
  }

  const send = async (text: string, options: SendOptions, key = newIdempotencyKey()) => {
    followBottom()
    try {
      await conversation.sendText(text, { ...options, idemKey: key })
    } catch (error) {
      tellFailure(toast, error)
      // In an encrypted chat the message stays in the list, with a way to send it again.
      const { replyToId: reply, access } = options
      if (isBotOrChannel(chat())) giveBack(text, error, { key, reply, access })
    }
  }

  const saveEdit = async (message: ChatMessage, text: string) => {
    takeFailed()
    endEdit()
    try {
      await conversation.editMessage(message, text)
    } catch (error) {
      tellFailure(toast, error)
      giveBack(text, error, { key: newIdempotencyKey(), edited: Number(message.id) })
    }
  }

  /** The server can't read who is answered. */
  const mentionsFor = (replyTarget: ChatMessage | null) => {
    const sender = chat().type === "group" ? replyTarget?.sender_id : undefined
    return sender && sender !== app.getState().user.id ? [sender] : undefined
  }

  const replyOptions: Composer["replyOptions"] = () => {
    const { replyTarget } = get()
    if (!replyTarget || !hasServerId(replyTarget)) return {}
    const { id, sender } = replyTarget
    return { replyToId: id, replyPreview: { id, name: sender?.display_name ?? "", preview: previewText(replyTarget) } }
  }

  const takePostAccess = () => {
    const { access } = get()
    const { type, adult } = chat()
    if (access) set({ access: null })
    return type === "channel" && adult && isChatAdmin(chat()) ? access : null
  }

  const checkSlowMode = () => {
    const left = slowModeLeft(chat(), conversation.getState().messages, app.getState().user.id)
    if (left > 0) toast(`Медленный режим: следующее сообщение — через ${left} с`, "error")
    return left > 0
  }

  const changeComposerText = (text: string) => {
    touched = true
    set({ text })
    if (!get().edited) {
      takeFailed()
      setDraft(chatId, text)
    }
    markTyping()
  }

  /** The answered message may come with the history, or be gone. */
  function findDraftReply() {
    if (draftReply === null) return
    const { messages, loading, loadError } = conversation.getState()
    const replyTarget = messages.find(({ id }) => id === draftReply)
    if (replyTarget) {
      draftReply = null
      set({ replyTarget })
    } else if (!loading && !loadError && messages.length > 0) setReply(null)
  }

  const follow = (state: ConversationState, old: ConversationState) => {
    findDraftReply()
    const { replyTarget } = get()
    if (replyTarget && hasServerId(replyTarget) && isGone(replyTarget.id)) setReply(null)
    // The message that a failed edit belongs to may have come with the history.
    if (old.loading && !state.loading) bringBack()
  }

  return {
    ...store,
    field,
    changeComposerText,
    replyOptions,
    takePostAccess,
    checkSlowMode,

    startReply(message) {
      set({ edited: null })
      setReply(message)
      focus()
    },

    startEdit(message) {
      setReply(null)
      touched = false
      failed = undefined
      set({ edited: message, text: message.payload.text ?? "" })
      focusSoon()
    },

    cancelReplyOrEdit() {
      if (get().edited) {
        takeFailed()
        endEdit()
      } else {
        setReply(null)
        bringBack()
      }
    },

    insertEmoji(emoji) {
      const { text } = get()
      const { selectionStart: start = text.length, selectionEnd: end = text.length } = field.current ?? {}
      changeComposerText(text.slice(0, start) + emoji + text.slice(end))
      const caret = start + emoji.length
      // The field has the new text only after it was drawn.
      requestAnimationFrame(() => field.current?.setSelectionRange(caret, caret))
    },

    submitComposer({ silent } = {}) {
      const { text: typed, edited, replyTarget } = get()
      const text = typed.trim()
      if (!text || (!edited && checkSlowMode())) return
      stopTyping()
      if (edited) return void saveEdit(edited, text)
      const access = takePostAccess()
      const options = { ...replyOptions(), mentions: mentionsFor(replyTarget), silent, access }
      touched = false
      set({ text: "" })
      setDraft(chatId, "")
      setReply(null)
      void send(text, options, takeFailed()?.key)
      bringBack()
    },

    sendSticker(id) {
      const { replyTarget } = get()
      const options = replyOptions()
      setReply(null)
      followBottom()
      conversation.sendText(STICKER_PREFIX + id, options).catch((error) => {
        tellFailure(toast, error)
        if (isBotOrChannel(chat()) && replyTarget && !get().replyTarget) setReply(replyTarget)
      })
    },

    start() {
      bringBack()
      findDraftReply()
      takers.set(chatId, bringBack)
      const stops = [
        conversation.subscribe(follow),
        listen("vm:focus-composer", () => {
          const { text, edited } = get()
          const draft = getDraft(chatId)
          // An answer from a notification was written below what is typed here.
          if (!edited && draft !== text && draft.startsWith(text)) changeComposerText(draft)
          focusSoon()
        }),
      ]
      return () => {
        if (takers.get(chatId) === bringBack) takers.delete(chatId)
        for (const stop of stops) stop()
        clearTimeout(focusing)
        stopTyping()
      }
    },
  }
}
