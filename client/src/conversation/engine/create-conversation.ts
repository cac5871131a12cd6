/*
 * Joins the parts of one open chat into a single object: they share the store held by `chat`, and
 * the returned methods come from those parts. Starting registers the listeners and then opens the
 * chat, which requests the newest page while the key and the kept copy are made ready. Live
 * events, outbox results and reconnects then feed the same store, and changed messages are saved
 * to the cache once loading is over. Stopping runs the collected stop functions, after which the
 * chat can be started again.
 */
import { latest } from "@/core/base/async.ts"
import { listen } from "@/core/base/window-events.ts"
import { onLook } from "@/core/chats/looking.ts"
import { removeMessages } from "@/core/chats/remove-messages.ts"
import { rowOf, type ServerChatMessage } from "../shared/message.ts"
import { holdChatKey } from "./chat-key.ts"
import type { Conversation, ConversationActions } from "./conversation.ts"
import { removeExpired } from "./expiry.ts"
import { createHistory } from "./history.ts"
import { createHistoryCache } from "./history-cache.ts"
import { followEvents } from "./live-events.ts"
import { createMessageActions } from "./message-actions.ts"
import { type OpenChatOptions, openChat } from "./open-chat.ts"
import { MESSAGE_GONE } from "./outbox.ts"
import { createReadMarks } from "./read-marks.ts"
import { createScheduled } from "./scheduled.ts"
import { createSealedSend } from "./sealed-send.ts"
import { createSending } from "./sending.ts"
import { createUploads } from "./uploads.ts"

export function createConversation(options: OpenChatOptions): Conversation {
  const chat = openChat(options)
  const { store } = chat
  const keys = holdChatKey(chat)
  const cache = createHistoryCache(chat)
  const history = createHistory(chat, keys, cache)
  // The arrow function puts off reading `sealed`, which is declared two lines below; passing
  // `sealed.getTopic` itself would throw here.
  const marks = createReadMarks(chat, () => sealed.getTopic())
  const uploads = createUploads(chat)
  const sealed = createSealedSend(chat, keys)
  const later = createScheduled(chat, keys, sealed, uploads)
  const begin = latest()
  let stops: (() => void)[] = []

  const open = async () => {
    const isWanted = begin()
    store.setState({ loading: true })
    // Requested before the key and the kept copy are awaited, so the network runs alongside them.
    // If this page wins, `showKept` adds nothing.
    const newest = history.catchUp()
    void later.load()
    await keys.open()
    await history.showKept()
    await sealed.restoreWaiting()
    const loaded = await newest
    if (!isWanted()) return
    // Set before `loading` ends, so that no subscriber sees a finished load without its error.
    if (!loaded) history.markOffline()
    store.setState({ loading: false })
    marks.markSeen()
    await sealed.restoreWaiting()
  }

  const actions: ConversationActions = {
    async reload() {
      // False here means only that an opening is under way, not that a request failed.
      if (store.getState().loading) return false
      void later.load()
      // Collected before the page is fetched but removed only after it has come: if the page
      // fails, the local copies stay visible.
      const delivered = await sealed.findDelivered()
      const loaded = await history.catchUp()
      if (!loaded) history.markOffline()
      else {
        chat.change((list) => removeMessages(list, (id) => delivered.includes(id)))
        marks.markSeen()
      }
      return loaded
    },
    reloadFromScratch: history.reloadFromScratch,
    applyServerMessages: history.applyServerMessages,
    loadMore: history.loadMore,
    loadOlderUntil: history.loadOlderUntil,
    jumpToDate: history.jumpToDate,
    ...marks,
    ...createMessageActions(chat),
    ...createSending(chat, sealed, uploads),
    ...later.actions,
    setTopic: sealed.setTopic,
    removeLocal: sealed.removeLocal,
    cancelUploads: uploads.cancelUploads,
  }

  const start = () => {
    if (stops.length) return
    stops = [
      begin.stop,
      followEvents(chat, (row, message) => {
        // With the list whole up to 50, message 51 moves the mark to 51. While the list is behind,
        // the mark stays at 50, so a full page beginning at 60 is still recognised as leaving a
        // gap.
        history.noteNew(row.id)
        // The network is there, and what came before this message may be missing.
        if (store.getState().loadError) void actions.reload()
        if (message.payload.t === "error") void keys.follow(row)
        if (row.sender_id !== chat.app().user.id) marks.markSeen()
      }),
      removeExpired(chat),
      uploads.follow(),
      options.app.getState().on("scheduled:changed", ({ chat_id }) => void (chat_id === chat.id && later.load())),
      store.subscribe((state, old) => {
        // What came from the cache needs no writing.
        if (state.messages !== old.messages && !state.loading) cache.save()
      }),
      options.app.subscribe((app, old) => {
        if (app.chats !== old.chats) void keys.follow()
      }),
      // What came while there was no connection is known only to a page asked for after it.
      listen("vm:socket-connect", () => {
        keys.seekAgain()
        // During loading `reload` would return at once without asking, so the page is requested
        // directly.
        void (store.getState().loading ? history.catchUp() : actions.reload())
      }),
      listen("vm:outbox-sent", ({ chat_id, client_id, edits, message }) => {
        if (chat_id !== chat.id) return
        if (edits) history.applyServerMessages([message])
        else chat.add({ ...message, meta: { ...message.meta, client_id } })
      }),
      listen("vm:outbox-moves", ({ chat_id, client_id }) => chat_id === chat.id && sealed.markMoving(client_id)),
      listen("vm:outbox-refused", ({ chat_id, client_id, edits, error, code }) => {
        if (chat_id !== chat.id) return
        // The new text was only shown: the message is opened again as the server has it.
        const edited = store.getState().messages.filter(({ id }) => id === edits) as ServerChatMessage[]
        // For a refused new message no id matches `edits`, so the list is empty and this changes
        // nothing.
        history.applyServerMessages(edited.map(rowOf))
        sealed.markRefused(client_id, error, code === MESSAGE_GONE)
      }),
      listen("vm:not-deleted", (row) => void (row.chat_id === chat.id && chat.add(row))),
      onLook(marks.markSeen),
      cache.write,
    ]
    // Comes after the listeners are in place, so events during the first load are not missed.
    void open()
  }

  return {
    ...actions,
    chatId: chat.id,
    getState: store.getState,
    getInitialState: store.getInitialState,
    subscribe: store.subscribe,
    start,
    stop() {
      // `splice(0)` empties the list first, which lets `start` run again. `cache.write` stands
      // last: the store listener is gone by then, and a save still waiting for its timer is
      // written now.
      for (const stop of stops.splice(0)) stop()
    },
  }
}
