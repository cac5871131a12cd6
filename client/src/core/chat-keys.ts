import type { Chat, ChatReply, SealedKeyEntry } from "@contract/chat.ts"
import type { Sealed } from "@contract/common.ts"
import type { User } from "@contract/user.ts"

/** Key version to key. Negative versions are keys that the server no longer lists. */
export type ChatKeyRing = Map<number, Uint8Array>

/** The current key of a chat, carrying the others. */
export type ChatKey = Uint8Array & {
  version: number
  /** Every key, highest version first. */
  ring: Uint8Array[]
  /** The versions that may be given to others, highest first. */
  versions: [number, Uint8Array][]
}

export type KeyReceiver = Pick<User, "id" | "identity_pub">

export interface FetchKeyOptions {
  /** Versions to keep from this device when the server lacks them. */
  versions?: number[]
  /** Milliseconds. */
  timeout?: number
}

const later = (): never => {
  throw new Error("not built yet")
}

export const fetchChatKey = (_chat: Chat, _options?: FetchKeyOptions): Promise<ChatKey | null> => later()
export const localChatKey = (_chat: Chat): Promise<ChatKey | null> => later()
export const saveKeyRing = (_chatId: number, _ring: ChatKeyRing): Promise<void> => later()
export const saveChatKey = (_chatId: number, _key: Uint8Array): Promise<void> => later()
export const forgetChatKey = (_chatId: number): Promise<void> => later()
export const toChatKey = (_ring: ChatKeyRing): ChatKey => later()
export const newChatKey = (): Uint8Array => later()
export const senderIdentityPub = (_chat: Chat, _userId: number, _timeout?: number): Promise<string | null> => later()
export const sealKeyToMembers = (_key: Uint8Array, _users: KeyReceiver[]): SealedKeyEntry[] => later()
export const sealRingToMembers = (_key: ChatKey, _users: KeyReceiver[]): SealedKeyEntry[] => later()
export const unsealWithIdentity = (_senderPub: string, _sealed: Sealed): Promise<Uint8Array> => later()
export const rekeyGroup = (_chat: Chat): Promise<number | null> => later()
export const approveJoinRequest = (
  _chat: Chat,
  _user: KeyReceiver,
  _versions?: number[],
): Promise<Partial<ChatReply>> => later()
export const encryptPayload = (_key: Uint8Array, _payload: unknown): Sealed => later()
/** Never throws: what no key opens becomes the payload {t: "error", text}. */
export const decryptPayload = <T = { t: string; text?: string }>(_key: Uint8Array, _content: Sealed): T => later()
export const encryptFile = (_key: Uint8Array, _bytes: Uint8Array): Uint8Array<ArrayBuffer> => later()
export const decryptFile = (_key: Uint8Array, _bytes: Uint8Array): Uint8Array<ArrayBuffer> => later()
