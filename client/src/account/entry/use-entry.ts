import type { User } from "@contract/user.ts"
import { useEffectEvent, useLayoutEffect, useState } from "react"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { endOnServer, startSession } from "../shared/session-guard.ts"
import type { Entry } from "./sign-in.ts"

interface Props {
  onAuth: (user: User) => void
  onError: (problem: Error) => void
}

/** The way from a sent form to the session. */
export function useEntry({ onAuth, onError }: Props) {
  /** What is being done, as long as somebody waits for it. */
  const [stage, setStage] = useState<string | null>(null)
  /** The session begins only when the person has kept the new recovery code. */
  const [newCode, setNewCode] = useState<Entry | null>(null)
  const isMounted = useMounted()

  // Browsers keep a page for the way back, where its session is over: what is left is to sign in.
  const comeBack = useEffectEvent(({ persisted }: PageTransitionEvent) => {
    if (!persisted) return
    setNewCode(null)
    onError(new Error(""))
  })
  // Before the code is seen: with an ordinary effect, whoever left at once left the session behind.
  useLayoutEffect(() => {
    if (!newCode) return
    // The session is there, but nothing of it is stored yet: left now, it would be a device that nobody has.
    const end = () => endOnServer(newCode.reply.refresh_token)
    const stop = new AbortController()
    window.addEventListener("pagehide", end, stop)
    window.addEventListener("pageshow", (event) => comeBack(event), stop)
    return () => stop.abort()
  }, [newCode])

  const begin = async ({ reply, identity }: Entry) => {
    await startSession(reply, identity)
    onAuth(reply.user)
  }

  const attempt = async (work: () => Promise<void>) => {
    setStage("")
    try {
      await work()
    } catch (problem) {
      setNewCode(null)
      onError(problem as Error)
    } finally {
      setStage(null)
    }
  }

  const enter = (job: () => Promise<Entry>) =>
    attempt(async () => {
      const entry = await job()
      // Whoever closed the layer meanwhile didn't want it any more.
      if (!isMounted()) endOnServer(entry.reply.refresh_token)
      else if (entry.reply.recovery_code) setNewCode(entry)
      else await begin(entry)
    })

  const codeKept = () => newCode && attempt(() => begin(newCode))
  return { stage, setStage, newCode, enter, codeKept }
}
