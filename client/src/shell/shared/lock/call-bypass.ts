import { isCallBypass, setCallBypass } from "@/core/vault/lock.ts"
import { steadyNow } from "./steady-clock.ts"

/** How long a call that the phone announced may take to appear. A ring cancelled before that leaves no call behind. */
const ANNOUNCED_MS = 45_000

/** Keeps the app from locking itself while a call runs or was announced by the phone. */
export function createCallBypass() {
  let exists = false
  let announcedUntil = 0
  let heldSince = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Since when calls have held the lock off; 0 when none does. */
  const since = () => {
    // Timers of a hidden page are late: the question comes before the timer does.
    if (announcedUntil > 0 && steadyNow() >= announcedUntil) expire()
    heldSince = isCallBypass() ? heldSince || steadyNow() : 0
    return heldSince
  }
  const apply = () => {
    setCallBypass(exists || announcedUntil > 0)
    since()
  }
  const forget = () => {
    clearTimeout(timer)
    announcedUntil = 0
  }
  const expire = () => {
    forget()
    apply()
  }

  return {
    setExists(on: boolean) {
      since()
      exists = on
      apply()
    },
    announce() {
      since()
      clearTimeout(timer)
      announcedUntil = steadyNow() + ANNOUNCED_MS
      timer = setTimeout(expire, ANNOUNCED_MS)
      apply()
    },
    ended: expire,
    since,
    stop: forget,
  }
}
