import { useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useApp } from "@/core/session/use-app.ts"

/** A text that outlives its field and the page, until it is emptied. The sign-out deletes every "vm_draft_…". */
export function useDraft(name: string): [text: string, change: (text: string) => void] {
  const key = useApp(({ user }) => `vm_draft_story_${user.id}_${name}`)
  const [text, setText] = useState(() => readKey(key) ?? "")
  const change = (next: string) => {
    setText(next)
    writeKey(key, next || null)
  }
  return [text, change]
}
