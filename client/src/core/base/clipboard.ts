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
