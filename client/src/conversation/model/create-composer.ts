import type { Chat } from "@contract/chat.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { expiryOf } from "@/core/chats/expiry.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { type ApiError, newSendId } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Conversation, ConversationState, SendOptions } from "../engine/conversation.ts"
import { lastServerId } from "../engine/message-list.ts"
import { isBotOrChannel, isChatAdmin } from "../shared/chat-rights.ts"
import { STICKER_PREFIX } from "../shared/copy-text.ts"
import {
  currentDraft,
  dropUnsent,
  getDraft,
  getDraftAccess,
  getUnsent,
  giveBack,
  keepUnsent,
  lastEdit,
  layDraftAside,
  layEditsAside,
  onDraftElsewhere,
  onDraftWritten,
  onGivenBack,
  putUnsent,
  setDraft,
  setDraftAccess,
  setDraftReply,
  setDraftTopic,
  type Unsent,
} from "../shared/drafts.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import type { NextAccess } from "../shared/next-access.ts"
import { previewText } from "../shared/preview-text.ts"
import { chatMemory } from "./chat-memory.ts"
import { createLinkPreview, type TypedLink } from "./create-link-preview.ts"
import type { TopicChoice } from "./create-topics.ts"
import { applyMark, type MarkdownMark, type Marked } from "./marks.ts"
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

export interface ComposerState {
  text: string
  replyTarget: ChatMessage | null
  edited: ChatMessage | null
  /** Where what the field holds was begun, in a group with topics. */
  topic?: number
  /** Who may read the next post of an 18+ channel; null: whoever reads the channel. */
  access: NextAccess | null
}

/** What goes out with a file. */
export type Words = Pick<
  SendOptions,
  "replyToId" | "replyPreview" | "topicId" | "mentions" | "mentionAll" | "access"
> & {
  caption: string
  sendId: string
}

export interface Composer extends StoreApi<ComposerState> {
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
  /** The same; what is sent next answers nothing. */
  takeReply(): Pick<SendOptions, "replyToId" | "replyPreview">
  /** What is written now. It stays in the field. */
  readWords(): Omit<Words, "access" | "sendId">
  /** Empties the field. They come back with the next start, unless they were sealed or dropped by then. */
  takeWords(): Words
  /** They have arrived. */
  dropWords(words: Words): void
  /** They haven't, and nothing will send them. */
  giveBackWords(words: Words): void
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

const unsentOf = ({ sendId: key, caption: text, replyToId: reply, access }: Words): Unsent => ({
  key,
  text,
  reply,
  access,
})

interface ComposerOptions {
  app: AppStore
  chat: () => Chat
  conversation: Conversation
  toast: ShowToast
  followBottom: () => void
  topic: () => TopicChoice
  /** Photos or files lie in the field. */
  hasFiles: () => boolean
}

/** A price outlives the screen, as text and photos do: otherwise they would go out free the next time. */
const memory = chatMemory((chatId) => {
  const access = getDraftAccess(chatId)
  const store = createStore<ComposerState>(() => ({ text: "", replyTarget: null, edited: null, access }))
  store.subscribe((now, old) => now.access !== old.access && setDraftAccess(chatId, now.access))
  return store
})

export function createComposer({
  app,
  chat,
  conversation,
  toast,
  followBottom,
  topic,
  hasFiles,
}: ComposerOptions): Composer {
  const { chatId } = conversation
  const store = memory(chatId)
  const { getState: get, setState: set } = store
  const field: Composer["field"] = { current: null }
  /** The send id of what was put into the field. Null once the person has changed it: then it is something new. */
  let key: string | null = null
  /** The person has changed the text since it was put there. */
  let isChanged = false
  /** The reply that the draft was written to; its message may still be on its way. */
  let draftReply: number | null = null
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

  /** Messages around it are loaded, and it isn't there. */
  const isGone = (id: number) => {
    const { messages, loading, loadError, gate, hasMore } = conversation.getState()
    if (loading || loadError || gate || messages.some((message) => message.id === id)) return false
    return !hasMore || messages.some((message) => hasServerId(message) && message.id < id)
  }

  const begin = () => {
    const { text, edited } = get()
    if (!edited && !text.trim() && !hasFiles()) set({ topic: Number(topic()) || undefined })
  }
  /** All topics may be shown meanwhile. Whoever has chosen another one sends it there. */
  const begunIn = (): Pick<SendOptions, "topicId"> => {
    if (!chat().topics) return {}
    const { replyTarget, topic: begun } = get()
    if (replyTarget) return { topicId: replyTarget.topic_id ?? 0 }
    return topic() === "all" && begun ? { topicId: begun } : {}
  }

  /** What the person wrote or chose is the draft from now on. An edit leaves the draft as it is, and is kept beside it. */
  const change = (patch: Partial<ComposerState>) => {
    begin()
    set(patch)
    if (patch.text !== undefined) isChanged = true
    const { text, edited, replyTarget, topic } = get()
    if (plainAt !== null && !text.startsWith(plainAt)) plainAt = null
    if (edited && key && text.trim()) {
      return putUnsent(chatId, { key, text, edited: Number(edited.id), begun: "last", until: expiryOf(edited) })
    }
    if (key) dropUnsent(chatId, key)
    if (edited) return
    key = null
    if (patch.replyTarget !== undefined) draftReply = null
    setDraft(chatId, text)
    setDraftReply(chatId, draftReply ?? replyTarget?.id)
    setDraftTopic(chatId, text.trim() ? topic : undefined)
  }

  const dropReply = () => {
    draftReply = null
    set({ replyTarget: null })
    setDraftReply(chatId, null)
  }
  /** The answered message may come with the history, or be gone. */
  const findDraftReply = () => {
    if (draftReply === null) return
    const { messages, loading, loadError } = conversation.getState()
    const replyTarget = messages.find(({ id }) => id === draftReply)
    if (replyTarget) {
      draftReply = null
      set({ replyTarget })
    } else if (!loading && !loadError && messages.length > 0) dropReply()
  }

  /** Only its answer was lost: the list shows it. */
  const hasArrived = ({ text, edited, after }: Unsent) => {
    const me = app.getState().user.id
    // The same words may have been there before.
    const isNew = (message: ChatMessage) =>
      message.sender_id === me && hasServerId(message) && after !== undefined && message.id > after
    return conversation
      .getState()
      .messages.some((message) => message.payload.text === text && (edited ? message.id === edited : isNew(message)))
  }

  /** Puts the draft into the field. An edit that didn't arrive or was left covers it, once its message is loaded. */
  const fill = () => {
    plainAt = null
    isChanged = false
    for (const unsent of getUnsent(chatId)) {
      const { text, edited: id, begun } = unsent
      const edited = conversation.getState().messages.find((message) => message.id === id)
      if (hasArrived(unsent)) dropUnsent(chatId, unsent.key)
      else if (edited && begun !== "aside") {
        key = unsent.key
        return set({ text, edited, replyTarget: null })
      } else if (id && isGone(id)) {
        // The message was deleted meanwhile: a new text that was sent can only become a new one.
        if (begun) dropUnsent(chatId, unsent.key)
        else putUnsent(chatId, { key: unsent.key, text })
      }
    }
    const draft = currentDraft(chatId)
    key = draft.key ?? newSendId()
    draftReply = draft.reply ?? null
    set({
      text: draft.text,
      topic: draft.topic,
      edited: null,
      replyTarget: null,
      ...(draft.key && { access: draft.access ?? null }),
    })
    findDraftReply()
  }
  /** Fills it anew, unless the person is busy with it. */
  const refill = () => {
    const { text, edited, replyTarget, access } = get()
    if (!edited && !replyTarget && !access && (key || !text.trim())) fill()
  }

  /** Kept until it has arrived: neither a failure nor a closed app may lose it. */
  const hand = async (unsent: Unsent, send: () => Promise<unknown>) => {
    keepUnsent(chatId, unsent)
    try {
      await send()
      dropUnsent(chatId, unsent.key)
    } catch (error) {
      tellFailure(toast, error)
      // In an encrypted chat the message stays in the list, with a way to send it again.
      if (!unsent.edited && !isBotOrChannel(chat())) return
      // The server would repeat a refusal.
      giveBack(chatId, unsent, isAnswered(error as ApiError) ? newSendId() : unsent.key)
    }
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

  const follow = (state: ConversationState, old: ConversationState) => {
    findDraftReply()
    const { replyTarget, edited } = get()
    const now = edited && state.messages.find(({ id }) => id === edited.id)
    // Another tab or device has saved a newer text: this one would take its place.
    if (now && now.payload.text !== edited.payload.text && !isChanged) fill()
    if (replyTarget && hasServerId(replyTarget) && isGone(replyTarget.id)) dropReply()
    // The message that an edit belongs to may have come with the history.
    if (old.loading && !state.loading) refill()
  }

  fill()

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
    takeKeyboard: () => void (matchMedia("(hover: hover)").matches && focus()),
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
      if (words.caption) keepUnsent(chatId, unsentOf(words))
      change({ text: "", replyTarget: null })
      refill()
      return words
    },
    dropWords: ({ sendId }) => dropUnsent(chatId, sendId),
    giveBackWords(words) {
      const { caption, replyToId, access } = words
      // A text takes the same way without a file, where its id must be a new one.
      if (caption) return giveBack(chatId, unsentOf(words), newSendId())
      const replyTarget = conversation.getState().messages.find(({ id }) => id === replyToId)
      if (!get().edited)
        set((now) => ({ access: now.access ?? access, replyTarget: now.replyTarget ?? replyTarget ?? null }))
    },

    startReply(replyTarget) {
      // The field keeps the text of an edit that this ends. The draft below it comes back afterwards.
      if (get().edited) layDraftAside(chatId, newSendId())
      change({ edited: null, replyTarget })
      focus()
    },

    startEdit(message) {
      layEditsAside(chatId)
      const begun = getUnsent(chatId).find(({ edited }) => edited === message.id)
      key = begun?.key ?? newSendId()
      isChanged = false
      const text = lastEdit(chatId, Number(message.id))?.text ?? message.payload.text ?? ""
      set({ edited: message, replyTarget: null, text })
      focusSoon()
    },

    cancelReplyOrEdit() {
      if (get().edited) {
        if (key) dropUnsent(chatId, key)
        fill()
      } else {
        change({ replyTarget: null })
        refill()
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
      const sendId = key ?? newSendId()
      if (edited) {
        void hand({ key: sendId, text, edited: Number(edited.id) }, () => conversation.editMessage(edited, text))
      } else {
        followBottom()
        const access = takePostAccess()
        const preview = link.take(text)
        const options = {
          ...replyOptions(),
          ...begunIn(),
          ...mentionsFor(text, replyTarget),
          silent,
          access,
          preview,
          sendId,
        }
        const after = lastServerId(conversation.getState().messages) ?? 0
        const unsent = { key: sendId, text, reply: options.replyToId, after, access }
        void hand(unsent, () => conversation.sendText(text, options))
        setDraft(chatId, "")
        setDraftReply(chatId, null)
      }
      fill()
    },

    sendSticker(id) {
      const { replyTarget } = get()
      const options = takeReply()
      followBottom()
      conversation.sendText(STICKER_PREFIX + id, options).catch((error) => {
        tellFailure(toast, error)
        if (isBotOrChannel(chat()) && replyTarget && !get().replyTarget) change({ replyTarget })
      })
    },

    start() {
      refill()
      const stops = [
        conversation.subscribe(follow),
        // Its request may have begun before this chat was closed and opened again.
        onGivenBack(refill),
        onDraftWritten((id) => id === chatId && !get().edited && fill()),
        onDraftElsewhere(chatId, (old, text) => {
          if (get().edited || get().text !== old) return
          // Left standing here, it would be sent twice.
          key = null
          set({ text, ...(!text && { replyTarget: null }) })
        }),
        listen("vm:focus-composer", () => {
          const { text, edited } = get()
          const draft = getDraft(chatId)
          // An answer from a notification was written below what is typed here.
          if (!edited && draft !== text && draft.startsWith(text)) changeComposerText(draft)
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
