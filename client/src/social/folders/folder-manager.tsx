/*
 * Lists the user's chat folders in a sheet and swaps that sheet for the folder editor while one is
 * open. A single state decides which is drawn: null for the list, a folder to change it, "new" to
 * start an empty one. The row for a new folder goes away once the limit is reached.
 */
import type { ChatFolder } from "@contract/folders.ts"
import { useState } from "react"
import { Chevron, Row, Sheet } from "@/core/ui/kit.ts"
import { useFolders } from "../shared/folders.ts"
import { FolderEditor } from "./folder-editor.tsx"
import { MAX_FOLDERS } from "./folder-limits.ts"

/** "21 чат", "2 чатов": the two forms are the service's own. */
const countText = (n: number) => `${n} ${n % 10 === 1 && n % 100 !== 11 ? "чат" : "чатов"}`

interface Props {
  /** Told when a folder is being written, or no longer. */
  onEditing?: (isEditing: boolean) => void
  onClose: () => void
}

export function FolderManager({ onEditing, onClose }: Props) {
  const folders = useFolders()
  const [editing, setEditing] = useState<ChatFolder | "new" | null>(null)
  // Sets the state and tells the parent in one place, so that the two can't disagree about whether
  // the editor is open.
  const edit = (folder: typeof editing) => {
    setEditing(folder)
    onEditing?.(folder !== null)
  }
  if (editing) {
    const isNew = editing === "new"
    // Saving a new folder closes the whole manager. Giving up a new one, or leaving an existing
    // one saved or not, goes back to the list.
    const close = (saved: boolean) => (isNew && saved ? onClose() : edit(null))
    return <FolderEditor folder={isNew ? undefined : editing} onClose={close} />
  }
  return (
    <Sheet open title="Папки с чатами" onClose={onClose}>
      <div className="list">
        {folders.map((folder) => (
          <Row
            key={folder.id}
            icon="folder"
            title={folder.name}
            sub={countText(folder.chats.length)}
            right={<Chevron />}
            onClick={() => edit(folder)}
          />
        ))}
        {folders.length < MAX_FOLDERS && (
          <Row
            icon="plus"
            title="Новая папка"
            sub="Например «Работа», «Семья», «Учёба» — вкладкой над чатами"
            onClick={() => edit("new")}
          />
        )}
      </div>
      {folders.length === 0 && (
        <p className="hint">Папки появятся вкладками над списком чатов, рядом с «Все», «Личные», «Группы».</p>
      )}
    </Sheet>
  )
}
