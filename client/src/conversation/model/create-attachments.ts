import { createStore, type StoreApi } from "zustand/vanilla"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { MEDIA_CONFIG } from "@/core/media/media-config.ts"
import { makeVideoThumb, type VideoThumb } from "@/core/media/videos.ts"
import { newSendId } from "@/core/net/api.ts"
import type { SendOptions } from "../engine/conversation.ts"
import { fileKind } from "../engine/prepare-media.ts"
import { canInChat, isBotOrChannel } from "../shared/chat-rights.ts"
import { chatMemory } from "./chat-memory.ts"
import type { Words } from "./field-text.ts"
import type { OpenScreen } from "./open-screen.ts"

export const ALBUM_SIZE = 10
export const DRAFT_ATTACHMENT_LIMIT = 50
const ALBUM_LETTERS = "abcdefghijklmnopqrstuvwxyz0123456789"
/** A video up to there is never too large for the service. */
const SURELY_TAKEN = MEDIA_CONFIG.videoReencodeAboveMb * 1_048_576

export interface DraftAttachment {
  id: string
  file: File
  /** An object URL of it. */
  url: string
  /** A "file" is a picture that goes out as one: nobody can see it once. */
  kind: "image" | "video" | "file"
  /** In the photo editor. */
  editable: boolean
  /** Of a video: its size and a picture, once they were looked for. */
  look?: VideoThumb
}

type AlbumPlace = Pick<SendOptions, "album" | "album_i">

export interface PendingAttachments {
  /** At most `DRAFT_ATTACHMENT_LIMIT`, in the order in which they were added. */
  items: DraftAttachment[]
  /** For one view. */
  once: boolean
}

interface Part {
  item: DraftAttachment
  options: SendOptions
}

export interface Attachments extends StoreApi<PendingAttachments> {
  /** The one way in for files, wherever they come from. */
  addFiles(files: readonly File[]): void
  removeDraftItem(id: string): void
  clearAttachmentDraft(): void
  /** It is no picture for this browser: neither for an album nor for one view. */
  takeAsFile(id: string): void
  /** Takes what the photo editor made of it. */
  replaceFile(id: string, file: File): void
  toggleOnce(): void
  /** Sends what is chosen and written, or saves the edit. */
  submit(options?: { silent?: boolean }): void
}

const isMedia = ({ type }: File) => /^(image|video)\//.test(type)

function attachmentDraft(file: File): DraftAttachment {
  const sentAs = fileKind(file)
  const kind = sentAs === "image" || sentAs === "video" ? sentAs : "file"
  const editable = kind === "image" && !/gif/i.test(file.type)
  return { id: Math.random().toString(36).slice(2), file, url: URL.createObjectURL(file), kind, editable }
}

const release = ({ url }: DraftAttachment) => URL.revokeObjectURL(url)

const newAlbumId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(12)), (byte) => ALBUM_LETTERS[byte % ALBUM_LETTERS.length]).join("")

/** The place of each in its album; one that is left over stands alone. */
function albumPlaces(count: number): AlbumPlace[] {
  const places: AlbumPlace[] = []
  while (places.length < count) {
    const size = Math.min(ALBUM_SIZE, count - places.length)
    const album = size > 1 ? newAlbumId() : undefined
    for (let album_i = 0; album_i < size; album_i++) places.push(album ? { album, album_i } : {})
  }
  return places
}

const memory = chatMemory(() => createStore<PendingAttachments>(() => ({ items: [], once: false })), {
  drop: (store) => store.getState().items.forEach(release),
  isUnsent: (store) => store.getState().items.length > 0,
})

export const hasAttachments = (chatId: number) => memory(chatId).getState().items.length > 0

type Around = Pick<OpenScreen, "chat" | "flags" | "conversation" | "composer" | "toast"> & { followBottom: () => void }

/** The photos, videos and files that go out of the message field. */
export function createAttachments(screen: Around): Attachments {
  const { chat, flags, conversation, composer, toast, followBottom } = screen
  const store = memory(conversation.chatId)
  const { getState: get, setState: set } = store
  // A price that was chosen while nothing was written or picked doesn't outlive the screen.
  if (!composer.getState().text.trim() && get().items.length === 0) composer.setState({ access: null })

  let makingPosters = false
  const makePosters = async () => {
    if (makingPosters) return
    makingPosters = true
    const next = () => get().items.find(({ kind, look }) => kind === "video" && !look)
    for (let item = next(); item; item = next()) {
      const { id, file } = item
      const look = await makeVideoThumb(file).catch(() => ({}))
      set(({ items }) => ({ items: items.map((known) => (known.id === id ? { ...known, look } : known)) }))
    }
    makingPosters = false
  }

  const add = (added: DraftAttachment[]) => {
    composer.begin()
    set(({ items }) => ({ items: [...items, ...added], once: false }))
    void makePosters()
  }

  /** Each lies in the outbox before the first is on its way. */
  const send = (parts: Part[], words?: Words) => {
    followBottom()
    const told = new Set<string>()
    const tellOnce = (error: Error) => {
      if (!told.has(error.message)) tellFailure(toast, error)
      told.add(error.message)
    }
    // The words of an album go with a part that the service surely takes: with a refused video nobody would see them.
    const isTaken = ({ item: { kind, file } }: Part) => kind === "image" || file.size < SURELY_TAKEN
    const carrier = Math.max(0, parts.findIndex(isTaken))
    const isPlain = isBotOrChannel(chat())
    const ephemeral = !chat().saved
    parts.forEach(({ item, options }, index) => {
      const reply = words && index === 0 && { replyToId: words.replyToId, replyPreview: words.replyPreview }
      const more = { ...item.look, access: words?.access, ...options, ...(index === carrier ? words : reply) }
      const sent = isPlain
        ? conversation.sendBotFile(item.file, more.caption, more)
        : conversation.sendFile(item.file, { ephemeral, ...more })
      sent.catch(tellOnce)
      release(item)
    })
  }

  const sendAttachmentDraft = (silent?: boolean) => {
    if (composer.checkSlowMode()) return
    const { items, once } = get()
    const [first] = items
    const isOnce = once && items.length === 1 && first!.kind !== "file"
    const media = items.filter(({ kind }) => kind !== "file")
    const places = albumPlaces(media.length)
    const words = composer.takeWords()
    set({ items: [], once: false })
    const optionsOf = (item: DraftAttachment) => ({
      silent,
      topicId: words.topicId,
      ...places[media.indexOf(item)],
      ...(isOnce && { once: item.kind as "image" | "video" }),
    })
    send(
      items.map((item) => ({ item, options: optionsOf(item) })),
      words,
    )
  }

  return {
    ...store,

    addFiles(files) {
      if (files.length === 0) return
      if (!canInChat(chat(), "media")) {
        return toast("Фото, видео и файлы в этой группе отправляют только администраторы", "error")
      }
      const { isBot } = flags()
      const media = isBot ? [] : files.filter(isMedia)
      const others = files.filter((file) => !media.includes(file))
      const room = DRAFT_ATTACHMENT_LIMIT - get().items.length
      if (media.length > room) toast(`Не больше ${DRAFT_ATTACHMENT_LIMIT} файлов за раз`, "info")
      if (media.length > 0) {
        add(media.slice(0, room).map(attachmentDraft))
        composer.focusSoon()
      }
      if (others.length === 0 || composer.checkSlowMode()) return
      // The photos that wait for the press have the same price.
      const access = media.length > 0 ? composer.getState().access : composer.takePostAccess()
      const reply = composer.takeReply()
      send(
        others.map((file) => ({ item: attachmentDraft(file), options: reply })),
        { ...reply, access, caption: "", sendId: newSendId() },
      )
    },

    removeDraftItem(id) {
      get()
        .items.filter((item) => item.id === id)
        .forEach(release)
      set(({ items }) => ({ items: items.filter((item) => item.id !== id) }))
    },

    takeAsFile(id) {
      const change = (item: DraftAttachment) =>
        item.id === id ? { ...item, kind: "file" as const, editable: false } : item
      set(({ items }) => ({ items: items.map(change) }))
    },

    clearAttachmentDraft() {
      get().items.forEach(release)
      set({ items: [], once: false })
    },

    replaceFile(id, file) {
      const change = (item: DraftAttachment) => {
        if (item.id !== id || item.file === file) return item
        release(item)
        return { ...attachmentDraft(file), kind: item.kind, editable: item.editable }
      }
      set(({ items }) => ({ items: items.map(change) }))
    },

    toggleOnce: () => set(({ once }) => ({ once: !once })),

    submit({ silent } = {}) {
      if (get().items.length > 0 && !composer.getState().edited) sendAttachmentDraft(silent)
      else composer.submitComposer({ silent })
    },
  }
}
