/**
 * Turns a recording into a short row of bar heights. The audio is decoded to one channel, measured
 * in several windows a bar, and folded so that each bar shows its loudest window, relative to the
 * loudest bar. A missing decoder or a failed decoding gives an empty list and no error.
 */
const WAVE_BARS = 36
const LARGEST_INPUT = 8_388_608
const SAMPLE_RATE = 22_050
const WINDOWS_PER_BAR = 6
const SILENCE = 0.003

/** Loudness of a recording, 0 to 100 a bar; empty when it can't be told. */
export async function waveformOf(audio: Blob, bars = WAVE_BARS): Promise<number[]> {
  if (!globalThis.OfflineAudioContext || audio.size === 0 || audio.size > LARGEST_INPUT) return []
  try {
    // One frame is enough: nothing is rendered, the context only decodes and resamples to its
    // rate.
    const context = new OfflineAudioContext(1, 1, SAMPLE_RATE)
    const samples = (await context.decodeAudioData(await audio.arrayBuffer())).getChannelData(0)
    return foldWave(loudness(samples, bars * WINDOWS_PER_BAR), bars)
  } catch {
    return []
  }
}

/** Root mean square of each window. */
function loudness(samples: Float32Array, windows: number): number[] {
  const length = Math.max(1, Math.floor(samples.length / windows))
  const values: number[] = []
  for (let start = 0; start < samples.length && values.length < windows; start += length) {
    const part = samples.subarray(start, start + length)
    values.push(Math.sqrt(part.reduce((sum, sample) => sum + sample * sample, 0) / part.length))
  }
  return values
}

export function foldWave(values: ArrayLike<number>, bars = WAVE_BARS): number[] {
  const n = values.length
  if (n === 0) return []
  const peaks = Array.from({ length: bars }, (_, bar) => {
    const from = Math.floor((bar * n) / bars)
    // A bar takes at least one value: with 10 values for 36 bars, bars 0 to 3 all read value 0.
    const to = Math.max(from + 1, Math.floor(((bar + 1) * n) / bars))
    return Math.max(...Array.prototype.slice.call(values, from, to))
  })
  const loudest = Math.max(...peaks)
  // The root lifts quiet parts: a quarter of the loudest peak gives 50, not 25.
  return peaks.map((peak) => (loudest > SILENCE ? Math.round(Math.min(1, Math.sqrt(peak / loudest)) * 100) : 0))
}
