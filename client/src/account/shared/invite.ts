/*
 * Takes an invitation out of the page's address and decides whether a visitor in a browser sees
 * the welcome screen.
 */
import { isDesktop, isStandalone } from "@/core/base/platform.ts"
import { readKey } from "@/core/base/storage.ts"

export interface Invite {
  name: string
  /** A person's invitation; false for a channel's or a group's. */
  contact: boolean
}

export function inviteFromPath(path = location.pathname): Invite | null {
  const found = /^\/(@|c\/)([A-Za-z0-9_]{3,32})\/?$/.exec(path)
  return found ? { name: found[2]!.toLowerCase(), contact: found[1] === "@" } : null
}

export function shouldShowWelcome(): boolean {
  return !isStandalone && !isDesktop && readKey("vm_welcome_seen") === null
}
