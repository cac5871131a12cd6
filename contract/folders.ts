/** A folder of the person's own, shown as a tab above their chats. */
export interface ChatFolder {
  /** Given by the device that made it. */
  id: string
  name: string
  /** In the order in which they were added. */
  chats: number[]
}

/** GET and PUT "/api/folders"; also the event "folders" to the person's devices. */
export interface FoldersReply {
  folders: ChatFolder[]
}

export interface FolderEvents {
  folders: FoldersReply
}
