/*
 * Creates, edits or deletes a chat folder in a sheet. Besides the current choice it remembers
 * which chats were clicked here, and saving uses that to merge with the folder list as it stands
 * at that moment. Saving and deleting both go through saveFolders with a function from the old
 * list to the new one, and the sheet reports success only after that call has finished.
 */
import type { Chat } from "@contract/chat.ts"
import type { ChatFolder } from "@contract/folders.ts"
import { useState } from "react"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Empty, Icon, Row, SearchField, Sheet, Spinner } from "@/core/ui/kit.ts"
import { isListed } from "../list/chat-tabs.ts"
import { saveFolders } from "../shared/folders.ts"
import foot from "../sheet-footer.module.css"
import css from "./folder-editor.module.css"
import { FOLDER_NAME_MAX, newFolderId } from "./folder-limits.ts"

/**
 * Typed over every chat type, so adding a type to the contract fails to compile until it has a
 * label.
 */
const KINDS: Record<Chat["type"], string> = { group: "группа", channel: "канал", bot: "бот", direct: "личный чат" }

/**
 * The saved mark wins over the type: an archived chat with it reads "заметки · в архиве" whatever
 * its type.
 */
const chatKindLabel = ({ saved, type, archived }: Chat) =>
  `${saved ? "заметки" : KINDS[type]}${archived ? " · в архиве" : ""}`

interface Props {
  /** Missing: a new one. */
  folder?: ChatFolder
  /** Chosen at the start of a new one. */
  preset?: number[]
  /**
   * True after a finished save or deletion, false when the sheet is dismissed.
   */
  onClose: (saved: boolean) => void
}

export function FolderEditor({ folder, preset = [], onClose }: Props) {
  const chats = useApp((app) => app.chats.filter(isListed))
  // Fixed on the first render. If a save is repeated after a failure, a new folder keeps its id,
  // which is how save recognises one that has already been stored.
  const [id] = useState(() => folder?.id ?? newFolderId())
  const [name, setName] = useState(folder?.name ?? "")
  // May hold ids that have no listed chat. They have no row to click, yet they count in the number
  // shown and make the folder non-empty.
  const [chosen, setChosen] = useState(folder?.chats ?? preset)
  // Preset chats count as touched from the start, so a merge takes them from the choice made here
  // and not from the stored copy.
  const [touched, setTouched] = useState(preset)
  const [text, setText] = useState("")
  const wanted = text.trim().toLowerCase()
  // An empty search matches every chat, since every name includes the empty string.
  const found = chats.filter((chat) => chat.name.toLowerCase().includes(wanted))

  // For touched chats this editor decides; for the rest the stored folder does. Opened with [5,
  // 6], with 5 switched off and 8 on, while the stored folder has become [6, 5, 7]: the untouched
  // part is [6, 7], the touched and chosen part is [8], and [6, 7, 8] is saved. The name is always
  // taken from here.
  const [save, saving] = useAction(async () => {
    const next = { id, name: name.trim(), chats: chosen }
    const isTouched = (chatId: number) => touched.includes(chatId)
    // Another device may have put other chats into it since it was opened here.
    const change = ({ chats }: ChatFolder) => ({
      ...next,
      chats: [...chats.filter((chatId) => !isTouched(chatId)), ...chosen.filter(isTouched)],
    })
    // Deleted meanwhile on another device, it comes back at the end; saved before a lost answer, it isn't doubled.
    await saveFolders((all) =>
      all.some((known) => known.id === id)
        ? all.map((known) => (known.id === id ? change(known) : known))
        : [...all, next],
    )
    onClose(true)
  })
  const [remove, removing] = useAction(async () => {
    const sure = await askConfirm({
      title: `Удалить папку «${folder?.name}»?`,
      text: "Чаты останутся в общем списке — пропадёт только папка.",
      confirmLabel: "Удалить",
      danger: true,
    })
    if (!sure) return
    // Removes by id from the current list, so folders added elsewhere stay, and one that is
    // already gone leaves the list unchanged.
    await saveFolders((all) => all.filter((known) => known.id !== id))
    onClose(true)
  })
  // Blocks both buttons during either action, so a save cannot bring back a folder that is just
  // being deleted.
  const busy = saving || removing
  const toggle = (chatId: number) => {
    // Repeated ids do no harm, as the list is only asked whether it includes one. A chat clicked
    // twice remains touched, so its state here still overrides the stored one.
    setTouched([...touched, chatId])
    // A chat switched off and on again moves to the end: [1, 2] becomes [2] and then [2, 1].
    setChosen(chosen.includes(chatId) ? chosen.filter((chosenId) => chosenId !== chatId) : [...chosen, chatId])
  }

  return (
    <Sheet open tall title={folder ? "Папка" : "Новая папка"} onClose={() => onClose(false)}>
      <div className={css.editor}>
        <div className={css.fields}>
          <input
            className="input"
            maxLength={FOLDER_NAME_MAX}
            value={name}
            onChange={(event) => setName(event.target.value)}
            placeholder="Название, например «Работа»"
            aria-label="Название папки"
            // biome-ignore lint/a11y/noAutofocus: a new folder begins with its name
            autoFocus={!folder}
          />
          <SearchField text={text} onChange={setText} placeholder="Поиск чата" />
          <p className="hint">Выбрано: {chosen.length}. Папка одинаковая на всех ваших устройствах.</p>
        </div>
        {found.length > 0 ? (
          <div className="list">
            {found.map((chat) => (
              <Row
                key={chat.id}
                left={<Avatar user={chatFace(chat)} size={40} />}
                title={chat.name}
                sub={chatKindLabel(chat)}
                aria-pressed={chosen.includes(chat.id)}
                right={chosen.includes(chat.id) && <Icon name="check" size={20} className={css.chosen} />}
                onClick={() => toggle(chat.id)}
              />
            ))}
          </div>
        ) : (
          <Empty icon="search" title="Ничего не найдено" />
        )}
        <div className={`${foot.footer} ${css.buttons}`}>
          <button
            type="button"
            className="btn primary block"
            disabled={busy || !name.trim() || chosen.length === 0}
            onClick={() => void save()}
          >
            {saving ? <Spinner size={18} /> : folder ? "Сохранить" : "Создать папку"}
          </button>
          {folder && (
            <button type="button" className="btn danger block" disabled={busy} onClick={() => void remove()}>
              Удалить папку
            </button>
          )}
        </div>
      </div>
    </Sheet>
  )
}
