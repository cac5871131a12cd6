/*
 * Turns pointer events on the canvas into changes of the editor's document. A press picks one
 * gesture by the current tool, moves carry it on, and lifting completes it; `pressed` holds the
 * pointers that are down, `gesture` what they do together. Places are converted to the picture's
 * coordinates on the way in. Moving, sizing and cropping are worked out from how things were when
 * the gesture began, so steps don't add up errors. A stroke stays in its gesture until it is
 * lifted, and is read through `stroke` until then.
 */
import { isForAnother } from "@/core/ui/second-press.ts"
import { type Editor, isText, selectedLayer } from "./create-editor.ts"
import { type CropRatio, type Edges, grabEdges, moveCrop, ratioOf, resizeCrop } from "./crop.ts"
import { clamp, type EditorLayer, type EditorStroke, type Place, type Rect } from "./document.ts"
import { measureLayer } from "./drawing.ts"
import { fitView, toPicture } from "./view.ts"

/** px of the screen */
const GRAB = 26
/**
 * A press on a text that strays less than this is a tap.
 */
const SLOP = 6

// What the pressed pointer does. `id`: only that pointer goes on with it.
type Gesture =
  | { kind: "draw"; id: number; stroke: EditorStroke & { pts: Place[] } }
  | { kind: "text"; id: number; layer: EditorLayer; from: Place; moved: boolean }
  /** `selected`: until this press. */
  | { kind: "newtext"; id: number; from: Place; selected?: EditorLayer }
  | { kind: "pinch"; ids: [number, number]; layer: EditorLayer; span: Span }
  | { kind: "crop"; id: number; from: Place; crop: Rect; edges: Edges | null; ratio: CropRatio }

interface Span {
  distance: number
  angle: number
}

/**
 * Two fingers on the same spot count as 1 apart, since the pinch divides by this distance.
 */
const spanOf = ([x1, y1]: Place, [x2, y2]: Place): Span => ({
  distance: Math.hypot(x2 - x1, y2 - y1) || 1,
  angle: Math.atan2(y2 - y1, x2 - x1),
})

/** The way from one place to another. */
const between = ([x1, y1]: Place, [x2, y2]: Place): Place => [x2 - x1, y2 - y1]

/**
 * Turns the place back by the layer's angle and compares it with the unturned box, made larger by
 * 0.3 of the size on each side. For a quarter turn, a place 50 below the middle is 50 along the
 * text's width.
 */
function isOn(surface: CanvasRenderingContext2D, layer: EditorLayer, [x, y]: Place): boolean {
  const { w, h } = measureLayer(surface, layer)
  const [dx, dy] = [x - layer.x, y - layer.y]
  const [cos, sin] = [Math.cos(layer.angle ?? 0), Math.sin(layer.angle ?? 0)]
  const beyond = 0.3 * layer.size
  return Math.abs(dx * cos + dy * sin) <= w / 2 + beyond && Math.abs(dy * cos - dx * sin) <= h / 2 + beyond
}

/** Fingers, mouse and pen on the canvas. */
export function createHand(canvas: HTMLCanvasElement, editor: Editor, onMove: () => void) {
  const surface = canvas.getContext("2d")!
  const pressed = new Map<number, { at: Place; isPen: boolean }>()
  let gesture: Gesture | null = null

  // Fitted anew at each call, because the canvas's size, the document and the tool all have a say
  // in it.
  const view = () => {
    const { doc, tool } = editor.getState()
    return fitView({ width: canvas.clientWidth, height: canvas.clientHeight }, doc, tool)
  }
  const placeOf = ({ clientX, clientY }: PointerEvent): Place => {
    const { left, top } = canvas.getBoundingClientRect()
    return toPicture([clientX - left, clientY - top], view())
  }

  // What the first pointer begins, or null when there is nothing for it to do. With the text tool
  // it also changes the selection.
  const press = (id: number, at: Place): Gesture | null => {
    const { doc, tool, brush, color, brushSize, ratio } = editor.getState()
    const { dims, crop } = doc
    if (tool === "draw") {
      // Brush sizes are meant for a picture with a shorter side of 400: 8 becomes 24 on one of
      // 1200 by 2000.
      const size = (brushSize * Math.min(dims.W, dims.H)) / 400
      return { kind: "draw", id, stroke: { kind: brush, color, size, pts: [at] } }
    }
    if (tool === "text") {
      // Where texts overlap, the later one in the list is taken.
      const layer = doc.texts.findLast((text) => isOn(surface, text, at))
      // Read before the selection changes below: a press beside the texts drops it, and a second
      // finger may still want it.
      const selected = selectedLayer(editor.getState())
      editor.setState({ selected: layer?.id ?? null })
      return layer ? { kind: "text", id, layer, from: at, moved: false } : { kind: "newtext", id, from: at, selected }
    }
    if (tool === "filter") return null
    // GRAB is in px of the screen and `s` is px per unit of the picture, so at a scale of 0.5 the
    // reach is 52 units.
    const edges = grabEdges(at, crop, GRAB / view().s)
    const isInside = at[0] > crop.x && at[0] < crop.x + crop.w && at[1] > crop.y && at[1] < crop.y + crop.h
    return edges || isInside ? { kind: "crop", id, from: at, crop, edges, ratio } : null
  }

  /** A second finger sizes and turns what the first one holds, or what is selected. */
  const pinch = (): Gesture | null => {
    const state = editor.getState()
    const held = gesture?.kind === "newtext" ? gesture.selected : selectedLayer(state)
    // Looked up again by id, since the first finger may have moved the layer after its press.
    const layer = state.doc.texts.find(({ id }) => id === held?.id)
    const [first, second] = [...pressed.keys()] as [number, number]
    // This ends the first finger's gesture too, so two fingers beside the texts with nothing
    // selected don't open a new text.
    if (!layer) return null
    editor.setState({ selected: layer.id })
    const span = spanOf(pressed.get(first)!.at, pressed.get(second)!.at)
    return { kind: "pinch", ids: [first, second], layer, span }
  }

  const onDown = (event: PointerEvent) => {
    const { picture, typed, isPanelOpen, tool } = editor.getState()
    if (event.button !== 0 || !picture || typed) return
    const isPen = event.pointerType === "pen"
    // The hand that holds a pen rests on the glass.
    if (!isPen && [...pressed.values()].some((pointer) => pointer.isPen)) return
    if (event.isPrimary) {
      // What was pressed before is that hand, or its end was never told.
      pressed.clear()
      gesture = null
    }
    try {
      canvas.setPointerCapture(event.pointerId)
    } catch {
      // The pointer may be gone already.
    }
    const at = placeOf(event)
    pressed.set(event.pointerId, { at, isPen })
    // A press while the panel is open only closes it. The pointer is still remembered, but begins
    // no gesture.
    if (isPanelOpen) editor.setState({ isPanelOpen: false })
    else if (pressed.size === 1) gesture = press(event.pointerId, at)
    else if (pressed.size === 2 && tool === "text") gesture = pinch()
    onMove()
  }

  const follow = (event: PointerEvent, at: Place) => {
    if (!gesture) return
    const { doc } = editor.getState()
    const { W, H } = doc.dims
    if (gesture.kind === "pinch") {
      const [first, second] = gesture.ids.map((id) => pressed.get(id)?.at)
      if (!first || !second) return
      const { layer, span } = gesture
      const { distance, angle } = spanOf(first, second)
      const side = Math.min(W, H)
      // Twice the distance makes twice the size, within 2% and 60% of the shorter side: from 20 to
      // 600 on a picture of 1000 by 2000.
      const size = clamp((layer.size * distance) / span.distance, 0.02 * side, 0.6 * side)
      editor.changeLayer(layer.id, { size, angle: (layer.angle ?? 0) + angle - span.angle }, gesture)
      return
    }
    if (event.pointerId !== gesture.id) return
    if (gesture.kind === "draw") {
      // A quick hand moves several times a frame.
      const steps = event.getCoalescedEvents?.() ?? []
      // Without coalesced events the event's own place is added. The document doesn't know the
      // stroke yet, so only onMove tells of the change.
      gesture.stroke.pts.push(...(steps.length > 0 ? steps.map(placeOf) : [at]))
      onMove()
      return
    }
    const [dx, dy] = between(gesture.from, at)
    if (gesture.kind === "text") {
      const { layer } = gesture
      // Once moved, it stays so even when the finger returns to where it began, and lifting it is
      // no tap.
      gesture.moved ||= Math.hypot(dx, dy) * view().s >= SLOP
      if (!gesture.moved) return
      // The layer's middle stays on the picture; its edges may go beyond.
      editor.changeLayer(layer.id, { x: clamp(layer.x + dx, 0, W), y: clamp(layer.y + dy, 0, H) }, gesture)
    }
    if (gesture.kind === "crop") {
      const { crop, edges, ratio } = gesture
      const next = edges
        ? resizeCrop(crop, edges, [dx, dy], doc.dims, ratioOf(ratio, doc.dims))
        : moveCrop(crop, dx, dy, doc.dims)
      if (next) editor.setCrop(next, gesture)
    }
  }

  const onPointerMove = (event: PointerEvent) => {
    const pointer = pressed.get(event.pointerId)
    // A mouse also moves without being pressed, and a palm that onDown turned away is not in the
    // map.
    if (!pointer) return
    pointer.at = placeOf(event)
    follow(event, pointer.at)
  }

  // Completes strokes and taps. Moves, pinches and crops have already changed the document along
  // the way.
  const lift = (done: Gesture) => {
    const { doc } = editor.getState()
    if (done.kind === "draw") editor.addStroke(done.stroke)
    if (done.kind === "text" && !done.moved && isText(done.layer)) editor.editText(done.layer)
    if (done.kind === "newtext") {
      const { x, y, w, h } = doc.crop
      // Beside the picture it would not be seen.
      editor.writeText([clamp(done.from[0], x, x + w), clamp(done.from[1], y, y + h)])
    }
  }

  const onUp = (event: PointerEvent) => {
    if (!pressed.delete(event.pointerId)) return
    const done = gesture
    // A pinch lasts until no pointer is left; with one finger up, follow just does nothing. Other
    // gestures end with the pointer that began them.
    if (!done || (done.kind === "pinch" ? pressed.size > 0 : event.pointerId !== done.id)) return
    // Before lift, so that `stroke` no longer gives the line when it is added to the document.
    gesture = null
    // Taken by the system: it was no finger that draws, but a hand put down.
    if (event.type === "pointerup" && !isForAnother(event)) lift(done)
    onMove()
  }

  const listeners = new AbortController()
  const { signal } = listeners
  canvas.addEventListener("pointerdown", onDown, { signal })
  canvas.addEventListener("pointermove", onPointerMove, { signal })
  canvas.addEventListener("pointerup", onUp, { signal })
  canvas.addEventListener("pointercancel", onUp, { signal })
  // The click after a tap would land on what the tap has opened.
  canvas.addEventListener("touchend", (event) => event.cancelable && event.preventDefault(), { signal })
  return {
    /** The line that is being drawn. */
    stroke: () => (gesture?.kind === "draw" ? gesture.stroke : null),
    stop: () => listeners.abort(),
  }
}
