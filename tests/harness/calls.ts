import type { Page } from "playwright/test"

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
  await page.waitForFunction(movingSince, count)
}

/** The other one of a call between two is heard. */
export async function hearsSomebody(page: Page): Promise<void> {
  const ear = await page.evaluateHandle(() => {
    const context = new AudioContext()
    const ear = context.createAnalyser()
    let heard: unknown
    return () => {
      const stream = document.querySelector<HTMLAudioElement>(":is(.call-overlay, .call-mini) audio")?.srcObject
      if (stream && stream !== heard) context.createMediaStreamSource(stream as MediaStream).connect(ear)
      heard = stream
      const wave = new Float32Array(ear.fftSize)
      ear.getFloatTimeDomainData(wave)
      return wave.some((level) => Math.abs(level) > 0.02)
    }
  })
  await page.waitForFunction((isLoud) => isLoud(), ear)
  await ear.dispose()
}
