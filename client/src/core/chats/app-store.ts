import type { IceServer } from "@contract/auth.ts"
import type { Chat } from "@contract/chat.ts"
import type { Acknowledgements, ClientEvents, SocketEvents } from "@contract/events.ts"
import type { User } from "@contract/user.ts"
import type { StoreApi } from "zustand/vanilla"

export interface AppSettings {
  theme?: string
  textSize?: string
  wallpaper?: string
  /** Media of ordinary chats leave the server once every recipient has them. */
  mediaStorage: "device"
  [key: string]: unknown
}

export type TypingMap = Record<string, Record<string, string>>

export interface TeamAlerts {
  total?: number
  manager?: boolean
  [key: string]: unknown
}

/** Seconds, "forever", "mentions" (only mentions and replies notify) or null (notifications back on). */
export type MuteUntil = number | "forever" | "mentions" | null

export interface SocketActions {
  /** Every event of that name is handed to the handler, across reconnects. Returns the unsubscribe function. */
  on<K extends keyof SocketEvents>(event: K, handler: (payload: SocketEvents[K]) => void): () => void
  on(event: string, handler: (payload: never) => void): () => void
  /** Call events wait for a socket; anything else sent without one is dropped. */
  emit<K extends keyof ClientEvents>(event: K, payload: ClientEvents[K]): void
  /** Waits for the server's acknowledgement, 10 s by default. */
  request<K extends keyof Acknowledgements>(
    event: K,
    payload: ClientEvents[K],
    timeoutMs?: number,
  ): Promise<Acknowledgements[K]>
}

export interface ChatActions {
  /** Shows the chat as a request has left it, unless newer news of it came meanwhile. */
  showAnswer<T extends { chat?: Chat | null }>(request: Promise<T>): Promise<T>
  createDirect(user: User): Promise<Chat>
  createGroup(name: string, members: User[]): Promise<Chat>
  openSaved(): Promise<Chat>
  addMembers(chat: Chat, users: User[]): Promise<Chat>
  leaveGroup(chat: Chat): Promise<void>
  destroyGroup(chat: Chat): Promise<void>
  deleteChat(chat: Chat): Promise<void>
  openServiceChat(kind: string): Promise<Chat>
  muteChat(chat: Chat, until: MuteUntil): Promise<Chat>
  pinChat(chat: Chat, on: boolean): Promise<Chat>
  archiveChat(chat: Chat, on: boolean): Promise<Chat>
  readAll(chat: Chat): Promise<Chat>
  blockUser(userId: number, on?: boolean): Promise<void>
}

/** What the session store of a signed-in person gives every screen. Its functions never change. */
export interface AppContextValue extends SocketActions, ChatActions {
  /** Its id is 0 until the server has answered, should this device have forgotten who is signed in. */
  user: User
  setUser(next: User | ((old: User) => User)): void
  /** Always in `sortChats` order, archived chats included. */
  chats: Chat[]
  setChats(next: Chat[] | ((old: Chat[]) => Chat[])): void
  users: User[]
  loadUsers(query?: string): Promise<User[]>
  loadChats(): Promise<void>
  typingMap: TypingMap
  iceServers: IceServer[]
  connected: boolean
  settings: AppSettings
  setSettings(patch: Partial<AppSettings>): void
  ready: boolean
  bootError: string
  logout(): Promise<void>
  botChat: Chat | null
  tourDue: boolean
  finishTour(): void
  teamAlerts: TeamAlerts | null
  reloadAlerts(): void
}

export type AppStore = StoreApi<AppContextValue>
