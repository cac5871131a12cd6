const checks = new Set<() => boolean>()

/** Something would be lost with the page, or with the account on this device. */
export const holdsUnsent = () => [...checks].some((check) => check())

/** Registers what only this page has of the person's: the browser asks before it closes, and so does a sign-out. */
export function askBeforeLoss(check: () => boolean): void {
  if (checks.size === 0) {
    globalThis.addEventListener?.("beforeunload", (event) => {
      if (holdsUnsent()) event.preventDefault()
    })
  }
  checks.add(check)
}
