import type { Chat } from "@contract/chat.ts"
import type { StoreApi } from "zustand/vanilla"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { newSendId } from "@/core/net/api.ts"
import { whenNotTyping } from "@/core/ui/too-soon.ts"
import type { SendOptions } from "../engine/conversation.ts"
import { isBotOrChannel, isChatAdmin } from "../shared/chat-rights.ts"
import { STICKER_PREFIX } from "../shared/copy-text.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import type { NextAccess } from "../shared/next-access.ts"
import { previewText } from "../shared/preview-text.ts"
import { createLinkPreview, type TypedLink } from "./create-link-preview.ts"
import { createFieldText, type FieldState, type FieldTextOptions, type Words } from "./field-text.ts"
import { applyMark, type MarkdownMark, type Marked } from "./markdown.ts"
import {
  MENTION_ALL_ENTRY,
  type Mentioned,
  mentionIds,
  mentionQuery,
  mentionSuggestions,
  mentionsAll,
} from "./mentions.ts"
import { slowModeLeft } from "./slow-mode.ts"

const TYPING_STOP_MS = 1500
/** The menu that led here gives the focus back first. */
const FOCUS_MS = 50

export interface Composer extends StoreApi<FieldState> {
  startReply(message: ChatMessage): void
  startEdit(message: ChatMessage): void
  cancelReplyOrEdit(): void
  changeComposerText(text: string): void
  /** To be called before anything is put into the field: it goes to the topic that is open now. */
  begin(): void
  /** Puts it in place of the field's selection. */
  insertEmoji(emoji: string): void
  /** Marks what is selected, or takes the mark away. A link needs no selection. */
  mark(mark: MarkdownMark, url?: string): void
  /** Whom the name typed before the caret may mean. */
  mentionsAt(text: string, caret: number): Mentioned[]
  /** Offers nobody for this "@" any more. */
  closeMentions(text: string, caret: number): void
  /** Puts the @name in place of what is typed of it. */
  mention(user: Mentioned): void
  /** The card of the typed address. */
  link: TypedLink
  submitComposer(options?: { silent?: boolean }): void
  sendSticker(id: string): void
  /** The reply part of what is sent. */
  replyOptions(): Pick<SendOptions, "replyToId" | "replyPreview">
  /** Like the answer above, and takes it off: what is sent next answers nothing. */
  takeReply(): Pick<SendOptions, "replyToId" | "replyPreview">
  /** What is written now. It stays in the field. */
  readWords(): Omit<Words, "access" | "sendId">
  /** Empties the field. They come back with the next start, unless they were sealed or dropped by then. */
  takeWords(): Words
  /** The words are safe elsewhere: nothing of them is kept. */
  dropWords(words: Words): void
  /** Hands out the chosen access of a post, once. */
  takePostAccess(): NextAccess | null
  /** Tells the person how long to wait, when the group's slow mode holds the message back. */
  checkSlowMode(): boolean
  focusSoon(): void
  /** Lets a computer's keyboard write on. On a phone the keyboard would come up over what is being read. */
  takeKeyboard(): void
  /** The message field, while it is drawn. */
  field: { current: HTMLTextAreaElement | null }
  start(): () => void
}

/**
 * Drawn with a draft in it, a field has its caret before the words: what is written or picked next would land there. A new
 * value moves it behind them and leaves the focus alone, or a phone's keyboard could come up with every chat.
 */
function leaveCaretBehind(field: HTMLTextAreaElement | null): void {
  if (field?.selectionEnd !== 0) return
  const { value } = field
  field.value = ""
  field.value = value
}

interface ComposerOptions extends FieldTextOptions {
  app: AppStore
  chat: () => Chat
  followBottom: () => void
}

export function createComposer(options: ComposerOptions): Composer {
  const { app, chat, conversation, toast, topic, followBottom } = options
  const { chatId } = conversation
  const fieldText = createFieldText(options)
  const { store, begin, change } = fieldText
  const { getState: get, setState: set } = store
  const field: Composer["field"] = { current: null }
  /** The text up to an "@" that shall mean nobody. */
  let plainAt: string | null = null
  const link = createLinkPreview()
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

  const otherMembers = () => {
    const me = app.getState().user.id
    // The copy of the chat that this device kept has no members: then those are known who have written lately.
    const senders = () => new Map(conversation.getState().messages.map(({ sender }) => [sender.id, sender])).values()
    return (chat().members ?? [...senders()]).filter(({ id, is_bot }) => id !== me && !is_bot)
  }
  /** The server can't read who is meant. */
  const mentionsFor = (text: string, replyTarget: ChatMessage | null) => {
    if (chat().type !== "group") return {}
    const me = app.getState().user.id
    const ids = mentionIds(text, otherMembers())
    const answered = replyTarget?.sender_id
    if (answered && answered !== me && !ids.includes(answered)) ids.push(answered)
    return {
      mentions: ids.length > 0 ? ids : undefined,
      mentionAll: (isChatAdmin(chat()) && mentionsAll(text)) || undefined,
    }
  }

  const replyOptions: Composer["replyOptions"] = () => {
    const { replyTarget } = get()
    if (!replyTarget || !hasServerId(replyTarget)) return {}
    const { id, sender } = replyTarget
    return { replyToId: id, replyPreview: { id, name: sender?.display_name ?? "", preview: previewText(replyTarget) } }
  }

  const takeReply = () => {
    const options = replyOptions()
    if (get().replyTarget) change({ replyTarget: null })
    return options
  }

  /** All topics may be shown meanwhile. Whoever has chosen another one sends it there. */
  const begunIn = (): Pick<SendOptions, "topicId"> => {
    if (!chat().topics) return {}
    const { replyTarget, topic: begun } = get()
    if (replyTarget) return { topicId: replyTarget.topic_id ?? 0 }
    return topic() === "all" && begun ? { topicId: begun } : {}
  }

  const readWords = () => {
    const { text, replyTarget } = get()
    return { ...replyOptions(), ...begunIn(), caption: text.trim(), ...mentionsFor(text, replyTarget) }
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
    change({ text })
    markTyping()
  }

  /** The selection shows once the field has the new text. */
  const write = ({ text, start, end }: Marked) => {
    changeComposerText(text)
    requestAnimationFrame(() => {
      focus()
      field.current?.setSelectionRange(start, end)
    })
  }
  /** The field's own text and selection. */
  const written = (): Marked => {
    const { text } = get()
    const { selectionStart: start = text.length, selectionEnd: end = text.length } = field.current ?? {}
    return { text, start, end }
  }
  const mentionsAt: Composer["mentionsAt"] = (text, caret) => {
    const typed = chat().type === "group" && !get().edited && mentionQuery(text, caret)
    if (!typed || text.slice(0, typed.from + 1) === plainAt) return []
    const isAll = isChatAdmin(chat()) && ["все", "all"].some((word) => word.startsWith(typed.query))
    return [...(isAll ? [MENTION_ALL_ENTRY] : []), ...mentionSuggestions(otherMembers(), typed.query)]
  }

  return {
    ...store,
    field,
    changeComposerText,
    begin,
    replyOptions,
    takeReply,
    readWords,
    takePostAccess,
    checkSlowMode,
    focusSoon,
    takeKeyboard: () => void (matchMedia("(hover: hover)").matches && whenNotTyping(focus)),
    link,
    mentionsAt,
    closeMentions(text, caret) {
      const typed = mentionQuery(text, caret)
      plainAt = typed && text.slice(0, typed.from + 1)
    },

    mark(mark, url) {
      const marked = written()
      if (marked.start < marked.end || !mark.mark) write(applyMark(marked, mark, url))
    },

    mention({ username }) {
      const { text, end } = written()
      const typed = mentionQuery(text, end)
      if (!typed) return
      const before = `${text.slice(0, typed.from)}@${username} `
      write({ text: before + text.slice(end), start: before.length, end: before.length })
    },

    takeWords() {
      const words = { ...readWords(), access: takePostAccess(), sendId: newSendId() }
      stopTyping()
      fieldText.takeWords(words)
      return words
    },
    dropWords: fieldText.dropWords,
    startReply(message) {
      fieldText.startReply(message)
      focus()
    },
    startEdit(message) {
      fieldText.startEdit(message)
      focusSoon()
    },
    cancelReplyOrEdit: fieldText.cancelReplyOrEdit,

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
      if (edited) return fieldText.handOverEdit(edited, text)
      followBottom()
      const access = takePostAccess()
      const preview = link.take(text)
      const more = { ...begunIn(), ...mentionsFor(text, replyTarget), silent, access, preview }
      const options = { ...replyOptions(), ...more }
      fieldText.handOver({ text, reply: options.replyToId, access }, (sendId) =>
        conversation.sendText(text, { ...options, sendId }),
      )
    },

    sendSticker(id) {
      const options = takeReply()
      followBottom()
      conversation.sendText(STICKER_PREFIX + id, options).catch((error) => tellFailure(toast, error))
    },

    start() {
      leaveCaretBehind(field.current)
      const stops = [
        fieldText.start(),
        store.subscribe(({ text }) => {
          if (plainAt !== null && !text.startsWith(plainAt)) plainAt = null
        }),
        listen("vm:focus-composer", () => {
          fieldText.takeAnswer()
          focusSoon()
        }),
      ]
      return () => {
        for (const stop of stops) stop()
        clearTimeout(focusing)
        stopTyping()
      }
    },
  }
}
