import type { Message, Reaction } from "@contract/message.ts"
import { raise } from "@/core/base/window-events.ts"
import { changeChat } from "@/core/chats/chat-list.ts"
import { api } from "@/core/net/api.ts"
import { dropUnsent, lastEdit } from "../shared/drafts.ts"
import { type ChatMessage, rowOf } from "../shared/message.ts"
import { deleteOnServer, deletionLine, isBeingDeleted } from "./deletions.ts"
import { changeMessage } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"

const ownOf = (reactions: Reaction[] = []) => reactions.find(({ me }) => me)?.emoji ?? null

/** The reactions once the reader has chosen this emoji; null: once they have taken theirs back. */
function withOwn(reactions: Reaction[] = [], emoji: string | null): Reaction[] {
  const others = reactions
    .map((reaction) => (reaction.me ? { ...reaction, count: reaction.count - 1, me: false } : reaction))
    .filter(({ count }) => count > 0)
  if (emoji === null) return others
  const same = others.find((reaction) => reaction.emoji === emoji)
  if (!same) return [...others, { emoji, count: 1, me: true }]
  return others.map((reaction) => (reaction === same ? { ...same, count: same.count + 1, me: true } : reaction))
}

/**
 * What can be done with a message that the server has. It shows at once: on a bad line the answer takes many seconds. A
 * failure reaches the caller, and takes back what was shown, unless an event has told since how things stand: then perhaps
 * only the answer was lost.
 */
export function createMessageActions(chat: OpenChat) {
  /** Shows the answer, unless an event has brought a newer state since the question. */
  const change = async <K extends "reactions" | "poll">(
    message: ChatMessage,
    field: K,
    action: string,
    body?: object,
  ) => {
    const state = () => chat.store.getState().messages.find(({ id }) => id === message.id)?.[field]
    const before = state()
    const path = `/api/messages/${message.id}/${action}`
    const answer = await api<Pick<ChatMessage, K>>(path, { method: "POST", body })
    if (state() !== before) return
    chat.change((list) => changeMessage(list, message.id, (old) => ({ ...old, [field]: answer[field] })))
  }

  const reactionsOf = (id: ChatMessage["id"]) =>
    chat.store.getState().messages.find((message) => message.id === id)?.reactions
  const showOwn = (id: ChatMessage["id"], emoji: string | null) => {
    chat.change((list) =>
      changeMessage(list, id, (message) => ({ ...message, reactions: withOwn(message.reactions, emoji) })),
    )
    return reactionsOf(id)
  }
  /** With the reader's last choice, by message, while the server is being told. */
  const shownReactions = new Map<ChatMessage["id"], Reaction[] | undefined>()

  const takeOut = (ids: number[], method: string, action = "") => {
    const inLine = deletionLine()
    return ids.map(async (id) => {
      const message = chat.takeOut(id)
      try {
        await deleteOnServer(id, { path: `/api/messages/${id}${action}`, method }, inLine)
        if (!isBeingDeleted(id)) chat.remove([id])
      } catch (error) {
        // The chat may have been closed and opened again since.
        if (message) raise("vm:not-deleted", message)
        throw error
      }
    })
  }

  return {
    /** The same emoji again takes the reaction back. */
    async react(message: ChatMessage, emoji: string) {
      const { id } = message
      let told = ownOf(reactionsOf(id))
      const choice = () => ownOf(shownReactions.get(id))
      const isBeingTold = shownReactions.has(id)
      shownReactions.set(id, showOwn(id, told === emoji ? null : emoji))
      if (isBeingTold) return
      try {
        for (let next = choice(); next !== told; next = choice()) {
          await change(message, "reactions", "react", { emoji: next })
          told = next
        }
      } catch (error) {
        if (reactionsOf(id) === shownReactions.get(id)) showOwn(id, told)
        throw error
      } finally {
        shownReactions.delete(id)
      }
    },
    vote: (message: ChatMessage, options: number[]) => change(message, "poll", "vote", { options }),
    closePoll: (message: ChatMessage) => change(message, "poll", "poll/close"),
    deleteMessages(ids: number[]) {
      for (const id of ids) {
        // A new text of it that is still on its way will be refused, and would come back to the message field.
        const edit = lastEdit(chat.id, id)
        if (edit && !edit.begun) dropUnsent(chat.id, edit.key)
      }
      return takeOut(ids, "DELETE")
    },
    hideMessages: (ids: number[]) => takeOut(ids, "POST", "/hide"),
    async pinMessage(message: Message, isPinned: boolean) {
      const path = `/api/chats/${chat.id}/pin`
      // The message as the server sent it, still sealed: the chat list lies on the device's disk.
      const row = rowOf(message)
      const place = Math.max(0, chat.record().pinned?.findIndex(({ id }) => id === row.id) ?? 0)
      const show = (isPinned: boolean) =>
        chat.app().setChats((chats) =>
          changeChat(chats, chat.id, (old) => {
            const others = (old.pinned ?? []).filter(({ id }) => id !== row.id)
            return { ...old, pinned: isPinned ? others.toSpliced(place, 0, row) : others }
          }),
        )
      let isTold = false
      const stop = chat.app().on("chat:updated", ({ id }) => {
        isTold ||= id === chat.id
      })
      show(isPinned)
      try {
        if (isPinned) await api(path, { method: "POST", body: { message_id: row.id } })
        else await api(`${path}/${row.id}`, { method: "DELETE" })
      } catch (error) {
        if (!isTold) show(!isPinned)
        throw error
      } finally {
        stop()
      }
    },
  }
}
