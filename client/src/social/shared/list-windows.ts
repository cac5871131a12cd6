import type { Chat } from "@contract/chat.ts"
import type { ChatFolder } from "@contract/folders.ts"
import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { onAccountWipe } from "@/core/base/wipe.ts"

/** The sheet "Создать" and the ones that it leads to. */
export type Creation = "menu" | "contacts" | "direct" | "group" | "channel" | "call" | "invite"

export interface StoryGroup {
  user: User
  stories: Story[]
  mine: boolean
}

export type ListWindow =
  | { kind: "create"; step: Creation }
  | { kind: "actions"; chat: Chat }
  | { kind: "folders"; isEditing?: boolean }
  | { kind: "folder"; folder: ChatFolder }
  | { kind: "channels" }
  | { kind: "composer" }
  | { kind: "stories"; groups: StoryGroup[]; start: number }
  | { kind: "failures" }

interface ListWindows {
  open: ListWindow[]
  /** The key of the one that is seen; the others wait. */
  front: string | null
}

/** Two groups can't be made at once, but a group and a channel can. */
export function windowKey(window: ListWindow): string {
  const { kind } = window
  if (kind === "create") return `${kind} ${window.step}`
  return kind === "folder" ? `${kind} ${window.folder.id}` : kind
}

/**
 * What lies over the chat list, from its menus to a new story. Not part of the list: that is hidden by an open chat on a
 * phone, and what it holds would stop working.
 */
export const listWindows = createStore<ListWindows>(() => ({ open: [], front: null }))

export const closeWindows = () => listWindows.setState(listWindows.getInitialState())
onAccountWipe(closeWindows)

const isBeingMade = (window: ListWindow) =>
  window.kind === "composer" ||
  window.kind === "folder" ||
  (window.kind === "folders" && window.isEditing === true) ||
  (window.kind === "create" && (window.step === "group" || window.step === "channel"))

/** The same one that waits is seen again, as it was left. */
export function openWindow(window: ListWindow): void {
  const front = windowKey(window)
  const { open } = listWindows.getState()
  const others = open.filter((other) => isBeingMade(other) && windowKey(other) !== front)
  const known = open.find((other) => windowKey(other) === front)
  listWindows.setState({ open: [...others, { ...known, ...window }], front })
}

/** It may wait behind a chat by then, and goes on waiting. */
export const noteFolderEditing = (isEditing: boolean) =>
  listWindows.setState(({ open }) => ({
    open: open.map((window) => (window.kind === "folders" ? { ...window, isEditing } : window)),
  }))

export function closeWindow(key: string): void {
  const { open, front } = listWindows.getState()
  listWindows.setState({
    open: open.filter((window) => windowKey(window) !== key),
    front: front === key ? null : front,
  })
}

/** A chat is to be seen: what the person was making waits until it is closed, and the rest closes. */
export function makeWay(): void {
  listWindows.setState({ open: listWindows.getState().open.filter(isBeingMade), front: null })
}

export function takeUpAgain(): void {
  const { open, front } = listWindows.getState()
  const last = open.at(-1)
  if (!front && last) listWindows.setState({ front: windowKey(last) })
}
