import { type RefObject, useEffect, useReducer, useRef } from "react"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { noTrace } from "@/core/vault/lock-config.ts"
import { keepMedia } from "@/core/vault/media-vault.ts"
import { takeTurn } from "../../shared/media-turns.ts"
import { hasServerId, type MediaMessage } from "../../shared/message.ts"
import { useKeptMedia, useMessageMedia } from "../../shared/use-message-media.ts"

const NEAR_PX = 600

/** Whether the media of a message in the list may be opened now: a long chat would fill the memory with all of its own. */
const useNearViewport = (frame: RefObject<Element | null>): boolean => useNearby(frame, NEAR_PX, ".messages")

/** The server keeps a file only for a while: what is drawn is fetched in time, also when nobody scrolls there. */
function useFetchedLater(message: MediaMessage, chatKey: ChatKey | null, isNear: boolean): void {
  const { id, localBlob } = message
  const isOnServer = hasServerId(message) && !localBlob
  const current = useRef(message)
  current.current = message
  const done = useRef<unknown>(null)

  useEffect(() => {
    // Near the window it has a turn of its own, which it loses when it is flung past.
    if (!isOnServer || isNear || done.current === id) return
    const stop = new AbortController()
    const { payload } = current.current
    const fetchIt = async () => {
      // Memory alone would have to hold them all.
      if (hasServerId(current.current) && !noTrace()) await keepMedia(current.current, chatKey, payload)
      done.current = id
    }
    takeTurn({ isVideo: payload.t === "video", signal: stop.signal }, fetchIt).catch(() => {})
    return () => stop.abort()
  }, [id, isOnServer, chatKey, isNear])
}

/** For a bubble of the list. `frame` goes to its outermost element, which has to stay the same. */
function useFrame(message: MediaMessage, chatKey: ChatKey | null) {
  const frame = useRef<HTMLDivElement>(null)
  const isNear = useNearViewport(frame)
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  useFetchedLater(message, chatKey, isNear)
  return { frame, isNear, attempt, retry }
}

/** `stays`: it is being played, and goes on out of sight. */
export function useDrawnMedia(message: MediaMessage, chatKey: ChatKey | null, stays = false) {
  const { frame, isNear, attempt, retry } = useFrame(message, chatKey)
  return { frame, isNear, retry, ...useMessageMedia(message, chatKey, attempt, isNear || stays, frame) }
}

/** The same for a video that shows nothing but its poster until it is pressed. */
export function useDrawnVideo(message: MediaMessage, chatKey: ChatKey | null) {
  const { frame, isNear, attempt, retry } = useFrame(message, chatKey)
  return { frame, retry, ...useKeptMedia(message, chatKey, attempt, isNear, frame) }
}
