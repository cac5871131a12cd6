/**
 * Plays pointer gestures on an element by dispatching synthetic events at offsets from its middle.
 * Each hand keeps one pointer id of its own for its whole life, so several can act on one element
 * at once.
 */
export interface Hand {
  down(y: number, x?: number): void
  move(y: number, x?: number): void
  up(y: number, x?: number): void
  cancel(): void
}

let lastId = 100

/** A finger (or the mouse, or a pen) on an element. Places are px from the element's middle. */
export function fingers(element: Element, pointerType: "touch" | "mouse" | "pen" = "touch", isPrimary = true): Hand {
  const pointerId = ++lastId
  // Measured once: if the element moves during the drag, places still count from where it first
  // stood.
  const box = element.getBoundingClientRect()
  const send = (type: string, x: number, y: number, buttons: number) =>
    element.dispatchEvent(
      new PointerEvent(type, {
        pointerId,
        pointerType,
        isPrimary,
        buttons,
        clientX: box.left + box.width / 2 + x,
        clientY: box.top + box.height / 2 + y,
        bubbles: true,
        cancelable: true,
      }),
    )
  return {
    down: (y, x = 0) => send("pointerdown", x, y, 1),
    move: (y, x = 0) => send("pointermove", x, y, 1),
    up: (y, x = 0) => send("pointerup", x, y, 0),
    cancel: () => send("pointercancel", 0, 0, 0),
  }
}
