export interface Size {
  width: number
  height: number
}

/** px of the window */
type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">

const MARGIN = 8
/** Below the phone's status bar and the chat's header. */
const TOP = 52
const BOTTOM = 12
/** The row of reactions above the list, with the gap between them. */
const REACTIONS = 64
const LEAST_LIST = 180

export interface MenuPlace {
  left: number
  top: number
  /** The edge that it shares with the message. */
  side: "left" | "right"
  /** The list scrolls when it is higher. */
  listHeight?: number
}

/** Below the message, else above it, else from the top of the window down, over the message. */
export function placeMenu(box: Box, menu: Size, window: Size): MenuPlace {
  const end = window.height - BOTTOM
  const isRight = box.left > window.width * 0.45
  const left = isRight ? box.right - menu.width : box.left
  const place: MenuPlace = {
    left: Math.max(MARGIN, Math.min(left, window.width - MARGIN - menu.width)),
    top: box.bottom + MARGIN,
    side: isRight ? "right" : "left",
  }
  const above = box.top - MARGIN - menu.height
  if (place.top + menu.height > end && above >= TOP) place.top = above
  if (place.top + menu.height > end || place.top < TOP) {
    place.top = TOP
    place.listHeight = Math.max(LEAST_LIST, end - TOP - REACTIONS)
  }
  return place
}
