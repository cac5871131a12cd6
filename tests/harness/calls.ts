import type { Page } from "playwright/test"

/** A call is set up in some twenty steps, each of which takes seconds on a machine that is busy with other calls. */
export const LIMIT = { timeout: 150_000 }

/** So many people are seen moving from now on, oneself included. */
export async function seesPeople(page: Page, count: number): Promise<void> {
  const movingSince = (count: number | null) => {
    const moving = [...document.querySelectorAll("video")].filter((video) => {
      const { totalVideoFrames: frames } = video.getVideoPlaybackQuality()
      // A video that shows another stream counts anew.
      const before = count === null ? frames : Math.min(frames, Number(video.dataset.frames ?? frames))
      video.dataset.frames = String(before)
      return getComputedStyle(video).opacity === "1" && frames > before + 5
    })
    return moving.length === count
  }
  await page.evaluate(movingSince, null)
  await page.waitForFunction(movingSince, count, LIMIT)
}

/** So many others are heard from now on, each of them once. */
export async function hearsPeople(page: Page, count: number): Promise<void> {
  const ears = await page.evaluateHandle((count) => {
    const context = new AudioContext()
    const voices = new Map<MediaStreamTrack, { ear: AnalyserNode; isHeard?: boolean }>()
    return () => {
      const playing = [...document.querySelectorAll<HTMLMediaElement>("audio, video")].filter(({ muted }) => !muted)
      const tracks = playing.flatMap(({ srcObject }) => (srcObject as MediaStream | null)?.getAudioTracks() ?? [])
      const heard = tracks.filter((track) => {
        // It keeps most of a second: a busy page looks seldom, and the microphone of a test beeps and is silent.
        const voice = voices.get(track) ?? { ear: new AnalyserNode(context, { fftSize: 32_768 }) }
        if (!voices.has(track)) context.createMediaStreamSource(new MediaStream([track])).connect(voice.ear)
        voices.set(track, voice)
        const wave = new Float32Array(voice.ear.fftSize)
        voice.ear.getFloatTimeDomainData(wave)
        voice.isHeard ||= wave.some((level) => Math.abs(level) > 0.02)
        return voice.isHeard
      })
      if (heard.length === count) void context.close()
      return heard.length === count
    }
  }, count)
  await page.waitForFunction((areHeard) => areHeard(), ears, LIMIT)
  await ears.dispose()
}
