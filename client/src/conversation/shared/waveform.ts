export const WAVE_BARS = 36

/** Loudness of a recording, 0 to 100 a bar; empty when it can't be told. */
export function waveformOf(_audio: Blob, _bars = WAVE_BARS): Promise<number[]> {
  throw new Error("not built yet")
}

export function foldWave(_values: ArrayLike<number>, _bars = WAVE_BARS): number[] {
  throw new Error("not built yet")
}
