import { concatBytes } from "@noble/hashes/utils.js"
import { PICTURE, readBlock, readNumber, WEBM, webmElements } from "@/core/media/webm.ts"

/** A cluster of unknown length, and its time in four bytes. */
const HEAD = [0x1f, 0x43, 0xb6, 0x75, 0x01, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xe7, 0x84, 0, 0, 0, 0]
/** Times in a cluster have 16 bits. */
const LONGEST_MS = 0x7fff
/** After it a cluster has more than one frame and more than one block of sound. */
const SHORTEST_MS = 250

function headOf(time: number): Uint8Array {
  const head = new Uint8Array(HEAD)
  new DataView(head.buffer).setUint32(HEAD.length - 4, time)
  return head
}

/**
 * Firefox drops the picture up to the next key frame when a cluster begins before the last frame is over, as recorders'
 * clusters do. So it does when a piece ends just after a cluster's beginning, or begins with a late frame. Takes a video
 * in pieces, cut anywhere, and returns it with clusters from key frame to key frame, cut where neither is so.
 */
export function createLongClusters() {
  let rest = new Uint8Array()
  /** What is to be returned once it can be cut. */
  const made: Uint8Array[] = []
  let number = 0
  let picture = 0
  let clusterTime = 0
  /** Of the cluster that is being made. */
  let begun = Number.NEGATIVE_INFINITY
  let last = 0
  let pause = 0

  return (piece: Uint8Array) => {
    const bytes = concatBytes(rest, piece)
    const view = new DataView(bytes.buffer)
    let done = 0
    let cut = 0
    for (const { id, begin, at, end } of webmElements(bytes)) {
      done = end
      if (id === WEBM.trackNumber) number = bytes[at]!
      if (id === WEBM.trackType && bytes[at] === PICTURE) picture = number
      if (id === WEBM.clusterTime) clusterTime = readNumber(bytes.subarray(at, end))
      if (id === WEBM.cluster || id === WEBM.clusterTime) continue
      if (id === WEBM.block) {
        const { track, time, isKey } = readBlock(view, at)
        const shown = clusterTime + time
        if (track === picture) {
          const isLate = shown - last > pause * 2
          if (shown - begun > SHORTEST_MS && !isLate) cut = made.length
          pause = shown - last
          last = shown
        }
        if ((track === picture && isKey) || shown - begun > LONGEST_MS) {
          begun = shown
          made.push(headOf(begun))
        }
        view.setInt16(at + 1, shown - begun)
      }
      made.push(bytes.subarray(begin, end))
    }
    rest = bytes.subarray(done)
    return concatBytes(...made.splice(0, cut))
  }
}
