import { createStore, type StoreApi } from "zustand/vanilla"
import { isNative, runtimePlatform } from "@/core/base/platform.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Conversation } from "../engine/conversation.ts"
import { lastServerId } from "../engine/message-list.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import type { ListPlace, MessageId, RowMarks } from "./open-screen.ts"

const AT_BOTTOM_PX = 80
const AWAY_PX = 320
const HIGHLIGHT_MS = 1600
const isIosShell = isNative && runtimePlatform === "ios"

interface PlaceState {
  /** Far enough from the newest message for a button back to it. */
  away: boolean
  /** Messages of others that came below the reader's place. */
  fresh: number
}

export interface ListScroll extends ListPlace, StoreApi<PlaceState> {
  /** Takes care of the list's elements until the returned function is called. */
  attach(box: HTMLElement, content: HTMLElement): () => void
  /** Sits at the newest message, if the reader is there. */
  settle(): void
  /**
   * At once, with the element at the top of the list. `isCorrected`: it has turned out to be another one; whoever has
   * gone on since stays where they are.
   */
  showFrom(element: HTMLElement, options?: { isCorrected?: boolean }): void
  pressDown(): void
}

interface ListScrollOptions {
  /** The reader follows the newest message. The engine marks what comes as read while this holds. */
  atBottom: { current: boolean }
  conversation: Conversation
  rows: StoreApi<RowMarks>
  /** False for messages of other topics. */
  isShown: (message: ChatMessage) => boolean
  myId: () => number
  toast: ShowToast
}

/** The last of the children that begins above the line, or the first one. */
function childAt(parent: Element, line: number): Element | undefined {
  const { children } = parent
  let [low, high] = [0, children.length - 1]
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (children[middle]!.getBoundingClientRect().top <= line) low = middle
    else high = middle - 1
  }
  return children[low]
}

/** Of an album only the row itself can be found, whichever of its parts is meant. */
function findRow(id: MessageId, messages: ChatMessage[]): HTMLElement | null {
  const row = document.getElementById(`msg-${id}`)
  const album = row ? undefined : messages.find((message) => message.id === id)?.meta.album
  if (!album) return row
  for (const { id: part, meta } of messages) {
    const whole = meta.album === album && document.getElementById(`msg-${part}`)
    if (whole) return whole
  }
  return null
}

/**
 * The box counts its scroll position from the bottom (column-reverse). What changes above the reader, such as older
 * pages and pictures that get their size, moves nothing then, in every browser and in the middle of a fling.
 */
export function createListScroll({
  atBottom,
  conversation,
  rows,
  isShown,
  myId,
  toast,
}: ListScrollOptions): ListScroll {
  const store = createStore<PlaceState>(() => ({ away: false, fresh: 0 }))
  let box: HTMLElement | null = null
  let content: HTMLElement | null = null
  /** The row at the top of the window and where it stood. */
  let held: { row: Element; top: number } | null = null
  /** Heights of the list's elements, and how far the reader was from the newest message with them. */
  let sizes = { box: 0, content: 0, distance: 0 }
  let unlight: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  /** On the way to a message. */
  let travelling = false
  /** The reader is where `showFrom` has led. */
  let isLed = false
  /** Begins the way that the app lock holds up. */
  let setOut: (() => void) | null = null

  /** Within the window. */
  const topOf = (row: Element) => row.getBoundingClientRect().top - box!.getBoundingClientRect().top

  const hold = () => {
    held = null
    if (!box || !content) return
    sizes = { box: box.clientHeight, content: content.offsetHeight, distance: -box.scrollTop }
    if (atBottom.current) return
    const line = box.getBoundingClientRect().top
    const block = childAt(content, line)
    let row = block && childAt(block, line)
    // The marks between the messages may go at any time.
    while (row && !row.id.startsWith("msg-")) row = row.nextElementSibling ?? undefined
    if (row) held = { row, top: topOf(row) }
  }

  const settle = () => {
    if (box && atBottom.current && !travelling && box.scrollTop !== 0) box.scrollTop = 0
  }

  const keepPlace = () => {
    if (box?.clientHeight) setOut?.()
    if (!box || travelling) return
    // Behind the app lock nothing has a size. The place from before counts when the list is shown again.
    if (box.clientHeight === 0) {
      sizes.box = 0
      return
    }
    if (atBottom.current) settle()
    else if (sizes.box === 0 && held?.row.isConnected) box.scrollTop += topOf(held.row) - held.top
    // The on-screen keyboard: the last message that was in sight stays in sight.
    else if (box.clientHeight !== sizes.box) box.scrollTop = -sizes.distance
    else if (held?.row.isConnected && getComputedStyle(box).overflowAnchor !== "auto") {
      // What has changed below the reader moves them in a browser that doesn't see to it by itself.
      const scrolled = box.scrollTop + sizes.distance
      box.scrollTop += topOf(held.row) + scrolled - held.top
    }
    hold()
  }

  const look = () => {
    if (!box?.clientHeight || !content || travelling) return
    const distance = -box.scrollTop
    atBottom.current = distance < AT_BOTTOM_PX
    const away = distance > AWAY_PX
    const fresh = atBottom.current ? 0 : store.getState().fresh
    if (away !== store.getState().away || fresh !== store.getState().fresh) store.setState({ away, fresh })
    if (atBottom.current) conversation.markSeen()
    // Otherwise the list has changed in this very frame, and its new place is yet to be put right.
    if (box.clientHeight === sizes.box && content.offsetHeight === sizes.content) hold()
  }

  /**
   * Rows have no exact height before they are near, and the browser's own smooth scrolling ends where its target was at
   * first: what is left of the way is measured at every step.
   */
  const travel = (way: () => number, smooth: boolean, rest = 8) => {
    cancelAnimationFrame(frame)
    setOut = null
    if (!box) return
    travelling = rest > 0
    if (!travelling) {
      hold()
      return look()
    }
    if (box.clientHeight === 0) {
      setOut = () => travel(way, smooth, rest)
      return
    }
    const left = way()
    const from = box.scrollTop
    const isNear = !smooth || Math.abs(left) < 3
    // Of a long way only the last two screens are shown.
    const shown = Math.sign(left) * Math.min(Math.abs(left), 2 * box.clientHeight)
    box.scrollTop += isNear ? left : left - 0.8 * shown
    const isThere = isNear || box.scrollTop === from
    frame = requestAnimationFrame(() => travel(way, smooth, isThere ? rest - 1 : rest))
  }

  /** From the top of the window to the element, but for the offset. */
  const wayTo = (element: HTMLElement, offset: () => number) => () =>
    element.isConnected ? topOf(element) - offset() : 0

  const showMessage = (id: MessageId) => {
    const row = findRow(id, conversation.getState().messages)
    if (!box || !row) return false
    atBottom.current = false
    isLed = false
    if (box.clientHeight === 0) {
      travelling = true
      // The whole jump begins anew when the list is shown again: the row flashes then, unless the message is gone.
      setOut = () => void (showMessage(id) || letGo())
      return true
    }
    const way = wayTo(row, () => Math.max(0, (box!.clientHeight - row.offsetHeight) / 2))
    travel(way, Math.abs(way()) < 2 * box.clientHeight)
    clearTimeout(unlight)
    rows.setState({ highlighted: id })
    unlight = setTimeout(() => rows.setState({ highlighted: null }), HIGHLIGHT_MS)
    return true
  }

  const followBottom = () => {
    atBottom.current = true
    isLed = false
    travelling = false
    setOut = null
    store.setState({ away: false, fresh: 0 })
    cancelAnimationFrame(frame)
  }

  /** Whoever scrolls meanwhile goes where they want. */
  const letGo = () => {
    isLed = false
    if (travelling) travel(() => 0, false, 0)
  }

  const countNew = (messages: ChatMessage[], old: ChatMessage[]) => {
    const [last, before] = [messages.at(-1), old.at(-1)]
    if (isIosShell && last && before && last.id !== before.id && last.sender_id === myId()) {
      followBottom()
      frame = requestAnimationFrame(settle)
      return
    }
    // What couldn't be sent stands below all that comes.
    const newest = lastServerId(old)
    if (atBottom.current || newest === undefined) return
    const isNew = (message: ChatMessage) =>
      hasServerId(message) && message.id > newest && message.sender_id !== myId() && isShown(message)
    const added = messages.filter(isNew).length
    if (added) store.setState(({ fresh }) => ({ fresh: fresh + added }))
  }

  return {
    ...store,
    followBottom,
    settle,
    showMessage,
    jumpTo(id) {
      if (!showMessage(id)) toast("Сообщение не загружено — прокрутите выше")
    },
    showFrom(element, { isCorrected = false } = {}) {
      if (isCorrected && !isLed) return
      isLed = true
      atBottom.current = false
      travel(
        wayTo(element, () => 0),
        false,
      )
    },
    pressDown() {
      followBottom()
      conversation.markSeen()
      travel(() => -box!.scrollTop, true, 2)
    },
    attach(newBox, newContent) {
      box = newBox
      content = newContent
      const resizes = new ResizeObserver(keepPlace)
      resizes.observe(newBox)
      resizes.observe(newContent)
      newBox.addEventListener("scroll", look, { passive: true })
      newBox.addEventListener("wheel", letGo, { passive: true })
      newBox.addEventListener("pointerdown", letGo)
      newBox.addEventListener("keydown", letGo)
      const off = conversation.subscribe((state, old) => {
        if (state.messages !== old.messages) countNew(state.messages, old.messages)
      })
      return () => {
        off()
        resizes.disconnect()
        newBox.removeEventListener("scroll", look)
        newBox.removeEventListener("wheel", letGo)
        newBox.removeEventListener("pointerdown", letGo)
        newBox.removeEventListener("keydown", letGo)
        clearTimeout(unlight)
        cancelAnimationFrame(frame)
        travelling = false
        setOut = null
        box = null
        content = null
        held = null
      }
    },
  }
}
