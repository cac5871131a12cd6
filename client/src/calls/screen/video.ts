import { type SyntheticEvent, useEffect, useState } from "react"
import { twoDigits } from "@/core/base/format.ts"
import { isNative, runtimePlatform } from "@/core/base/platform.ts"
import { countCameras, facingOf } from "../media/call-media.ts"

/** The iPhone's shell doesn't always begin by itself. */
function nudgeIosPlayback(element: HTMLMediaElement): void {
  if (isNative && runtimePlatform === "ios") element.play().catch(() => {})
}

export function attachStream(element: HTMLMediaElement | null, stream: MediaStream | null): void {
  if (!element) return
  if (element.srcObject !== stream) element.srcObject = stream
  if (stream) nudgeIosPlayback(element)
}

/** For the events by which a video tells that it has a picture. */
export function markVideoReady(setReady: (ready: boolean) => void) {
  const look = ({ currentTarget }: SyntheticEvent<HTMLVideoElement>) => {
    if (currentTarget.videoWidth > 0) setReady(true)
  }
  return { onPlaying: look, onLoadedData: look, onResize: look }
}

/** How many cameras there are to choose from; 0 while nobody asks. */
export function useVideoInputCount(enabled: boolean, stream: MediaStream | null): number {
  const [count, setCount] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names, and thus the number, are known once one is open
  useEffect(() => {
    if (!enabled) return setCount(0)
    let wanted = true
    const look = async () => {
      const found = await countCameras()
      if (wanted) setCount(found)
    }
    void look()
    navigator.mediaDevices?.addEventListener("devicechange", look)
    return () => {
      wanted = false
      navigator.mediaDevices?.removeEventListener("devicechange", look)
    }
  }, [enabled, stream])
  return count
}

/** Hides the buttons over a picture at a tap; the next one brings them back, and so does any key. */
export function useHiddenButtons(allowed: boolean): [hidden: boolean, toggle: () => void] {
  const [wanted, setWanted] = useState(false)
  const hidden = wanted && allowed
  useEffect(() => {
    if (!hidden) return setWanted(false)
    const show = () => setWanted(false)
    window.addEventListener("keydown", show)
    return () => window.removeEventListener("keydown", show)
  }, [hidden])
  return [hidden, () => setWanted(allowed && !wanted)]
}

/** Minutes don't turn into hours: "75:03". */
export const fmtCallClock = (seconds: number) => [Math.floor(seconds / 60), seconds % 60].map(twoDigits).join(":")

export const liveVideo = (stream: MediaStream | null | undefined): MediaStreamTrack | undefined =>
  stream?.getVideoTracks().find(({ readyState }) => readyState === "live")

/** One's own picture looks like a mirror, but for what the camera at the back sees. */
export function isMirrored(stream: MediaStream | null): boolean {
  const camera = stream?.getVideoTracks()[0]
  return camera !== undefined && facingOf(camera) !== "environment"
}
