import type { Chat } from "@contract/chat.ts"
import type { SocketEvents } from "@contract/events.ts"
import { sameData } from "../base/same-data.ts"
import type { AppStore, SocketActions } from "../chats/app-store.ts"
import {
  applyPresence,
  applyPresenceToChat,
  changeChat,
  mapChanged,
  markDelivered,
  markRead,
} from "../chats/chat-list.ts"
import type { ChatSync } from "../chats/chat-sync.ts"
import { forgetChat, forgetMessage, replaceWords } from "../chats/kept-chats.ts"
import { stopLiveLocation } from "../chats/live-location.ts"
import { isIceServerList, writeIceCache } from "../net/ice-cache.ts"

type Handlers = { [K in keyof SocketEvents]?: (payload: SocketEvents[K]) => void }

/** What another device has changed of my name and photo is told only by the chats, which list me among their members. */
export function takeOwnProfile({ getState, setState }: AppStore, chats: Chat[]): void {
  const { user } = getState()
  // A channel names its owner only.
  const own = chats.find(({ type }) => type !== "channel")?.members?.find(({ id }) => id === user.id)
  if (!own) return
  const { username, display_name, avatar, bio, premium } = own
  const next = { ...user, username, display_name, avatar, bio, premium }
  if (!sameData(user, next)) setState({ user: next })
}

/** The socket events that the session itself lives by. Screens hear them too, after it. */
export function createSessionEvents(
  store: AppStore,
  sync: ChatSync,
  typing: Handlers["typing"],
  emit: SocketActions["emit"],
  end: (reason: string) => void,
): Handlers {
  const { getState, setState } = store
  const { setChats } = getState()
  return {
    "ice:servers"(iceServers) {
      if (!isIceServerList(iceServers)) return
      setState({ iceServers })
      writeIceCache(iceServers)
    },
    "chat:updated"(chat) {
      sync.put(chat)
      takeOwnProfile(store, [chat])
    },
    "chat:removed"({ chat_id }) {
      const chat = getState().chats.find(({ id }) => id === chat_id)
      sync.drop(chat_id)
      if (chat?.type === "group") forgetChat(chat_id, { media: false })
      // Deleted on another device. It may come back, and its old messages open only with the same key.
      else if (chat && chat.type !== "channel") forgetChat(chat_id, { keys: false })
    },
    "message:new"({ id, chat_id, sender_id }) {
      if (chat_id && sender_id && typeof id === "number" && sender_id !== getState().user.id) {
        emit("delivered", { chat_id, id })
      }
    },
    "message:edited": replaceWords,
    "message:deleted": ({ chat_id, message_id }) => forgetMessage(chat_id, message_id),
    "message:read"(event) {
      setChats((chats) => changeChat(chats, event.chat_id, (chat) => markRead(chat, event, getState().user.id)))
    },
    "message:delivered"({ chat_id, up_to }) {
      setChats((chats) => changeChat(chats, chat_id, (chat) => markDelivered(chat, up_to)))
    },
    presence(event) {
      setChats((chats) => mapChanged(chats, (chat) => applyPresenceToChat(chat, event)))
      setState(({ users }) => ({ users: mapChanged(users, (user) => applyPresence(user, event)) }))
    },
    typing,
    "live:error": ({ message_id }) => {
      if (message_id) stopLiveLocation(message_id, { quiet: true })
    },
    "session:terminated": (event) => end(event?.reason || "Сеанс завершён с другого устройства"),
  }
}
