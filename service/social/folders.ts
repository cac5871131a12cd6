/*
 * Stores one list of chat folders per person and sends it back on request. A PUT replaces the
 * whole list: every folder is converted first, and a single bad one throws before the table is
 * touched.
 */
import type { ChatFolder, FoldersReply } from "../../contract/folders.ts"
import { badInput } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"

const MOST_FOLDERS = 10

function folderOf({ id, name, chats }: Partial<ChatFolder>): ChatFolder {
  // Repeats collapse and order stays: [3, 3, 5] becomes [3, 5]. "a" turns into NaN, which the next
  // check refuses, and a value that isn't an array counts as no chats.
  const ids = Array.isArray(chats) ? [...new Set(chats.map(Number))] : []
  if (!/^[0-9a-z]{1,16}$/.test(String(id)) || !ids.every(Number.isSafeInteger)) {
    throw badInput("Папка повреждена")
  }
  return { id: String(id), name: textOf(name, "название папки", 24), chats: ids }
}

export function folders(app: Service) {
  const { http, state, sockets } = app
  const table = state.table<{ id: number; folders: ChatFolder[] }>("folders")
  const foldersOf = (userId: number): FoldersReply => ({ folders: table.get(userId)?.folders ?? [] })

  http.get("/api/folders", ({ user }) => foldersOf(user.id))

  http.put("/api/folders", ({ user, body }) => {
    const { folders = [] } = body as Partial<FoldersReply>
    if (folders.length > MOST_FOLDERS) throw badInput("Папок может быть не больше 10")
    const list = folders.map(folderOf)
    table.put({ id: user.id, folders: list })
    // Also to the device that has sent it: another tab there shares its session.
    sockets.sendTo(user.id, "folders", () => foldersOf(user.id))
    return foldersOf(user.id)
  })
}
