/*
 * Describes the components that can draw single kinds of messages, and holds the table they are
 * looked up in. The types fix which props each component may count on, so a component and the row
 * that renders it can be changed apart. The table starts empty and is partial, so whoever reads an
 * entry has to handle its absence.
 */
import type { EscrowRecord, GiftRecord } from "@contract/message.ts"
import type { ComponentType } from "react"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaBox } from "../shared/media-box.ts"
import type {
  ChatMessage,
  ContactPayload,
  GiveawayPayload,
  LinkPreview,
  LocationPayload,
  MoneyPayload,
} from "../shared/message.ts"
import type { RowActions } from "./message-row.tsx"

/**
 * The key may be null, so a component taking these props has to cope with a message that comes
 * without one.
 */
interface OfMedia {
  msg: ChatMessage
  chatKey: ChatKey | null
}
/**
 * Taken from the row's actions by name, so a change of the signature there is noticed here by the
 * type checker.
 */
interface OfCall {
  msg: ChatMessage
  mine: boolean
  onCallBack?: RowActions["onCallBack"]
}

/** What single kinds of messages show, with what the row gives them. */
export interface Bubbles {
  // In place of the whole row: each has the row's element id.
  CallBubble: ComponentType<OfCall>
  CallRequestBubble: ComponentType<OfCall>
  GiftCard: ComponentType<{ msg: ChatMessage; gift: GiftRecord; myId: number }>
  EscrowMsgCard: ComponentType<{ msg: ChatMessage; escrow: EscrowRecord }>

  // Within the bubble.
  StickerImage: ComponentType<{ text: string; selecting?: boolean }>
  LinkPreviewCard: ComponentType<{ preview: LinkPreview; text: string }>
  /**
   * Both actions are optional, whatever the row's own type says, so the card must work where
   * nothing can be unlocked or subscribed to.
   */
  LockedPostCard: ComponentType<
    { msg: ChatMessage; count: number } & Partial<Pick<RowActions, "onUnlock" | "onSubscribe">>
  >
  AlbumGrid: ComponentType<{ items: ChatMessage[]; chatKey: ChatKey | null; onOpenMedia?: (box: MediaBox) => void }>
  OneViewMedia: ComponentType<OfMedia & { mine: boolean; myId: number; isGroup?: boolean }>
  PhotoBubble: ComponentType<OfMedia & { onOpen?: (box: MediaBox) => void }>
  VideoBubble: ComponentType<OfMedia & { onOpen?: (box: MediaBox) => void }>
  RoundVideoBubble: ComponentType<OfMedia>
  /**
   * A string is allowed because a message can have an id before the server gives it a number.
   */
  TranscriptView: ComponentType<{ id: number | string }>
  FileBubble: ComponentType<OfMedia>
  /** `dot`: played marks and transcription are on. */
  VoiceBubble: ComponentType<OfMedia & { mine: boolean; myId: number; dot: boolean }>
  MoneyCard: ComponentType<{ payload: MoneyPayload; mine: boolean }>
  GiveawayCard: ComponentType<{ payload: GiveawayPayload; mine: boolean; myId: number }>
  PollBubble: ComponentType<{
    msg: ChatMessage
    mine: boolean
    isAdmin?: boolean
    onVote?: RowActions["onVote"]
    /**
     * The prop is shorter than the action it stands for, onClosePoll; the type keeps the two
     * alike.
     */
    onClose?: RowActions["onClosePoll"]
  }>
  LocationCard: ComponentType<{ payload: LocationPayload }>
  LiveLocationCard: ComponentType<OfMedia & { mine: boolean }>
  ContactCard: ComponentType<{ payload: ContactPayload }>
  LinkButton: ComponentType<{ msg: ChatMessage }>
}

/** Those that exist. A message whose own is missing shows its one-line preview. */
export const bubbles: Partial<Bubbles> = {}
