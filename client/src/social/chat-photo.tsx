/*
 * Lets a person pick, replace or remove a chat's photo without sending anything: each choice goes
 * to the parent through onChange and comes back as change. The removal button works both ways, and
 * it shows only while there is an existing photo and no new one.
 */
import type { Chat } from "@contract/chat.ts"
import { Avatar, Icon } from "@/core/ui/kit.ts"
import css from "./shared/photo-picker.module.css"
import { PhotoPicker, type PickedPhoto } from "./shared/photo-picker.tsx"

/** What saving will do with the photo: nothing, by default. */
export type PhotoChange = PickedPhoto | "remove" | null

interface Props {
  chat: Pick<Chat, "name" | "avatar">
  title: string
  change: PhotoChange
  onChange: (change: PhotoChange) => void
}

/** The photo of a group or channel in its settings. */
export function ChatPhoto({ chat: { name, avatar }, title, change, onChange }: Props) {
  const isRemoved = change === "remove"
  // The "remove" mark is not a photo, so the picker gets null and the Avatar below is drawn
  // without its picture.
  const picked = isRemoved ? null : change
  return (
    <div className={css.field}>
      <PhotoPicker
        title={title}
        photo={picked}
        onPick={onChange}
        size={88}
        caption={
          <>
            <Icon name="camera" size={17} /> {avatar || picked ? "Сменить фото" : "Добавить фото"}
          </>
        }
      >
        <Avatar user={{ display_name: name, avatar: isRemoved ? null : avatar }} size={88} />
      </PhotoPicker>
      {avatar && !picked && (
        <button type="button" onClick={() => onChange(isRemoved ? null : "remove")}>
          {isRemoved ? "Не удалять фото" : "Удалить фото"}
        </button>
      )}
    </div>
  )
}
