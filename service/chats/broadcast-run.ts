import type { LiveData } from "../../contract/broadcasts.ts"

/** With these every recording begins, and every cluster of one. */
const RECORDING = Buffer.from([0x1a, 0x45, 0xdf, 0xa3])
const CLUSTER = Buffer.from([0x1f, 0x43, 0xb6, 0x75])
const KEPT_SLICES = 5

/**
 * One recorder's stream. Its slices are cut anywhere, so marks are searched in joined ones. Whoever comes later gets the
 * header, which only the first slices hold, and the last seconds.
 */
export function createMediaRun(mime: string) {
  let header: Buffer | null = null
  let slices: Buffer[] = []

  return {
    mime,

    /** What to send on; nothing for the late slices of the recorder before. */
    add(data: Buffer): LiveData | null {
      const isFirst = slices.length === 0
      // The first slice can be a single byte.
      if (isFirst && !RECORDING.subarray(0, data.length).equals(data.subarray(0, RECORDING.length))) return null
      slices.push(data)
      if (!header) {
        const joined = Buffer.concat(slices)
        const at = joined.indexOf(CLUSTER)
        if (at >= 0) header = joined.subarray(0, at)
      }
      while (header && slices.length > KEPT_SLICES && Buffer.concat(slices.slice(1)).includes(CLUSTER)) {
        slices = slices.slice(1)
      }
      return isFirst ? { fresh: true, mime, data } : { data }
    },

    /** For a player that begins now. */
    start(): LiveData | null {
      const joined = Buffer.concat(slices)
      if (joined.length === 0) return null
      if (!header) return { fresh: true, mime, data: joined }
      return { init: header, mime, data: joined.subarray(joined.indexOf(CLUSTER)) }
    },
  }
}

export type MediaRun = ReturnType<typeof createMediaRun>
