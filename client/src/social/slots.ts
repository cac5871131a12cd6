import type { Chat } from "@contract/chat.ts"
import type { ComponentType } from "react"
import * as screens from "@/screens.ts"
import type { ChatFolder } from "./neighbours.ts"

interface Closable {
  onClose: () => void
}

/** What the chat list and its sheets open, with what they give it. */
export interface Slots {
  StoriesBar: ComponentType
  /** What a search finds beside the user's own chats. */
  SearchSections: ComponentType<{
    text: string
    /** The search found some of the user's own chats. */
    hasOwn: boolean
    onClear: () => void
    onOpen: (chat: Chat) => void
  }>
  FolderManager: ComponentType<Closable>
  FolderEditor: ComponentType<{ folder: ChatFolder; onClose: (saved: boolean) => void }>
  FolderPicker: ComponentType<Closable & { chat: Chat }>
  ChannelDiscover: ComponentType<{ onOpenChat: (chat: Chat) => void }>
  ChannelCreateForm: ComponentType<{ onCreated: (chat: Chat) => void }>
  P2PInbox: ComponentType<{ onBack: () => void }>
  CallLinksSheet: ComponentType<Closable>
  ShareSheet: ComponentType<Closable & { url: string; title: string; text?: string }>
  AutoDeleteSheet: ComponentType<Closable & { chat: Chat }>
  ReportSheet: ComponentType<Closable & { target: unknown }>
}

/** Those that exist. What is missing shows nothing: no row, no tab, no button. */
export const slots = screens as Partial<Slots>
