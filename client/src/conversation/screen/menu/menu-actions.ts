/*
 * Carries out the entries of the message menu that need more than one step: a file to fetch, a
 * question to ask or a toast to show. copyPhoto reports its own failures, while the others let
 * them reject to whoever runs the entry.
 */
import { copyPicture } from "@/core/media/pictures.ts"
import { saveFile } from "@/core/media/save-file.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { messageFile } from "../../model/message-file.ts"
import type { OpenScreen } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId, type MediaMessage, type ServerChatMessage } from "../../shared/message.ts"

// What the entries of the message menu do. A failure carries the text to show.

const fileOf = ({ conversation }: OpenScreen, message: MediaMessage) =>
  messageFile(message, conversation.getState().chatKey)

export async function copyPhoto(screen: OpenScreen, message: MediaMessage): Promise<void> {
  const { toast } = screen
  // ClipboardItem and clipboard.write are missing in some browsers and on pages without a secure
  // context.
  if (typeof ClipboardItem === "undefined" || !navigator.clipboard?.write) {
    return toast("Скопировать картинку здесь нельзя", "error")
  }
  try {
    // The file is passed as a promise and not awaited first, so copyPicture is called within the
    // press itself. Browsers may refuse clipboard writes that come too long after a user's
    // gesture.
    await copyPicture(fileOf(screen, message))
    toast("Картинка скопирована", "success")
  } catch {
    toast("Не удалось скопировать картинку", "error")
  }
}

export async function save(screen: OpenScreen, message: MediaMessage): Promise<void> {
  // An empty place means there is nothing to tell, so no toast appears.
  const place = await saveFile(await fileOf(screen, message), message.payload.name)
  if (place) screen.toast(place, "success")
}

/**
 * isPinned is the state before the press: true unpins.
 */
export async function pin(screen: OpenScreen, message: ServerChatMessage, isPinned: boolean): Promise<void> {
  await screen.conversation.pinMessage(message, !isPinned)
  screen.toast(isPinned ? "Откреплено" : "Закреплено", "success")
}

function deleteText(isSaved: boolean, forAll: boolean): string {
  if (isSaved) return "Сообщение будет удалено из Сейфа."
  if (forAll) return "Сообщение будет удалено у всех участников."
  return "Сообщение пропадёт только у вас (на всех ваших устройствах). Остальные участники его по-прежнему видят."
}

/** An album goes as a whole. */
export async function remove(screen: OpenScreen, message: ChatMessage, forAll: boolean): Promise<void> {
  const { conversation, flags } = screen
  const isSure = await askConfirm({
    title: "Удалить сообщение?",
    text: deleteText(flags().isSaved, forAll),
    confirmLabel: "Удалить",
    danger: true,
  })
  if (!isSure) return
  // Parts of an album that have no server id yet are skipped.
  const ids = (message.albumItems ?? [message]).filter(hasServerId).map(({ id }) => id)
  // The first request to fail rejects the whole, but doesn't stop the others: part of an album may
  // be gone by then.
  await Promise.all(forAll ? conversation.deleteMessages(ids) : conversation.hideMessages(ids))
}
