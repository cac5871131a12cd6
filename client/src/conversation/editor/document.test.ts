/*
 * Checks the pure functions beneath the editor with small numbers that can be followed by hand:
 * turning and mirroring a document, taking hold of crop edges, resizing a crop, fitting a ratio
 * and filtering pixels.
 */
import { expect, test } from "vitest"
import { type Edges, grabEdges, largestCrop, ratioOf, resizeCrop } from "./crop.ts"
import { type EditorSnapshot, mirror, turnRight, untouched } from "./document.ts"
import { filterPixels } from "./filters.ts"

const edited: EditorSnapshot = {
  ...untouched({ W: 400, H: 300 }),
  strokes: [{ kind: "pen", color: "#ffffff", size: 4, pts: [[10, 20]] }],
  texts: [{ id: 1, text: "Тула", color: "#ffffff", style: "box", x: 100, y: 50, size: 20 }],
  crop: { x: 30, y: 40, w: 200, h: 100 },
}

test("what is drawn, written and chosen turns and mirrors with the picture", () => {
  // A turn maps x, y to H - y, x. With a height of 300, the point 10, 20 goes to 280, 10, and the
  // crop's left edge becomes 300 - (40 + 100) = 160.
  const once = turnRight(edited)
  expect(once).toMatchObject({ dims: { W: 300, H: 400 }, crop: { x: 160, y: 30, w: 100, h: 200 }, rot: 90 })
  expect(once.strokes[0]!.pts).toEqual([[280, 10]])
  expect(once.texts[0]).toMatchObject({ x: 250, y: 100, angle: Math.PI / 2 })
  // Four turns add up to a full circle. The text then has an angle of 2π where the original has
  // none, which toMatchObject lets pass.
  expect(turnRight(turnRight(turnRight(once)))).toMatchObject(edited)

  // The turned picture is 300 wide, so x becomes 300 - x: the stroke goes from 280 to 20, and the
  // crop's left edge to 300 - 160 - 100 = 40.
  const mirrored = mirror(once)
  expect(mirrored).toMatchObject({ flip: true, rot: 270, crop: { x: 40, y: 30 } })
  expect(mirrored.strokes[0]!.pts).toEqual([[20, 10]])
  expect(mirrored.texts[0]).toMatchObject({ x: 50, y: 100, angle: -Math.PI / 2 })
})

const DIMS = { W: 400, H: 300 }
const NONE: Edges = { left: false, right: false, top: false, bottom: false }

test("a press takes hold of the edges near it, and of a small part's middle none", () => {
  const crop = { x: 100, y: 100, w: 200, h: 100 }
  expect(grabEdges([95, 150], crop, 20)).toEqual({ ...NONE, left: true })
  expect(grabEdges([310, 205], crop, 20)).toEqual({ ...NONE, right: true, bottom: true })
  expect(grabEdges([200, 150], crop, 20)).toBeNull()
  // The press is 40 px left of the crop, outside the zone of 20.
  expect(grabEdges([60, 100], crop, 20)).toBeNull()
  // Inside a side of 30 px the zone shrinks to a third, 10 px. The middle lies 15 px from each
  // edge and stays free, while 128 is 2 px from the right edge.
  const small = { x: 100, y: 100, w: 30, h: 30 }
  expect(grabEdges([115, 115], small, 20)).toBeNull()
  expect(grabEdges([128, 115], small, 20)).toEqual({ ...NONE, right: true })
})

test.each([
  // At least 40 px stay.
  ["the left edge past the right one", { left: true }, [500, 0], "free", { x: 260, y: 100, w: 40, h: 100 }],
  [
    "a corner out of the picture",
    { right: true, bottom: true },
    [900, 900],
    "free",
    { x: 100, y: 100, w: 300, h: 200 },
  ],
  ["one edge with a ratio", { right: true }, [-100, 0], "1", { x: 100, y: 100, w: 100, h: 100 }],
  ["a corner with a ratio", { left: true, top: true }, [0, -50], "1", { x: 150, y: 50, w: 150, h: 150 }],
  ["with a ratio, out of the picture", { bottom: true }, [0, 100], "16:9", null],
] as const)("resizing a part: %s", (_, edges, way, ratio, expected) => {
  // In the last case the bottom edge goes to 300, so the height is 200 and the width about 356.
  // From x = 100 that passes the picture's 400, hence null.
  const crop = { x: 100, y: 100, w: 200, h: 100 }
  expect(resizeCrop(crop, { ...NONE, ...edges }, way, DIMS, ratioOf(ratio, DIMS))).toEqual(expected)
})

test("a ratio takes the largest part in the middle", () => {
  expect(largestCrop(DIMS, 1)).toEqual({ x: 50, y: 0, w: 300, h: 300 })
  // The full width of 400 allows a height of 400 / (16 / 9) = 225, and half of the remaining 75
  // lies above.
  expect(largestCrop(DIMS, ratioOf("16:9", DIMS))).toEqual({ x: 0, y: 37.5, w: 400, h: 225 })
  expect(largestCrop(DIMS, ratioOf("free", DIMS))).toEqual({ x: 0, y: 0, w: 400, h: 300 })
})

test.each([
  ["none", [200, 100, 50]],
  ["bright", [232, 122, 67]],
  ["contrast", [228, 91, 22]],
  ["bw", [116, 116, 116]],
  // Tinted first, then more colourful: the other way round it would be 233, 104, 39.
  ["warm", [234, 104, 37]],
] as const)("the filter %s leaves the opacity alone", (id, colour) => {
  // One pixel as red, green, blue and opacity. The filter writes into this same array, so it is
  // read again afterwards.
  const pixel = new Uint8ClampedArray([200, 100, 50, 77])
  filterPixels(pixel, id)
  expect([...pixel]).toEqual([...colour, 77])
})
