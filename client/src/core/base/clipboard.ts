/** Returns whether the text was copied; never rejects. */
export async function copyToClipboard(value: unknown): Promise<boolean> {
  const text = String(value ?? "")
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // Old web views and pages without https have no clipboard interface, or refuse it.
    return copyBySelection(text)
  }
}

/** For what a press has only asked for: Safari copies nothing that is given to it after a wait, but waits itself. */
export async function copyOnArrival(coming: Promise<string>): Promise<boolean> {
  const type = "text/plain"
  const blob = coming.then((text) => new Blob([text], { type }))
  // A browser that refuses at once never waits for the text: if that fails too, nobody else would catch the error.
  blob.catch(() => {})
  try {
    await navigator.clipboard.write([new ClipboardItem({ [type]: blob })])
    return true
  } catch {
    return coming.then(copyToClipboard, () => false)
  }
}

function copyBySelection(text: string): boolean {
  const area = document.createElement("textarea")
  area.value = text
  area.readOnly = true
  area.style.cssText = "position:fixed;top:0;left:0;width:1px;height:1px;opacity:0"
  try {
    document.body.append(area)
    area.select()
    return document.execCommand("copy")
  } catch {
    return false
  } finally {
    area.remove()
  }
}
