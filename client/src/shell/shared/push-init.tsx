import { useEffect } from "react"
import { initPush } from "@/core/notifications/push.ts"

/** Mounted anew by every sign-in: each registers this device for the person's notifications. */
export function PushInit() {
  useEffect(() => void initPush(), [])
  return null
}
