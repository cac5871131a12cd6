/*
 * Feeds a small WebM stream to createLongClusters one byte at a time, and notes for each returned
 * piece its cluster times and block times.
 */
import { expect, test } from "vitest"
import { readBlock, readNumber, WEBM, webmElements } from "@/core/media/webm.ts"
import { createLongClusters } from "./long-clusters.ts"

test("for Firefox a cluster lasts from key frame to key frame, and no piece ends just after its beginning", () => {
  const track = [0xae, 0x86, 0xd7, 0x81, 1, 0x83, 0x81, 1]
  const cluster = (time: number, flags: number) => [
    ...[0x1f, 0x43, 0xb6, 0x75, 0xff, 0xe7, 0x82, time >> 8, time & 0xff],
    ...[0xa3, 0x84, 0x81, 0, 0, flags],
  ]
  // Six clusters with one frame each go in; the frames at 0 and 600 are keys.
  const frames = [0, 200, 400, 600, 800, 1000].flatMap((time) => cluster(time, time % 600 ? 0 : 0x80))
  const join = createLongClusters()
  const pieces = [...track, ...frames].flatMap((byte) => {
    const piece = join(new Uint8Array([byte]))
    const told = [...webmElements(piece)].flatMap(({ id, at, end }) => {
      if (id === WEBM.clusterTime) return `cluster ${readNumber(piece.subarray(at, end))}`
      return id === WEBM.block ? readBlock(new DataView(piece.buffer), at).time : []
    })
    return told.length ? [told] : []
  })
  // Block times count from their cluster, so 800 reads as 200. The frame at 1000 is still held
  // back.
  expect(pieces).toEqual([["cluster 0", 0, 200], [400], ["cluster 600", 0, 200]])
})
