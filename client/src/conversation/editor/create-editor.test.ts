/*
 * Runs the editor store without any interface to check its undo history and when a locked crop
 * ratio is released.
 */
import { expect, test } from "vitest"
import { createEditor } from "./create-editor.ts"
import { untouched } from "./document.ts"

const open = () => createEditor({ doc: untouched({ W: 400, H: 300 }) })

test("undo goes 41 steps back; the moves of one gesture are one step", () => {
  const editor = open()
  for (let i = 1; i <= 45; i++) editor.addStroke({ kind: "pen", color: "#ffffff", size: i, pts: [[i, i]] })
  const drag = {}
  for (const x of [5, 10, 15]) editor.setCrop({ x, y: 0, w: 100, h: 100 }, drag)
  editor.undo()
  expect(editor.getState().doc).toMatchObject({ crop: { x: 0, w: 400 } })
  // The crop undo left 40 snapshots, so 40 of these calls take 45 strokes down to 5 and the other
  // ten do nothing.
  for (let i = 0; i < 50; i++) editor.undo()
  expect(editor.getState().doc.strokes).toHaveLength(5)
})

test("a locked shape is let go when the picture is not of that shape any more", () => {
  const editor = open()
  const ratio = () => editor.getState().ratio
  editor.chooseRatio("4:3")
  editor.rotate()
  expect(ratio()).toBe("free")
  editor.chooseRatio("orig")
  editor.rotate()
  expect(ratio()).toBe("orig")
  editor.chooseRatio("1")
  // The crop returns to 400 by 300, which is no square, so the lock goes.
  editor.undo()
  expect(ratio()).toBe("free")
})
