import type { PendingLogin } from "@contract/auth.ts"
import { useEffect, useRef, useState } from "react"
import { waitLoginApproval } from "./sign-in.ts"

/** A sign-in that waits until another device of the account allows it. */
export function useApproval(trust: boolean) {
  const [pending, setPending] = useState<PendingLogin | null>(null)
  const liveTrust = useRef(trust)
  liveTrust.current = trust
  const stop = useRef<AbortController>(null)
  useEffect(() => () => stop.current?.abort(), [])

  const wait = async (answer: PendingLogin) => {
    const controller = new AbortController()
    stop.current = controller
    setPending(answer)
    try {
      return await waitLoginApproval(answer, { trust: () => liveTrust.current, signal: controller.signal })
    } finally {
      setPending(null)
    }
  }

  /** The sign-in fails with these words. */
  const giveUp = (why: string) => stop.current?.abort(new Error(why))
  return { pending, wait, giveUp }
}
