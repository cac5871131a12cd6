import { useRef, useState } from "react"
import { getAccountId } from "@/core/net/session.ts"
import { useApp } from "@/core/session/use-app.ts"
import { readDraft, writeDraft } from "./drafts.ts"

export const draftKey = (name: string, userId: number) => `vm_draft_${name}_of_${userId}`

/** A text that outlives its field and the page, until it is emptied. The sign-out deletes every "vm_draft_…". */
export function useDraft(name: string) {
  const userId = useApp(({ user }) => user.id)
  const key = draftKey(name, userId)
  const [text, setText] = useState(() => readDraft(key) ?? "")
  const newest = useRef(text)
  /** Works on when the field has gone: what was sent from there must not come back. */
  const change = (next: string | ((now: string) => string)) => {
    newest.current = typeof next === "function" ? next(newest.current) : next
    setText(newest.current)
    // A request can fail after the sign-out, which has deleted everything of the account.
    if (getAccountId() === userId) writeDraft(key, newest.current || null)
  }
  return [text, change] as const
}
