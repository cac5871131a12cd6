/*
 * Decides which entries the menu of a message shows, and binds each to its action. The conditions
 * combine the chat's flags and rights, whose message it is, what it carries and whether the server
 * already knows it. Nothing runs while the list is built: entries hold closures, which write to
 * the tools store to open sheets, call the composer or go through the menu's actions. The order of
 * the add calls is the order on the screen.
 */
import { pluralRu } from "@/core/base/format.ts"
import { openLink } from "@/core/links/link-safety.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { reportTargetForMessage } from "@/social/shared/report-target.ts"
import { failedParts, type MenuTarget, partsOf } from "../../model/message-tools.ts"
import type { OpenScreen } from "../../model/open-screen.ts"
import { readStatus } from "../../model/read-status.ts"
import { canForward, toggleSelected } from "../../model/selection.ts"
import { getTranscript, transcribeMessage } from "../../model/transcripts.ts"
import { toggleTranslation, translationOf } from "../../model/translations.ts"
import { canInChat, hasAdminRight } from "../../shared/chat-rights.ts"
import { copyableText, STICKER_PREFIX } from "../../shared/copy-text.ts"
import { type ChatMessage, hasServerId, type MediaMessage } from "../../shared/message.ts"
import { isMediaMessage } from "../../shared/payload.ts"
import { isViewOnce } from "../../shared/preview-text.ts"
import { copyPhoto, pin, remove, save } from "./menu-actions.ts"

export interface MenuEntry {
  icon: IconName
  label: string
  danger?: boolean
  /** Missing: the line only tells something. */
  run?: () => unknown
}

const isPicture = (message: ChatMessage): message is MediaMessage => message.payload.t === "image"
/**
 * A sticker travels as text with a prefix, so it has to be told apart from text that can be
 * rewritten. For media it is the caption that is edited.
 */
const isEditable = ({ payload }: ChatMessage) =>
  payload.t === "text"
    ? !payload.text.startsWith(STICKER_PREFIX)
    : payload.t === "image" || payload.t === "video" || payload.t === "file"

/**
 * Of videos only the round ones count as speech.
 */
const isSpoken = ({ payload }: MediaMessage) => payload.t === "voice" || (payload.t === "video" && payload.round)

/** What can be done with a message, in its order. */
export function menuEntries(screen: OpenScreen, { message, item, link, label, onLink }: MenuTarget): MenuEntry[] {
  const { composer, rows, tools } = screen
  const { isGroup, isChannel, isBot, isSaved, isAdmin, canWrite, blockState } = screen.flags()
  /** There is a field to write into. */
  const hasField = canWrite && !blockState && !isBot
  const chat = screen.chat()
  const mine = message.sender_id === screen.app.getState().user.id
  const { payload } = message
  const isText = payload.t === "text"
  const isSystem = message.type === "system"
  const isOnce = isViewOnce(message)
  // Empty for a sticker and for a photo with one view, which keeps copying, selecting and
  // translating out of their menus.
  const text = copyableText(message).trim()
  // In an album, item is the part under the finger. Copying a picture and saving go by that part,
  // while replying, pinning and deleting concern the whole message.
  const pressed = item ?? message
  // Without a pressed part, the first picture of the album is taken. In an album of a video and a
  // photo, pressing the video itself offers no picture to copy, but pressing beside the parts
  // offers the photo.
  const picture = isPicture(pressed) ? pressed : item ? undefined : message.albumItems?.find(isPicture)

  const entries: MenuEntry[] = []
  const add = (icon: IconName, label: string, run?: () => unknown, danger?: boolean) =>
    entries.push({ icon, label, run, danger })

  if (hasServerId(message) && mine && !isChannel && !isSaved && !isBot) {
    const { icon, label, hasList } = readStatus(message, chat)
    // Without a list of readers the entry has no action and only tells the status.
    add(icon, label, hasList ? () => tools.setState({ people: { kind: "readers", message } }) : undefined)
  }
  if (link) {
    if (onLink) add("globe", "Открыть ссылку", () => openLink(link, label))
    add("link", "Скопировать ссылку", () => copyAndTell(screen.toast, link, "Ссылка скопирована"))
  }
  if (hasServerId(message) && hasField) add("reply", "Ответить", () => composer.startReply(message))
  if (canForward(message, chat)) add("forward", "Переслать", () => tools.setState({ forwarding: [message] }))
  // Selection and reminders need an id that the server knows, so a message still on its way has
  // neither.
  if (hasServerId(message)) {
    add("checks", "Выбрать", () => toggleSelected(tools, message))
    add("bell", "Напомнить", () => tools.setState({ reminding: message }))
  }
  if (text) {
    add("copy", isText ? "Копировать" : "Копировать подпись", () => copyAndTell(screen.toast, text, "Текст скопирован"))
    add("type", "Выделить текст", () => rows.setState({ textPick: message.id }))
  }
  const translation = translationOf(message, rows.getState().translations)
  // While a translation is being fetched, neither showing nor hiding is offered. Otherwise the
  // same toggle serves both labels.
  if (text && hasServerId(message) && !mine && translation !== "busy") {
    add("translate", translation ? "Скрыть перевод" : "Перевести", () => toggleTranslation(screen, message))
  }
  const canHear = isMediaMessage(message) && hasServerId(message) && !isChannel && !isBot
  // The entry disappears once a transcript is there.
  if (canHear && isSpoken(message) && !getTranscript(message.id)) {
    const { conversation } = screen
    add("type", "Расшифровать", () => transcribeMessage(message, conversation.getState().chatKey))
  }

  if (hasServerId(message)) {
    // In a channel an admin may edit posts that somebody else has written.
    const isOwnPost = mine || (isChannel && isAdmin)
    // Editing takes place in the message field, so a chat without one offers no editing even of
    // one's own messages.
    if (isEditable(message) && !isOnce && isOwnPost && hasField) {
      // The caption of an album may sit on any part: with an empty first photo and "Море" on the
      // second, the second is edited. Without any caption the message itself is taken.
      const written = partsOf(message).find((part) => hasServerId(part) && part.payload.text) ?? message
      add("edit", isText ? "Изменить" : "Изменить подпись", () => composer.startEdit(written))
    }
    // Counts are summed over all emoji: three of one and two of another are shown as five
    // reactions.
    const reactions = message.reactions.reduce((sum, { count }) => sum + count, 0)
    if (!isChannel && reactions > 0) {
      const label = pluralRu(reactions, "реакция", "реакции", "реакций")
      add("smile", label, () => tools.setState({ people: { kind: "reactors", message } }))
    }
    // In a channel being an admin comes first, and the right to pin is still checked after that.
    if (!isSystem && (!isChannel || isAdmin) && canInChat(chat, "pin")) {
      const isPinned = Boolean(chat.pinned?.some(({ id }) => id === message.id))
      add(isPinned ? "pinOff" : "pin", isPinned ? "Открепить" : "Закрепить", () => pin(screen, message, isPinned))
    }
  }

  if (picture && !isOnce) add("image", "Скопировать картинку", () => copyPhoto(screen, picture))
  if (isMediaMessage(pressed) && !isOnce) add("download", "Сохранить", () => save(screen, pressed))

  // Groups can always be reported from; other chats need their reportable mark, and an admin can't
  // report posts of the own channel.
  const canReport = isGroup || (Boolean(chat.reportable) && !(isChannel && isAdmin))
  if (hasServerId(message) && message.sender_id && !mine && !isSystem && !isSaved && canReport) {
    add("warn", "Пожаловаться", () => {
      // Read at the press and not when the menu was built, so the report gets the messages loaded
      // by then.
      const { messages } = screen.conversation.getState()
      tools.setState({ reporting: reportTargetForMessage(chat, message, messages) })
    })
  }
  if (hasServerId(message)) {
    // A channel and the saved chat have no deletion for oneself alone. In the saved chat the entry
    // below stands alone, with the shorter label.
    if (!isChannel && !isSaved) add("trash", "Удалить у меня", () => remove(screen, message, false), true)
    // Others' messages need the admin right to delete, and only a group or channel grants it: in a
    // direct chat one can delete for everybody only what one wrote.
    if (mine || ((isGroup || isChannel) && hasAdminRight(chat, "delete"))) {
      add("trash", isSaved ? "Удалить" : "Удалить у всех", () => remove(screen, message, true), true)
    }
  }
  if (failedParts(message).length > 0) add("refresh", "Повторить", () => tools.retry(message))
  // What waits for the network, perhaps since yesterday, can still be taken back.
  if (!partsOf(message).every(hasServerId)) add("trash", "Удалить", () => tools.takeBack(message), true)
  return entries
}
