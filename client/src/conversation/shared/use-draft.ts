import { useEffect, useRef, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { getAccountId } from "@/core/net/session.ts"
import { useApp } from "@/core/session/use-app.ts"
import { readDraft, writeDraft } from "./drafts.ts"

export const draftKey = (name: string, userId: number) => `vm_draft_${name}_of_${userId}`

/**
 * A text that outlives its field and the page, until it is emptied. `untilClosed`: or until the person closes the form. For
 * changes of what exists: left there unsaved, they would go out unseen with the next ones.
 */
export function useDraft(name: string, untilClosed = false) {
  const userId = useApp(({ user }) => user.id)
  const key = draftKey(name, userId)
  const [text, setText] = useState(() => readDraft(key) ?? "")
  const newest = useRef(text)
  const isKept = useRef(true)
  // A request can fail after the sign-out, which has deleted everything of the account.
  const store = (value: string) => getAccountId() === userId && writeDraft(key, value || null)
  /** Works on when the field has gone: what was sent from there must not come back. */
  const change = (next: string | ((now: string) => string)) => {
    newest.current = typeof next === "function" ? next(newest.current) : next
    setText(newest.current)
    if (isKept.current) store(newest.current)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: opened, and closed
  useEffect(() => {
    isKept.current = true
    if (!untilClosed) return
    // Hidden for a while, it comes back with what was typed.
    if (newest.current) store(newest.current)
    // A top-up or a deal called the person away: they come back to it.
    let isCalledAway = false
    const stop = listen("vm:open-wallet", () => {
      isCalledAway = true
    })
    return () => {
      stop()
      isKept.current = isCalledAway
      if (!isCalledAway) store("")
    }
  }, [key, untilClosed])
  return [text, change] as const
}
