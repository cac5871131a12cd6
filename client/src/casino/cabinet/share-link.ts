import { shareText } from "@/core/native/share.ts"

/** Shares the text; where that can't be done, the link is copied. */
export async function shareLink(text: string, copy: () => unknown): Promise<void> {
  if (!(await shareText({ title: "Vellomirk Casino", text }))) await copy()
}
