import type { Message } from "@contract/message.ts"
import type { ChatKey } from "./chat-keys.ts"

export interface MediaInfo {
  id: number
  chat: number | null
  /** Bytes of the plain file. */
  size: number
  /** Milliseconds since 1970; 0 when unknown. */
  at: number
}

export interface MediaStats {
  count: number
  bytes: number
  /** Largest first. */
  chats: { chat: number | null; count: number; bytes: number }[]
}

export type MediaMessage = Pick<Message, "id" | "file_url"> & { chat_id?: number; meta?: Message["meta"] | null }
export type MediaPayload = { mime?: string; url?: string }

const later = (): never => {
  throw new Error("not built yet")
}

export const openMediaVault = (_identityPriv: Uint8Array, _identityPub: string): Promise<void> => later()
export const resetMediaVault = (): void => later()
export const getStoredMedia = (_id: number): Promise<Blob | null> => later()
/** Never fails. Answers whether the file lies on the disk; otherwise memory holds it. */
export const storeMedia = (
  _id: number,
  _file: Blob,
  _mime: string,
  _chat?: number | null,
  _at?: number,
): Promise<boolean> => later()
export const loadMessageMedia = (_message: MediaMessage, _key: ChatKey | null, _payload: MediaPayload): Promise<Blob> =>
  later()
export const mediaObjectUrl = (_message: MediaMessage, _key: ChatKey | null, _payload: MediaPayload): Promise<string> =>
  later()
export const dropMedia = (_id: number): Promise<void> => later()
export const listMedia = (): Promise<MediaInfo[]> => later()
export const mediaStats = (): Promise<MediaStats> => later()
/** No chat: everything of this account; null: what has no chat. */
export const clearMedia = (_chat?: number | null): Promise<number> => later()
export const getMediaKeepDays = (): number => later()
export const setMediaKeepDays = (_days: number): void => later()
export const pruneMedia = (_days?: number): Promise<number> => later()
