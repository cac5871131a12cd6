/*
 * Shows the draft attachments above the field and lets them be edited, removed or added to. The
 * items live in the attachments store; this code keeps only the id of the photo that is being
 * edited. One item is drawn as a row with a hint and the view-once switch, two or more as a grid
 * of tiles. Both open the editor through `onEdit`, and its result replaces the file under the same
 * id.
 */
import { useEffect, useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { PhotoEditor } from "@/screens.ts"
import { ALBUM_SIZE, DRAFT_ATTACHMENT_LIMIT, type DraftAttachment } from "../model/create-attachments.ts"
import { useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import css from "./attachment-strip.module.css"
import { useAttachments, useComposer } from "./composer-state.ts"
import { pickFiles } from "./pick-files.ts"

/**
 * Shared by the row and the grid. New files join the draft; what is already there stays.
 */
function usePickMore(): () => void {
  const { attachments } = useOpenScreen()
  return async () => attachments.addFiles(await pickFiles("image/*,video/*"))
}

/** The photos and videos that go out with the next press. */
export function AttachmentStrip() {
  const items = useAttachments((state) => state.items)
  const editing = useComposer(({ edited }) => edited !== null)
  const { attachments, composer } = useOpenScreen()
  // The button that took one out went with it. Whoever writes elsewhere meanwhile keeps the keyboard.
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever one was added or taken out
  useEffect(() => {
    // When a focused button is removed, the browser moves the focus to the body, and that is the
    // sign looked for here. The effect stands above the early return and so also runs when the
    // last item goes and the strip draws nothing.
    if (document.activeElement === document.body) composer.takeKeyboard()
  }, [composer, items.length])
  const [openedId, setOpenedId] = useState<string | null>(null)
  // Looked up at each render instead of being stored: if the item is removed meanwhile, `opened`
  // is undefined and the editor goes with it.
  const opened = items.find(({ id }) => id === openedId)
  const close = () => setOpenedId(null)
  // While a sent message is edited the draft is only hidden; its items come back when the edit
  // ends.
  if (items.length === 0 || editing) return null
  return (
    <>
      {items.length === 1 ? (
        <Single item={items[0]!} onEdit={setOpenedId} />
      ) : (
        <Several items={items} onEdit={setOpenedId} />
      )}
      {opened && (
        <PhotoEditor
          key={opened.id}
          file={opened.file}
          url={opened.url}
          onCancel={close}
          onDone={(file) => {
            // The id is taken from `opened` of this render, so closing first doesn't lose it.
            close()
            attachments.replaceFile(opened.id, file)
          }}
        />
      )}
    </>
  )
}

type OnEdit = (id: string) => void

const NAMES = { image: "Фото", video: "Видео", file: "Файл" }

function Single({ item, onEdit }: { item: DraftAttachment; onEdit: OnEdit }) {
  const { attachments } = useOpenScreen()
  const { isChannel, isDirect, isGroup } = useChatFlags()
  const isOnce = useAttachments(({ once }) => once)
  const pickMore = usePickMore()
  const edit = () => onEdit(item.id)
  // View-once is offered for a photo or a video in a direct chat or a group, never for a plain
  // file or in a channel.
  const canBeOnce = (isDirect || isGroup) && item.kind !== "file"
  // View-once outranks the channel's hint. For an editable photo without view-once the hint isn't
  // seen: the edit button takes its place below.
  const hint = isOnce
    ? `Откроют один раз — потом ${item.kind === "video" ? "видео" : "фото"} исчезнет. Не сохранить и не переслать`
    : isChannel
      ? "Напишите текст поста и нажмите «отправить» — выйдет одним постом"
      : "Добавьте подпись или сразу отправьте"
  return (
    <div className={css.single}>
      {item.editable ? (
        <button
          type="button"
          className={css.thumb}
          title="Редактировать фото"
          aria-label="Редактировать фото"
          onClick={edit}
        >
          <Preview item={item} />
          <Icon name="brush" size={16} className={css.brush} />
        </button>
      ) : (
        <div className={css.thumb}>
          <Preview item={item} />
        </div>
      )}
      <div className={css.text}>
        <b>
          {NAMES[item.kind]}
          {isChannel && " для поста"}
          {isOnce && " · один просмотр"}
        </b>
        {item.editable && !isOnce ? (
          <button type="button" onClick={edit}>
            Редактировать
          </button>
        ) : (
          <span>{hint}</span>
        )}
      </div>
      {canBeOnce && (
        <button
          type="button"
          className={cls(css.once, isOnce && css.on)}
          title="Один просмотр"
          aria-pressed={isOnce}
          onClick={attachments.toggleOnce}
        >
          1
        </button>
      )}
      {!isOnce && <IconBtn name="plus" title="Добавить ещё" onClick={pickMore} />}
      <IconBtn name="close" title="Убрать" onClick={attachments.clearAttachmentDraft} />
    </div>
  )
}

function Several({ items, onEdit }: { items: DraftAttachment[]; onEdit: OnEdit }) {
  const { attachments } = useOpenScreen()
  const pickMore = usePickMore()
  // At least two here, as a single item is drawn by `Single`.
  const { length: count } = items
  // Rounded up, so a remainder gets an album of its own: if an album held 10, then 10 files would
  // make 1 and 11 would make 2. The heading names the albums only from two on.
  const albums = Math.ceil(count / ALBUM_SIZE)
  return (
    <div>
      <div className={css.head}>
        <div>
          <b>{albums > 1 ? `${count} файлов · ${albums} альбома` : `Альбом · ${count}`}</b>
          <span>нажмите на фото, чтобы отредактировать</span>
        </div>
        <button type="button" onClick={attachments.clearAttachmentDraft}>
          Убрать все
        </button>
      </div>
      <div className={css.tiles}>
        {items.map((item) => (
          <div key={item.id} className={css.tile}>
            {item.kind === "image" ? (
              <button
                type="button"
                title="Редактировать"
                aria-label="Редактировать"
                disabled={!item.editable}
                onClick={() => onEdit(item.id)}
              >
                <Preview item={item} />
              </button>
            ) : (
              <Preview item={item} />
            )}
            <button
              type="button"
              className={css.remove}
              title="Убрать"
              aria-label="Убрать"
              onClick={() => attachments.removeDraftItem(item.id)}
            >
              <Icon name="close" size={14} />
            </button>
          </div>
        ))}
        {count < DRAFT_ATTACHMENT_LIMIT && (
          <button
            type="button"
            className={cls(css.tile, css.add)}
            title="Добавить"
            aria-label="Добавить"
            onClick={pickMore}
          >
            <Icon name="plus" />
          </button>
        )}
      </div>
    </div>
  )
}

/**
 * An image is shown from its own `url`. A video or a file shows the thumbnail from `look` when
 * there is one, and an icon in either case, so the tile isn't blank while the thumbnail is
 * missing.
 */
function Preview({ item: { id, kind, url, look, file } }: { item: DraftAttachment }) {
  const { attachments } = useOpenScreen()
  if (kind === "image") {
    // Runs when the browser can't show the picture, for instance in a format it doesn't decode.
    // The item then stops being treated as an image.
    const takeAsFile = () => attachments.takeAsFile(id)
    return <img src={url} alt={file.name} draggable={false} decoding="async" onError={takeAsFile} />
  }
  return (
    <>
      {look?.thumb && <img src={look.thumb} alt="" draggable={false} />}
      <Icon name={kind === "video" ? "play" : "file"} size={20} className={css.mark} />
    </>
  )
}
