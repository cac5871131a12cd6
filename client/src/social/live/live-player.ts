import type { Bytes, LiveData } from "@contract/broadcasts.ts"
import { type RefObject, useEffect, useRef, useState } from "react"
import { isFirefox } from "@/core/base/platform.ts"
import { createLongClusters } from "./long-clusters.ts"

/** Media older than this behind the picture may go when the buffer is full. */
const KEPT_SEC = 5
const BEHIND_SEC = 4
const EDGE_SEC = 0.8
const HELD_SEC = 30
const HELD_BEHIND_SEC = 10

type MediaSourceLike = Pick<typeof MediaSource, "isTypeSupported"> & (new () => MediaSource)

interface PlayerState {
  source: MediaSource
  sb: SourceBuffer | null
  queue: Uint8Array<ArrayBuffer>[]
  /** Makes a piece one that this browser plays. */
  fit(piece: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>
  url: string
}

const mediaSource = (): MediaSourceLike | undefined => {
  const { MediaSource, ManagedMediaSource } = globalThis as unknown as Record<string, MediaSourceLike | undefined>
  return MediaSource ?? ManagedMediaSource
}

/** video/webm;codecs=vp8,opus → video/webm; codecs="vp8,opus" */
const typeOf = (mime = "") => mime.replace(/;\s*codecs=([^"]+)$/, '; codecs="$1"')

const bytesOf = (data: Bytes) => new Uint8Array(data as ArrayBuffer)

/** Keeps the picture close to what happens now, and the buffer small. */
function stayLive(video: HTMLVideoElement, sb: SourceBuffer) {
  const { buffered } = video
  if (buffered.length === 0) return
  const [start, end] = [buffered.start(0), buffered.end(buffered.length - 1)]
  const behind = end - video.currentTime
  // A camera that stops for a moment leaves a hole, and no player goes on behind it by itself.
  const isStuck = !video.seeking && video.readyState < video.HAVE_FUTURE_DATA && behind > EDGE_SEC
  if (video.currentTime < start || behind > BEHIND_SEC || isStuck) {
    // Before the last part lies a hole, and it may be as long as it likes.
    video.currentTime = Math.max(buffered.start(buffered.length - 1), end - EDGE_SEC)
  }
  if (!sb.updating && video.currentTime - start > HELD_SEC) sb.remove(start, video.currentTime - HELD_BEHIND_SEC)
}

/** Plays the slices of a recording that come one after another. */
function createLivePlayer(element: () => HTMLVideoElement | null, onUnsupported: () => void) {
  let ms: PlayerState | null = null

  const append = (state: PlayerState) => {
    const { sb, queue } = state
    const piece = queue[0]
    if (!sb || sb.updating || !piece || state !== ms) return
    try {
      sb.appendBuffer(piece)
      queue.shift()
    } catch (error) {
      if ((error as Error).name !== "QuotaExceededError") return void queue.shift()
      // A gap can stop the player for good: the piece waits until the old ones are gone.
      const end = (element()?.currentTime ?? 0) - KEPT_SEC
      if (end <= 0 || sb.buffered.length === 0 || sb.buffered.start(0) >= end)
        return void setTimeout(append, 1000, state)
      sb.remove(0, end)
    }
  }

  const clear = () => {
    const video = element()
    if (ms) URL.revokeObjectURL(ms.url)
    ms = null
    if (!video?.src) return
    video.removeAttribute("src")
    video.load()
  }

  const open = (mime: string | undefined) => {
    const video = element()
    const Source = mediaSource()
    const type = typeOf(mime)
    if (!video) return
    clear()
    if (!Source || !type || !Source.isTypeSupported(type)) return onUnsupported()
    const source = new Source()
    const fit = isFirefox && type.startsWith("video") ? createLongClusters() : (piece: Uint8Array<ArrayBuffer>) => piece
    const state: PlayerState = { source, sb: null, queue: [], fit, url: URL.createObjectURL(source) }
    ms = state
    source.addEventListener("sourceopen", () => {
      if (state !== ms || state.sb) return
      try {
        state.sb = source.addSourceBuffer(type)
        state.sb.mode = "segments"
        state.sb.addEventListener("updateend", () => append(state))
        append(state)
      } catch {
        onUnsupported()
      }
    })
    video.disableRemotePlayback = true
    video.src = state.url
  }

  const buffer = () => ms?.sb ?? null

  return {
    clear,
    buffer,
    stayLive() {
      const video = element()
      const sb = buffer()
      if (!video || !sb) return
      try {
        stayLive(video, sb)
      } catch {
        // The source was replaced at this moment.
      }
    },
    push({ data, init, fresh, mime }: LiveData) {
      if (init || fresh) open(mime)
      if (!ms) return
      for (const part of [init, data]) if (part) ms.queue.push(ms.fit(bytesOf(part)))
      append(ms)
    },
  }
}

/** A player on the video element, for as long as the component is there. */
export function useLivePlayer(video: RefObject<HTMLVideoElement | null>, onUnsupported?: () => void) {
  const told = useRef(onUnsupported)
  told.current = onUnsupported
  const [player] = useState(() =>
    createLivePlayer(
      () => video.current,
      () => told.current?.(),
    ),
  )
  useEffect(() => {
    const timer = setInterval(player.stayLive, 1000)
    return () => {
      clearInterval(timer)
      player.clear()
    }
  }, [player])
  return player
}
