import type { ComponentType } from "react"

/**
 * Parts of the open chat by the place where they stand, from top to bottom. Each finds the rest with `useOpenScreen`;
 * a place without a part shows nothing.
 */
const places: Partial<Record<PlaceName, ComponentType>> = {}

export type PlaceName =
  // Between the header and the messages.
  | "selection"
  | "search"
  | "topics"
  // Above the message field.
  | "scheduled"
  | "attachments"
  | "mentions"
  | "format"
  | "linkPreview"
  | "voiceMasks"
  | "postAccess"
  | "uploads"
  // Beside it.
  | "attach"
  | "botMenu"
  | "keyboardToggle"
  /** Where the send button is while nothing is written. */
  | "record"
  // Below it.
  | "replyKeyboard"

export const hasPlace = (name: PlaceName): boolean => places[name] !== undefined

export function Place({ name }: { name: PlaceName }) {
  const Part = places[name]
  return Part ? <Part /> : null
}
