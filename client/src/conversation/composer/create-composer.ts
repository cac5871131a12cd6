import type { Chat } from "@contract/chat.ts"
import type { PostAccess } from "@contract/message.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { tellFailure } from "@/core/use-action.ts"
import type { AppStore } from "@/core/use-app.ts"
import { listen } from "@/core/window-events.ts"
import type { Conversation, SendOptions } from "../engine/conversation.ts"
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

/** What failed to go out and is shown nowhere else: a new message, or the new text of an old one. */
type Unsent = ComposerState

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
  const unsent: Unsent[] = []
  /** The reply that the draft was written to; its message may still be on its way. */
  let draftReply = getDraftReply(chatId)
  /** Whether the person changed the text since it was last put into the field. */
  let touched = false
  let typing: ReturnType<typeof setTimeout> | undefined
  let focusing: ReturnType<typeof setTimeout> | undefined
  let open = false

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

  /** The oldest of what failed, once nothing that the person wrote since then is in its way. */
  function bringBack() {
    const now = get()
    const [last] = unsent
    // A draft that an edit covers stays stored, and comes back after it.
    const isFree = last?.edited ? !now.replyTarget && (!touched || !now.text.trim()) : !now.text.trim()
    if (!last || now.edited || !isFree) return
    unsent.shift()
    const { text, edited } = last
    touched = false
    if (edited) return set({ text, edited })
    setDraft(chatId, text)
    set({ text, access: now.access ?? last.access })
    if (!now.replyTarget) setReply(last.replyTarget)
  }

  const giveBack = (last: Partial<Unsent> & Pick<Unsent, "text">) => {
    unsent.push({ edited: null, replyTarget: null, access: null, ...last })
    if (open) bringBack()
    else keepUnsent()
  }

  /** For the next time the chat is opened. */
  function keepUnsent() {
    const texts = unsent.splice(0).filter(({ edited }) => !edited)
    setDraft(chatId, [getDraft(chatId), ...texts.map(({ text }) => text)].filter(Boolean).join("\n"))
  }

  const send = async (text: string, options: SendOptions, replyTarget: ChatMessage | null) => {
    followBottom()
    try {
      await conversation.sendText(text, options)
    } catch (error) {
      tellFailure(toast, error)
      // In an encrypted chat the message stays in the list, with a way to send it again.
      if (isBotOrChannel(chat())) giveBack({ text, replyTarget, access: options.access ?? null })
    }
  }

  const saveEdit = async (message: ChatMessage, text: string) => {
    endEdit()
    try {
      await conversation.editMessage(message, text)
    } catch (error) {
      tellFailure(toast, error)
      giveBack({ text, edited: message })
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
    if (!get().edited) setDraft(chatId, text)
    markTyping()
  }

  /** The answered message may come with the history, or be gone. */
  const findDraftReply = () => {
    if (draftReply === null) return
    const { messages, loading, loadError } = conversation.getState()
    const replyTarget = messages.find(({ id }) => id === draftReply)
    if (replyTarget) {
      draftReply = null
      set({ replyTarget })
    } else if (!loading && !loadError && messages.length > 0) setReply(null)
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
      set({ edited: message, text: message.payload.text ?? "" })
      focusSoon()
    },

    cancelReplyOrEdit() {
      if (get().edited) endEdit()
      else setReply(null)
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
      void send(text, options, replyTarget)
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
      open = true
      findDraftReply()
      const stops = [
        conversation.subscribe(findDraftReply),
        listen("vm:focus-composer", () => {
          if (!get().text) set({ text: getDraft(chatId) })
          focusSoon()
        }),
      ]
      return () => {
        open = false
        for (const stop of stops) stop()
        clearTimeout(focusing)
        stopTyping()
        keepUnsent()
      }
    },
  }
}
