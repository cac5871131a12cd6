import type { Message, MessageAtReply, MessagesReply } from "@contract/message.ts"
import { withoutExpired } from "@/core/chats/expiry.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { dropDeletedMedia } from "@/core/vault/media-vault.ts"
import { mapMessage } from "../shared/decode.ts"
import { type ChatMessage, hasServerId, type ServerChatMessage } from "../shared/message.ts"
import type { ChatKeyHolder } from "./chat-key.ts"
import type { Gate, HistoryWalk, WalkResult } from "./conversation.ts"
import type { HistoryCache } from "./history-cache.ts"
import { addOlder, firstServerId, mapRows, mergeHistory, replaceMessage } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"
import { rerun } from "./rerun.ts"

const FIRST_PAGE = 60
/** So many own messages may stand among the unread ones. */
const OWN_AMONG_UNREAD = 10
const HISTORY_PAGE = 200
const HISTORY_TIMEOUT_MS = 10_000
const GATES: readonly unknown[] = ["ADULT_CONFIRM", "ADULT_PENDING", "CHAT_BANNED"] satisfies Gate[]

function gateCode(error: unknown): Gate | null {
  const { code } = error as ApiError
  return GATES.includes(code) ? (code as Gate) : null
}

export function createHistory(chat: OpenChat, keys: ChatKeyHolder, cache: HistoryCache) {
  const { getState: get, setState: set } = chat.store
  const path = `/api/chats/${chat.id}/messages`
  /**
   * Up to this message the list has no holes. A message that comes while the list is behind doesn't move it: the next
   * page would seem to join on, and what lies between could never be loaded.
   */
  let whole = 0
  let isBehind = true
  let anew = false

  const fetchPage = async (limit: number, before?: number, signal?: AbortSignal) => {
    const query = `?limit=${limit}${before === undefined ? "" : `&before=${before}`}`
    const askedAt = Date.now()
    const { messages } = await api<MessagesReply>(path + query, { timeout: HISTORY_TIMEOUT_MS, signal })
    dropDeletedMedia(chat.id, messages, askedAt).catch(() => {})
    await keys.openFor(messages)
    return messages
  }
  const open = (rows: Message[], loaded: ChatMessage[]) =>
    mapRows(
      rows.filter((row) => !chat.isGone(row)),
      loaded,
      get().chatKey,
    )

  /** Of what stands above the newest page no event told while there was no connection: it may be changed or deleted. */
  const refreshAbove = async (before: number) => {
    const aboveIn = (list: ChatMessage[]) => list.filter((message) => hasServerId(message) && message.id < before)
    const limit = Math.min(aboveIn(get().messages).length, HISTORY_PAGE)
    if (limit === 0) return
    const note = chat.note()
    try {
      const rows = await fetchPage(limit, before)
      const { messages, hasMore } = get()
      const above = aboveIn(messages)
      // The list was started anew meanwhile.
      if (above.length === 0) return
      const now = mergeHistory(above, open(rows, above), { complete: rows.length < limit, gap: false })
      if (now !== above) set({ messages: note.replay([...now, ...messages.slice(above.length)], hasMore) })
    } finally {
      note.end()
    }
  }

  /** Brings the list up to the newest page. False when the server could not be asked. */
  const catchUp = rerun(async (): Promise<boolean> => {
    const note = chat.note()
    const forget = anew
    isBehind = true
    anew = false
    // Whoever subscribes at an old post wants to read that one: it stays in the list as far as a page reaches.
    const shown = forget ? get().messages.filter(hasServerId).length : 0
    // The list begins with the first unread message, and would jump there if that came with a later page.
    const unread = get().loading ? (chat.record().unread ?? 0) : 0
    const size = Math.min(Math.max(FIRST_PAGE, shown + 1, unread + OWN_AMONG_UNREAD), HISTORY_PAGE)
    try {
      const rows = await fetchPage(size)
      const { messages: loaded, hasMore } = get()
      const full = rows.length === size
      const gap = full && (forget || whole < rows[0]!.id)
      const more = full && (gap || hasMore)
      const messages = note.replay(mergeHistory(loaded, open(rows, loaded), { complete: !full, gap }), more)
      whole = rows.at(-1)?.id ?? 0
      isBehind = false
      set({ messages, hasMore: more, loadError: false, gate: null })
      cache.save()
      if (full && !gap) refreshAbove(rows[0]!.id).catch(() => {})
      return true
    } catch (error) {
      const gate = gateCode(error)
      anew ||= forget
      if (!gate) return false
      whole = 0
      set(({ messages }) => ({
        gate,
        loadError: false,
        hasMore: false,
        messages: mergeHistory(messages, [], { complete: true, gap: false }),
      }))
      return true
    } finally {
      note.end()
    }
  })

  /** Puts an older page above what is loaded. Null: the list was started anew meanwhile. */
  const loadOlder = async (limit: number, signal?: AbortSignal) => {
    const before = firstServerId(get().messages)
    const note = chat.note()
    try {
      const rows = await fetchPage(limit, before, signal)
      const { messages: loaded } = get()
      if (firstServerId(loaded) !== before) return null
      const page = open(rows, loaded)
      const hasMore = rows.length === limit
      set({ messages: note.replay(addOlder(loaded, page), hasMore), hasMore })
      return { page, isLast: !hasMore }
    } finally {
      note.end()
    }
  }
  let loadingMore: Promise<unknown> | null = null

  const walk = async (found: (page: ChatMessage[]) => boolean, { onProgress, signal }: HistoryWalk = {}) => {
    let loaded = 0
    for (;;) {
      if (signal?.aborted) return { loaded, aborted: true } as const
      let older: Awaited<ReturnType<typeof loadOlder>>
      try {
        older = await loadOlder(HISTORY_PAGE, signal)
      } catch (error) {
        if (signal?.aborted) return { loaded, aborted: true } as const
        throw error
      }
      if (!older) continue
      loaded += older.page.length
      onProgress?.(loaded)
      if (found(older.page)) return { loaded, found: true }
      if (older.isLast) return { loaded, found: false }
    }
  }

  return {
    catchUp,

    /** What this device kept, until the server has answered. */
    async showKept() {
      const rows = await cache.read()
      // The newest page was faster, or the server shows nothing of the chat now.
      if (whole > 0 || !isBehind || get().gate || rows.length === 0) return
      const fresh = withoutExpired(rows).filter((row) => !chat.isGone(row))
      const kept = fresh.map((row) => mapMessage(row, get().chatKey) as ServerChatMessage)
      set(({ messages }) => ({ messages: addOlder(messages, kept) }))
    },
    markOffline() {
      // Above the kept copy there may be more.
      set(({ messages, hasMore }) => ({ loadError: true, hasMore: whole > 0 ? hasMore : messages.some(hasServerId) }))
    },
    noteNew(id: number) {
      if (!isBehind) whole = Math.max(whole, id)
    },

    async reloadFromScratch() {
      anew = true
      await catchUp()
    },

    applyServerMessages(rows: Message[]) {
      const { chatKey } = get()
      for (const row of rows) {
        const message = mapMessage(row, chatKey) as ServerChatMessage
        chat.change((list) => replaceMessage(list, message))
      }
    },

    async loadMore() {
      // Goes on also when all that was loaded has expired.
      if (!get().hasMore) return
      loadingMore ??= loadOlder(FIRST_PAGE).finally(() => {
        loadingMore = null
      })
      await loadingMore
    },

    loadOlderUntil: (found: (page: ChatMessage[]) => boolean, options?: HistoryWalk): Promise<WalkResult> =>
      walk(found, options),

    async jumpToDate(date: Date, options?: HistoryWalk) {
      const query = `/at?t=${encodeURIComponent(date.toISOString())}`
      const { id, after = true } = await api<MessageAtReply>(path + query, { signal: options?.signal })
      if (!id) return null
      if (!get().messages.some((message) => message.id === id)) {
        const { aborted } = await walk(
          (page) => page.some((message) => hasServerId(message) && message.id <= id),
          options,
        )
        if (aborted) return null
      }
      return { id, after }
    },
  }
}
