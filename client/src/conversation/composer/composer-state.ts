/*
 * Gives components a selected part of the open screen's message field, pending attachments or
 * recorder, each through its own hook. The selector may build a fresh object or array on every
 * call, since useShallow hands back the previous result while its entries are unchanged.
 */
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import type { PendingAttachments } from "../model/create-attachments.ts"
import type { RecorderState } from "../model/create-recorder.ts"
import type { FieldState } from "../model/field-text.ts"
import { useOpenScreen } from "../model/open-screen.ts"

// Each redraws only when what `select` returns changes, compared shallowly.

export function useComposer<T>(select: (state: FieldState) => T): T {
  return useStore(useOpenScreen().composer, useShallow(select))
}

export function useAttachments<T>(select: (state: PendingAttachments) => T): T {
  return useStore(useOpenScreen().attachments, useShallow(select))
}

export function useRecorder<T>(select: (state: RecorderState) => T): T {
  return useStore(useOpenScreen().recorder, useShallow(select))
}
