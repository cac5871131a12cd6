/**
 * Limits for chat folders, and a maker of short random ids.
 */
export const MAX_FOLDERS = 10
export const FOLDER_NAME_MAX = 24

/** 8 digits and letters. */
export const newFolderId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => (byte % 36).toString(36)).join("")
