/*
 * Offers what can be attached to a message and leads to the place where each thing is made.
 * `AttachButton` holds a single state, `opened`, which names the menu or the one sheet that has
 * replaced it. `AttachMenu` builds its entries from the kind of chat and the right to send media:
 * files go to the draft attachments, the round video to the recorder, and the rest to a sheet
 * through `onOpen`. In a chat with a bot, `BotPhotoButton` adds files straight away, without a
 * menu.
 */
import { useState } from "react"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { IconBtn, Sheet } from "@/core/ui/kit.ts"
import { DealCreateSheet } from "@/screens.ts"
import { COIN } from "@/wallet/shared/money.ts"
import { useChat, useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { canInChat } from "../shared/chat-rights.ts"
import css from "./attach-menu.module.css"
import { type CardSheet, CardSheets } from "./card-sheets.tsx"
import { type MoneySheet, MoneySheets } from "./money-sheets.tsx"
import { pickFiles } from "./pick-files.ts"

/**
 * One value at a time, so two sheets can't be open together, and moving from the menu to a sheet
 * is a single change of state.
 */
type Opened = "menu" | "deal" | MoneySheet | CardSheet

/** What can be added to a message, and the sheets that lead on from there. */
export function AttachButton() {
  const [opened, setOpened] = useState<Opened | null>(null)
  const { chatId } = useOpenScreen()
  // The deal sheet needs the other person; without a `peer` it is not drawn, even when `opened`
  // says "deal".
  const peer = useChat((chat) => chat.peer)
  const onClose = () => setOpened(null)
  return (
    <>
      <IconBtn name="plus" title="Вложение" onClick={() => setOpened("menu")} />
      {opened === "menu" && <AttachMenu onOpen={setOpened} onClose={onClose} />}
      {peer && opened === "deal" && <DealCreateSheet open peer={peer} chatId={chatId} onClose={onClose} />}
      {(opened === "transfer" || opened === "gift" || opened === "giveaway") && (
        <MoneySheets sheet={opened} onClose={onClose} />
      )}
      {(opened === "poll" || opened === "location" || opened === "contact") && (
        <CardSheets sheet={opened} onClose={onClose} />
      )}
    </>
  )
}

interface Entry {
  icon: IconName
  label: string
  run: () => void
}

function AttachMenu({ onOpen, onClose }: { onOpen: (what: Opened) => void; onClose: () => void }) {
  const { attachments, recorder } = useOpenScreen()
  const { isChannel, isGroup, isPersonal } = useChatFlags()
  const hasMedia = useChat((chat) => canInChat(chat, "media"))

  // The menu stays while the system's file chooser is up. With nothing chosen it remains open for
  // another try; otherwise it closes first and the files go to the draft.
  const pick = async (...what: Parameters<typeof pickFiles>) => {
    const files = await pickFiles(...what)
    if (files.length === 0) return
    onClose()
    attachments.addFiles(files)
  }
  // `capture` asks a phone for its rear camera instead of the gallery, which gives one shot at a
  // time. Desktop browsers generally ignore it and show the file chooser.
  const single = { multiple: false, capture: "environment" } as const
  const openRecorder = () => {
    // The recorder is no part of `opened`, so unlike the sheets it doesn't replace the menu, which
    // has to be closed here.
    onClose()
    recorder.openRoundVideo()
  }
  // A condition that fails leaves `false` or `undefined` in its place, and the render skips it. In
  // a channel with media rights that leaves the four file entries and the poll. Labels serve as
  // React keys, so they must differ.
  const entries: (Entry | false | undefined)[] = [
    hasMedia && { icon: "image", label: "Галерея", run: () => pick("image/*,video/*") },
    hasMedia && { icon: "camera", label: "Камера", run: () => pick("image/*", single) },
    hasMedia && { icon: "video", label: "Видео", run: () => pick("video/*", single) },
    hasMedia && { icon: "file", label: "Файл", run: () => pick("*/*") },
    isPersonal && { icon: "coin", label: COIN, run: () => onOpen("transfer") },
    isPersonal && { icon: "shield", label: "Гарант", run: () => onOpen("deal") },
    isPersonal && { icon: "gift", label: "Подарок", run: () => onOpen("gift") },
    isGroup && { icon: "wallet", label: "Раздача", run: () => onOpen("giveaway") },
    (isGroup || isChannel) && { icon: "poll", label: "Опрос", run: () => onOpen("poll") },
    !isChannel && { icon: "mapPin", label: "Геопозиция", run: () => onOpen("location") },
    !isChannel && { icon: "user", label: "Контакт", run: () => onOpen("contact") },
    hasMedia && !isChannel && { icon: "circleVideo", label: "Кружок", run: openRecorder },
  ]
  return (
    <Sheet open title={isChannel ? "Добавить в пост" : "Отправить"} onClose={onClose}>
      <div className={css.grid}>
        {entries.map(
          (entry) =>
            entry && (
              <button key={entry.label} type="button" onClick={entry.run}>
                <span className={css.icon}>
                  <Icon name={entry.icon} size={24} />
                </span>
                {entry.label}
              </button>
            ),
        )}
      </div>
      <p className={css.hint}>
        {isChannel
          ? "Посты канала публичны: файлы не шифруются, их видят все подписчики."
          : "Режим «только на устройстве»: файл удаляется с сервера сразу после доставки."}
      </p>
    </Sheet>
  )
}

/** Bots take photos, and most of them videos. */
export function BotPhotoButton() {
  const { attachments } = useOpenScreen()
  const { serviceBot, adminFace, moderationFace } = useChatFlags()
  if (serviceBot || adminFace) return null
  const title = moderationFace ? "Фото паспорта — увидит только модератор" : "Фото боту (чек, скрин)"
  // A moderator's face takes images only, as the title asks for a photo of a document; other bots
  // take videos as well. A cancelled choice passes on whatever `pickFiles` gave, without the check
  // for an empty list that the menu makes.
  const pick = async () => attachments.addFiles(await pickFiles(moderationFace ? "image/*" : "image/*,video/*"))
  return <IconBtn name="camera" title={title} onClick={() => void pick()} />
}
