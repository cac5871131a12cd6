import { createStore, type StoreApi } from "zustand/vanilla"
import { sleep } from "@/core/base/async.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { labelOf } from "@/core/links/link-safety.ts"
import { linksIn } from "@/core/links/links.ts"
import type { Point } from "@/core/ui/gestures.ts"
import type { ReportTarget } from "@/social/shared/report-target.ts"
import type { HistoryWalk } from "../engine/conversation.ts"
import { captionOf } from "../shared/copy-text.ts"
import type { MediaBox } from "../shared/media-box.ts"
import { type ChatMessage, hasServerId, type ServerChatMessage } from "../shared/message.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import type { MessageId, OpenScreen } from "./open-screen.ts"

/** What the menu was opened on. */
export interface MenuTarget {
  message: ChatMessage
  /** The pressed part of an album. */
  item?: ChatMessage
  link?: string
  /** Its words, when they can be told apart from the message's. */
  label?: string
  /** The press fell on the link itself. */
  onLink: boolean
  at: Point
  /** The bubble, in px of the window. */
  box: DOMRect
}

/** A reaction that bursts. */
export interface Burst {
  id: number
  emoji: string
  /** Missing: over the whole screen. */
  at?: Point
}

export interface ToolsState {
  menu: MenuTarget | null
  /** Whose list of people is open: who has read a message, or who has reacted to it. */
  people: { kind: "readers" | "reactors"; message: ChatMessage } | null
  /** A search through older messages that runs. */
  walk: { label: string; loaded: number; stop: () => void } | null
  bursts: Burst[]
  /** Photos and videos in the whole window. */
  viewer: MediaBox | null
  /** A bot's page. */
  webApp: { url: string; title?: string } | null
  /** The 18+ channel whose owner shows themselves. */
  cameraCheck: number | null
  /** The messages that are chosen for a common action, by id; null while nothing is being chosen. */
  selected: Selected | null
  /** The person chooses when to be reminded of it. */
  reminding: ServerChatMessage | null
  /** What is looked for in the chat; null while nothing is. */
  search: string | null
  /** The person chooses a chat for them. */
  forwarding: ChatMessage[] | null
  /** The post whose comments are open. */
  commenting: ChatMessage | null
  /** What a complaint is being written about. */
  reporting: ReportTarget | null
}

export type Selected = ReadonlyMap<MessageId, ChatMessage>

/** What can be done with single messages of the open chat. */
export interface MessageTools extends StoreApi<ToolsState> {
  openMenu(message: ChatMessage, press: MouseEvent, bubble: HTMLElement): void
  closeMenu(): void
  /** The emoji bursts at that point. */
  react(message: ChatMessage, emoji: string, at: Point): void
  /** Answers a double tap. */
  love(message: ChatMessage, at: Point): void
  burst(emoji: string, at?: Point): void
  endBurst(id: number): void
  /** Sends again what failed of it. */
  retry(message: ChatMessage): void
  /** Takes back what failed of it or, when nothing has, what is still on its way. */
  takeBack(message: ChatMessage): void
  /** Shows a message wherever it is: older history is loaded until it is there. */
  findMessage(id: number): Promise<void>
  /**
   * Runs a search through older messages, with a way to stop it, and shows the message whose id it returns. Does nothing
   * while another one runs.
   */
  startWalk(label: string, run: (walk: Required<HistoryWalk>) => Promise<MessageId | undefined>): Promise<void>
}

/** Time for the rows of a list that was just loaded to take their places. */
const JUMP_PAUSE_MS = 30
const nextFrame = () => new Promise(requestAnimationFrame)

export const partsOf = (message: ChatMessage) => message.albumItems ?? [message]
export const failedParts = (message: ChatMessage) => partsOf(message).filter(({ failed }) => Boolean(failed))

function linkOf(
  message: ChatMessage,
  pressed: HTMLAnchorElement | null,
): Pick<MenuTarget, "link" | "label" | "onLink"> {
  if (/^https?:/.test(pressed?.href ?? "")) return { link: pressed!.href, label: labelOf(pressed!), onLink: true }
  if (isViewOnce(message)) return { onLink: false }
  const link = linksIn(captionOf(message))[0] ?? message.meta.buttons?.find(({ url }) => url)?.url
  return { link, onLink: false }
}

export function createMessageTools(screen: Omit<OpenScreen, "tools">): MessageTools {
  const { conversation, list, rows, toast } = screen
  const store = createStore<ToolsState>(() => ({
    menu: null,
    people: null,
    walk: null,
    bursts: [],
    viewer: null,
    webApp: null,
    cameraCheck: null,
    selected: null,
    search: null,
    reminding: null,
    forwarding: null,
    reporting: null,
    commenting: null,
  }))
  const { getState: get, setState: set } = store
  const ownReaction = ({ reactions }: ChatMessage) => reactions.find(({ me }) => me)?.emoji

  let lastBurst = 0
  const burst: MessageTools["burst"] = (emoji, at) =>
    set(({ bursts }) => ({ bursts: [...bursts, { id: ++lastBurst, emoji, at }] }))

  const react: MessageTools["react"] = (message, emoji, at) => {
    if (!hasServerId(message)) return
    if (ownReaction(message) !== emoji) {
      burst(emoji, at)
      navigator.vibrate?.([10, 30, 14])
    }
    conversation.react(message, emoji).catch((error) => tellFailure(toast, error))
  }

  const startWalk: MessageTools["startWalk"] = async (label, run) => {
    if (get().walk) return
    const abort = new AbortController()
    const { signal } = abort
    const show = (loaded: number) => set({ walk: { label, loaded, stop: () => abort.abort() } })
    show(0)
    try {
      const found = await run({ signal, onProgress: show })
      if (found === undefined || signal.aborted) return
      await nextFrame()
      await sleep(JUMP_PAUSE_MS)
      if (!signal.aborted) list.jumpTo(found)
    } catch (error) {
      if (!signal.aborted) tellFailure(toast, error)
    } finally {
      set({ walk: null })
    }
  }

  const isLoaded = (id: MessageId) =>
    conversation.getState().messages.some((message) => partsOf(message).some((part) => part.id === id))
  const tellGone = () => toast("Это сообщение удалено")

  return {
    ...store,
    react,
    burst,
    endBurst: (id) => set(({ bursts }) => ({ bursts: bursts.filter((burst) => burst.id !== id) })),
    startWalk,

    openMenu(message, press, bubble) {
      const target = press.target as Element
      const part = target.closest<HTMLElement>("[data-part]")?.dataset.part
      set({
        menu: {
          message,
          item: part ? message.albumItems?.find(({ id }) => String(id) === part) : undefined,
          ...linkOf(message, target.closest("a")),
          at: { x: press.clientX, y: press.clientY },
          box: bubble.getBoundingClientRect(),
        },
      })
      rows.setState({ picked: message.id, textPick: null })
    },
    closeMenu() {
      set({ menu: null })
      rows.setState({ picked: null })
    },

    love(message, at) {
      if (ownReaction(message) !== "❤️") react(message, "❤️", at)
    },

    retry(message) {
      for (const part of failedParts(message)) void conversation.retryMessage(part)
    },
    takeBack(message) {
      const failed = failedParts(message)
      for (const { id } of failed.length ? failed : partsOf(message)) conversation.removeLocal(id)
    },

    async findMessage(id) {
      if (list.showMessage(id)) return
      // The message is loaded, but not among the rows that are drawn.
      if (isLoaded(id)) return list.jumpTo(id)
      const { messages, hasMore } = conversation.getState()
      // Ids rise with time: where older messages are loaded, a missing one is gone.
      const reaches = (page: ChatMessage[]) => page.some((message) => hasServerId(message) && message.id <= id)
      if (!hasMore || reaches(messages)) return tellGone()
      await startWalk("Ищем сообщение", async (walk) => {
        await conversation.loadOlderUntil(reaches, walk)
        if (isLoaded(id)) return id
        if (!walk.signal.aborted) tellGone()
        return undefined
      })
    },
  }
}
