/** @jsxImportSource hono/jsx/dom */
import { useState } from "hono/jsx/dom"

/**
 * Fallback for `copy`: puts the text into a temporary textarea, selects it and runs the browser's
 * copy command on that selection. The `finally` takes the field out again whether the command
 * worked, failed or threw.
 */
function copyBySelection(text: string): boolean {
  const field = document.createElement("textarea")
  field.value = text
  field.readOnly = true
  field.className = "unseen"
  // Outside an open dialog nothing can be selected.
  const room = [...document.querySelectorAll("dialog[open]")].at(-1) ?? document.body
  room.append(field)
  field.select()
  try {
    return document.execCommand("copy")
  } catch {
    return false
  } finally {
    field.remove()
  }
}

/** Returns whether it was copied. A shop's frame mostly has no clipboard. */
export const copy = async (text: string): Promise<boolean> => {
  try {
    // Where `navigator.clipboard` is undefined, reading `writeText` throws a TypeError, so that
    // case reaches the fallback just like a denied permission does.
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyBySelection(text)
  }
}

const BACK_MS = 1800

export function CopyButton({ label, text }: { label: string; text: string }) {
  const [said, setSaid] = useState("")
  const press = async () => {
    // An empty `said` lets the label show, so resetting it to "" brings the label back.
    setSaid((await copy(text)) ? "Скопировано" : "Не скопировалось — выделите вручную")
    setTimeout(() => setSaid(""), BACK_MS)
  }
  return (
    <button type="button" class="button plain" onClick={press}>
      {said || label}
    </button>
  )
}
