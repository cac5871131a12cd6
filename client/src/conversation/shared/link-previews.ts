import { readKey, writeKey } from "@/core/base/storage.ts"

const KEY = "vm_link_previews"

/** Whether this device asks for cards of the addresses that are typed. Cards of others are shown all the same. */
export const linkPreviewsOn = (): boolean => readKey(KEY) !== "off"

export const setLinkPreviews = (on: boolean): void => void writeKey(KEY, on ? null : "off")
