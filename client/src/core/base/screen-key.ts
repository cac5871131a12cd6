/**
 * Knows a phone again between the browser, where an invitation was opened, and the app that was installed after it. The
 * service compares it letter for letter.
 */
export function screenKey(): string {
  try {
    const [short, long] = [screen.width, screen.height].map(Math.round).sort((a, b) => a - b)
    if (!short) return ""
    const ratio = Math.round((devicePixelRatio || 1) * 100) / 100
    const zone = Intl.DateTimeFormat().resolvedOptions().timeZone ?? ""
    return `${short}x${long}@${ratio}|${zone}`.slice(0, 80)
  } catch {
    return ""
  }
}
