import { useEffect, useRef, useState } from "react"
import { listen } from "../base/window-events.ts"
import { getAccountId } from "../net/session.ts"
import { useApp } from "../session/use-app.ts"
import { draftKey, readDraft, writeDraft } from "../vault/drafts.ts"

/**
 * So long a half-written change waits for somebody who went elsewhere. Later it would be saved unseen with the next
 * one.
 */
const AWAY_MS = 60 * 60_000
const away = new Map<string, ReturnType<typeof setTimeout>>()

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
    clearTimeout(away.get(key))
    if (!untilClosed) return
    // Hidden for a while, it comes back with what was typed.
    if (newest.current) store(newest.current)
    let isElsewhere = false
    const stop = listen("vm:elsewhere", () => {
      isElsewhere = true
    })
    return () => {
      stop()
      isKept.current = isElsewhere
      if (isElsewhere) away.set(key, setTimeout(store, AWAY_MS, ""))
      else store("")
    }
  }, [key, untilClosed])
  return [text, change] as const
}
