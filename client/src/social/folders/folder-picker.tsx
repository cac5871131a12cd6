/*
 * Shows the folders as switches for one chat: a tap adds the chat to the folder or removes it, and
 * the sheet stays open for further taps. The check marks come from the shared folder list, not
 * from local state, so they follow whatever is saved there. A new folder is made in the editor,
 * which starts with this chat in it.
 */
import type { Chat } from "@contract/chat.ts"
import type { ChatFolder } from "@contract/folders.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Icon, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { saveFolders, useFolders } from "../shared/folders.ts"
import { FolderEditor } from "./folder-editor.tsx"
import { MAX_FOLDERS } from "./folder-limits.ts"

/** Puts one chat into folders or takes it out. */
export function FolderPicker({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const folders = useFolders()
  const toast = useToast()
  const [creating, setCreating] = useState(false)
  const [toggle, busy] = useAction(async ({ id, name, chats }: ChatFolder) => {
    const isIn = chats.includes(chat.id)
    // The chat is filtered out first and then added only if it was absent, so it can't end up
    // twice. For chat 5, [3, 5] becomes [3], and [3] becomes [3, 5].
    const changed = (old: number[]) => [...old.filter((chatId) => chatId !== chat.id), ...(isIn ? [] : [chat.id])]
    // The change is given as a function of the whole list, and the other folders pass through it
    // untouched.
    await saveFolders((all) =>
      all.map((folder) => (folder.id === id ? { ...folder, chats: changed(folder.chats) } : folder)),
    )
    toast(isIn ? `Убран из «${name}»` : `Добавлен в «${name}»`, "success")
  })
  // Closing the editor closes the picker too; there is no way back to the list.
  if (creating) return <FolderEditor preset={[chat.id]} onClose={onClose} />
  return (
    <Sheet open title="В папку" onClose={onClose}>
      <div className="list" aria-busy={busy}>
        {folders.map((folder) => {
          const isIn = folder.chats.includes(chat.id)
          return (
            <Row
              key={folder.id}
              icon="folder"
              title={folder.name}
              aria-pressed={isIn}
              right={isIn && <Icon name="check" size={20} />}
              onClick={() => void toggle(folder)}
            />
          )
        })}
        {folders.length < MAX_FOLDERS && (
          <Row icon="plus" title="Новая папка с этим чатом" onClick={() => setCreating(true)} />
        )}
      </div>
    </Sheet>
  )
}
