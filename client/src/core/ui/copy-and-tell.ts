import { copyToClipboard } from "../base/clipboard.ts"
import type { ShowToast } from "./toasts.tsx"

/** Where the link itself can be seen. */
export const LINK_NOT_COPIED = "Не удалось скопировать — зажмите ссылку и выберите «Копировать»"

/** Copies the text and tells whether that worked; returns it too. */
export async function copyAndTell(
  toast: ShowToast,
  text: string | null | undefined,
  done = "Скопировано",
  failed = "Не удалось скопировать",
): Promise<boolean> {
  const isCopied = await copyToClipboard(text)
  toast(isCopied ? done : failed, isCopied ? "success" : "error")
  return isCopied
}
