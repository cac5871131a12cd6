/*
 * Holds the photo editor's state in a store and returns that store together with the actions on
 * it. Edits to the picture go through one function that puts the old snapshot on the undo stack,
 * while the tool, brush, colour, selection and open text are set directly and are not undone.
 * Snapshots are replaced and not altered, so the stack can simply hold references to them. A text
 * is first typed into a separate draft and reaches the document only when it is committed.
 */
import { createStore, type StoreApi } from "zustand/vanilla"
import { type CropRatio, largestCrop, ratioOf } from "./crop.ts"
import {
  type EditorLayer,
  type EditorSnapshot,
  type EditorStroke,
  mirror,
  type Place,
  type Rect,
  turnRight,
  untouched,
  wholeOf,
} from "./document.ts"
import { wrapText } from "./drawing.ts"
import type { FilterId } from "./filters.ts"
import type { Picture } from "./picture.ts"

export type Tool = "crop" | "filter" | "draw" | "text"

/**
 * The older snapshots kept when a new one is pushed, so the stack holds up to 41.
 */
const UNDO_KEPT = 40
const SIDES = ["x", "y", "w", "h"] as const

/** A text in the text editor. */
export interface TypedText extends Pick<EditorLayer, "text" | "color" | "style"> {
  /** Of the layer that it belongs to; a new one has none yet. */
  id?: number
  /** Where a new one was pressed for; the middle, if nowhere. */
  at?: Place
}

export interface EditorState {
  /** Null until it is loaded. */
  picture: Picture | null
  doc: EditorSnapshot
  past: readonly EditorSnapshot[]
  tool: Tool
  isPanelOpen: boolean
  brush: EditorStroke["kind"]
  /** 2 to 40, whatever the picture's size. */
  brushSize: number
  color: string
  ratio: CropRatio
  /** Id of a layer. */
  selected: number | null
  typed: TypedText | null
}

const middleOf = ({ x, y, w, h }: Rect): Place => [x + w / 2, y + h / 2]
const shortSide = ({ dims: { W, H } }: EditorSnapshot) => Math.min(W, H)

/**
 * Undefined when nothing is selected or when the selected layer is no longer in the document, as
 * after undoing its creation.
 */
export const selectedLayer = ({ doc, selected }: Pick<EditorState, "doc" | "selected">) =>
  doc.texts.find(({ id }) => id === selected)

export const isText = ({ style }: Pick<EditorLayer, "style">) => style === "outline" || style === "box"

export type Editor = ReturnType<typeof createEditor>

export function createEditor(initial: Partial<EditorState>) {
  const store: StoreApi<EditorState> = createStore<EditorState>(() => ({
    picture: null,
    doc: untouched({ W: 0, H: 0 }),
    past: [],
    tool: "draw",
    isPanelOpen: false,
    brush: "pen",
    brushSize: 8,
    color: "#ff3b30",
    ratio: "free",
    selected: null,
    typed: null,
    ...initial,
  }))
  const { getState: get, setState: set } = store
  // The step of the latest change, compared by identity: a gesture passes the same object with
  // each of its moves.
  let lastStep: object | undefined

  /** Changes with the same `step`, one after another, are undone together. */
  const change = (next: Partial<EditorSnapshot>, step?: object) => {
    // A change without a step sets lastStep to undefined, so it ends a gesture and never joins the
    // change before it.
    const goesOn = step !== undefined && step === lastStep
    lastStep = step
    // While a gesture goes on, the stack stays as it is: its top is already the document from
    // before the first move.
    set(({ doc, past }) => ({ doc: { ...doc, ...next }, past: goesOn ? past : [...past.slice(-UNDO_KEPT), doc] }))
  }

  // An equal rectangle is skipped, or choosing the same ratio twice would leave an undo step that
  // changes nothing.
  const setCrop = (crop: Rect, step?: object) => {
    const before = get().doc.crop
    if (SIDES.some((side) => crop[side] !== before[side])) change({ crop }, step)
  }

  const changeLayer = (id: number, next: Partial<EditorLayer>, step?: object) =>
    change({ texts: get().doc.texts.map((layer) => (layer.id === id ? { ...layer, ...next } : layer)) }, step)

  const addLayer = (layer: Omit<EditorLayer, "id">) => {
    // The id is also put into the selection, so that the new layer can be resized or recoloured at
    // once.
    const id = Date.now()
    change({ texts: [...get().doc.texts, { ...layer, id }] })
    set({ selected: id, tool: "text", isPanelOpen: false })
  }

  const removeLayer = (id: number) => {
    change({ texts: get().doc.texts.filter((layer) => layer.id !== id) })
    set({ selected: null })
  }

  /** Where the next emoji or sticker comes: each a little beside the one before. */
  const nextPlace = () => {
    const { texts, crop } = get().doc
    // Five places are used in turn. In a crop of 400 by 300 the steps are 0, 27, 54, 81 and 108 px
    // down, with 0.4 of that to the right; the sixth layer starts again at 0.
    const step = (texts.length % 5) * Math.min(crop.w, crop.h) * 0.09
    return { x: crop.x + crop.w / 2 + 0.4 * step, y: crop.y + 0.4 * crop.h + step }
  }

  return {
    ...store,
    setCrop,
    changeLayer,

    load(picture: Picture) {
      set({ picture, doc: untouched(picture.dims) })
    },

    undo() {
      const { past, ratio } = get()
      const before = past.at(-1)
      if (!before) return
      // Without this, a gesture that goes on after an undo would count as already saved, and its
      // further moves could not be undone.
      lastStep = undefined
      // The ratio is not part of a snapshot, so it is checked against the restored crop. A
      // difference under 1% is put down to rounding.
      const locked = ratioOf(ratio, before.dims)
      const { w, h } = before.crop
      // The shape may have been chosen since.
      const fits = !locked || Math.abs(w / h / locked - 1) < 0.01
      set({ doc: before, past: past.slice(0, -1), ratio: fits ? ratio : "free" })
    },

    chooseTool: (tool: Tool) => set({ tool, selected: null, isPanelOpen: false }),

    togglePanel: () => set(({ isPanelOpen }) => ({ tool: "text", isPanelOpen: !isPanelOpen })),

    rotate() {
      change(turnRight(get().doc))
      // A fixed ratio such as 4:3 no longer matches after a quarter turn, while the original one
      // is worked out from the current dimensions and turns along.
      set(({ ratio }) => ({ ratio: ratio === "orig" ? ratio : "free" }))
    },

    flip: () => change(mirror(get().doc)),

    resetCrop() {
      setCrop(wholeOf(get().doc.dims))
      set({ ratio: "free" })
    },

    chooseRatio(ratio: CropRatio) {
      const { dims } = get().doc
      // The crop starts from the whole picture and not from the present crop, so trying several
      // ratios does not shrink it step by step.
      setCrop(largestCrop(dims, ratioOf(ratio, dims)))
      set({ ratio })
    },

    chooseFilter(filter: FilterId) {
      if (filter !== get().doc.filter) change({ filter })
    },

    addStroke: (stroke: EditorStroke) => change({ strokes: [...get().doc.strokes, stroke] }),

    chooseColor(color: string) {
      const { tool, brush } = get()
      // The eraser has no use for a colour, so choosing one while drawing brings back the pen.
      set({ color, brush: tool === "draw" && brush === "eraser" ? "pen" : brush })
      const layer = tool === "text" && selectedLayer(get())
      if (layer) changeLayer(layer.id, { color })
    },

    resizeSelected(percent: number, step: object) {
      const { doc, selected } = get()
      // The size is relative to the picture's shorter side: 10 percent of 400 by 300 is 30 px.
      if (selected !== null) changeLayer(selected, { size: (percent / 100) * shortSide(doc) }, step)
    },

    deleteSelected() {
      const layer = selectedLayer(get())
      if (layer) removeLayer(layer.id)
    },

    /** Opens the text editor for a new text. */
    writeText: (at?: Place) => set(({ color }) => ({ typed: { text: "", color, style: "outline", at } })),

    editText: ({ id, text, color, style }: EditorLayer) => set({ typed: { id, text, color, style } }),

    type: (next: Partial<TypedText>) => set(({ typed }) => ({ typed: typed && { ...typed, ...next } })),

    closeText: () => set({ typed: null }),

    commitText() {
      const { typed, doc } = get()
      if (!typed) return
      const { id, at, color, style } = typed
      const { crop, texts } = doc
      // A new text has no id and finds no layer here, which is what tells adding from changing
      // below.
      const layer = texts.find((text) => text.id === id)
      // A new text gets an eleventh of the crop's shorter side: about 27 px for 400 by 300. An
      // existing one keeps its size.
      const size = layer?.size ?? Math.min(crop.w, crop.h) / 11
      // Text equal to the layer's is not wrapped again, so closing the editor without an edit
      // leaves no undo step.
      const written = typed.text.trimEnd()
      // A line longer than the picture would lose its ends.
      const text = written === layer?.text ? written : wrapText(written, size, crop.w - size)
      // The draft is closed whatever happens next. An empty new text adds nothing, and an existing
      // text that was emptied is removed.
      set({ typed: null })
      if (!layer) {
        const [x, y] = at ?? middleOf(crop)
        if (text) addLayer({ text, color, style, x, y, size })
      } else if (!text) removeLayer(layer.id)
      else if (text !== layer.text || color !== layer.color || style !== layer.style) {
        changeLayer(layer.id, { text, color, style })
      }
    },

    addEmoji(text: string) {
      addLayer({ text, color: "#ffffff", style: "emoji", ...nextPlace(), size: shortSide(get().doc) / 4.5 })
    },

    addSticker(sticker: string, img: HTMLImageElement) {
      // A sticker is drawn three times as wide as its size, so a ninth makes it a third of the
      // shorter side: 100 px for 300.
      const size = shortSide(get().doc) / 9
      addLayer({ text: "", color: "#ffffff", style: "sticker", sticker, img, ...nextPlace(), size })
    },
  }
}
