/*
 * Returns drag handlers that hand dropped files to the attachments and mark the element with
 * data-drop meanwhile.
 */
import type { DragEvent } from "react"
import { filesOf } from "../../composer/files-of.ts"
import { useOpenScreen } from "../../model/open-screen.ts"

/** Files that are let go over the element go out from the message field. */
export function useFileDrop() {
  const { attachments, composer, flags } = useOpenScreen()
  const accept = (event: DragEvent) => {
    const { canWrite, blockState } = flags()
    const isWelcome = canWrite && !blockState && !composer.getState().edited
    if (!isWelcome || !event.dataTransfer.types.includes("Files")) return false
    // Without this the browser doesn't treat the element as a drop target, and would open the
    // dropped file itself.
    event.preventDefault()
    return true
  }
  return {
    onDragOver: (event: DragEvent<HTMLElement>) => {
      if (accept(event)) event.currentTarget.dataset.drop = ""
    },
    onDragLeave: (event: DragEvent<HTMLElement>) => {
      // The event also comes when the pointer moves onto a child, which must keep the mark.
      // Outside the window relatedTarget is null, contains gives false and the mark goes.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) delete event.currentTarget.dataset.drop
    },
    onDrop: (event: DragEvent<HTMLElement>) => {
      // No dragleave follows a drop, so the mark is removed here, even if the files are then
      // refused.
      delete event.currentTarget.dataset.drop
      if (accept(event)) attachments.addFiles(filesOf(event.dataTransfer))
    },
  }
}
