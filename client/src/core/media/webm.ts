/** The ids of what recorders write. */
export const WEBM = {
  segment: 0x18538067,
  info: 0x1549a966,
  duration: 0x4489,
  tracks: 0x1654ae6b,
  track: 0xae,
  trackNumber: 0xd7,
  trackType: 0x83,
  cluster: 0x1f43b675,
  clusterTime: 0xe7,
  block: 0xa3,
}

/** Types of tracks. */
export const PICTURE = 1
const SOUND = 2
/** Set in a block that a player can begin with. */
const KEY_FRAME = 0x80

const FOLDERS = new Set([WEBM.segment, WEBM.info, WEBM.tracks, WEBM.track, WEBM.cluster])

export const readNumber = (bytes: Uint8Array, begun = 0) => bytes.reduce((sum, byte) => sum * 256 + byte, begun)

/** A block's track, its time within the cluster in milliseconds, and whether a player can begin with it. */
export function readBlock(view: DataView, at: number) {
  return {
    track: view.getUint8(at) & 0x7f,
    time: view.getInt16(at + 1),
    isKey: (view.getUint8(at + 3) & KEY_FRAME) > 0,
  }
}

/**
 * Where the elements of a recording begin, where what they hold does, and where they end. What is in a folder comes after
 * it. Stops at the first one that isn't all there.
 */
export function* webmElements(bytes: Uint8Array) {
  for (let begin = 0; ; ) {
    const sizeAt = begin + Math.clz32(bytes[begin]!) - 23
    const sizeLength = Math.clz32(bytes[sizeAt]!) - 23
    const at = sizeAt + sizeLength
    const id = readNumber(bytes.subarray(begin, sizeAt))
    const size = readNumber(bytes.subarray(sizeAt + 1, at), bytes[sizeAt]! & (0xff >> sizeLength))
    const end = FOLDERS.has(id) ? at : at + size
    if (end > bytes.length) return
    yield { id, begin, at, end }
    begin = end
  }
}

/**
 * Firefox doesn't mark the sound of its recordings as something to begin with, and Chromium then plays nothing of them. The
 * same recording with these marks, and with its length, which Firefox leaves at 0.
 */
export async function withSoundMarks(recording: Blob): Promise<Blob> {
  if (!recording.type.endsWith("/webm")) return recording
  const bytes = new Uint8Array(await recording.arrayBuffer())
  const view = new DataView(bytes.buffer)
  const sounds = new Set<number>()
  let number = 0
  let lengthAt = 0
  let clusterTime = 0
  let length = 0
  for (const { id, at, end } of webmElements(bytes)) {
    if (id === WEBM.trackNumber) number = bytes[at]!
    if (id === WEBM.trackType && bytes[at] === SOUND) sounds.add(number)
    if (id === WEBM.duration && end - at === 8) lengthAt = at
    if (id === WEBM.clusterTime) clusterTime = readNumber(bytes.subarray(at, end))
    if (id !== WEBM.block) continue
    const { track, time, isKey } = readBlock(view, at)
    length = Math.max(length, clusterTime + time)
    if (!sounds.has(track)) continue
    // Other browsers mark it.
    if (isKey) return recording
    bytes[at + 3]! |= KEY_FRAME
  }
  if (lengthAt) view.setFloat64(lengthAt, length)
  return new Blob([bytes], { type: recording.type })
}
