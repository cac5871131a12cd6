import { useEffect, useRef } from "react"
import { useStore } from "zustand"
import { useApp } from "@/core/session/use-app.ts"
import type { createCameraFeed } from "./camera-feed.ts"
import { useCaptured } from "./capture.ts"

/** What the feed shows, with its own picture in `preview`. A new connection lets it go on. */
export function useFeed(feed: ReturnType<typeof createCameraFeed>) {
  const state = useStore(feed)
  const { stream, muted } = state
  const preview = useRef<HTMLVideoElement>(null)
  const connected = useApp((app) => app.connected)
  const wasConnected = useRef(connected)
  useCaptured(stream, muted)

  useEffect(() => {
    if (connected && !wasConnected.current) feed.reconnected()
    wasConnected.current = connected
  }, [connected, feed])

  // After every drawing: the video element may have come later than the stream.
  useEffect(() => {
    if (preview.current && preview.current.srcObject !== stream) preview.current.srcObject = stream
  })

  return { ...state, preview }
}
