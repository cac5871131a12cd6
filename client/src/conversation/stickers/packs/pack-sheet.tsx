/*
 * Shows one sticker pack, found by itself, by one of its stickers or by its slug, with the actions
 * that its viewer has. The outer sheet loads the pack and holds its current state; the inner part
 * runs the actions and hands each new state back up, mostly together with an update of the sticker
 * store. All server changes go through one shared action, whose busy flag and job name tell the
 * controls what to block and where to spin. A person cut from a photo waits in a preview before it
 * is uploaded like any other picture.
 */
import type { StickerPack, StickerPackReply } from "@contract/stickers.ts"
import { useEffect, useState } from "react"
import { blurErrorText, canSegment } from "@/calls/shared/segmenter.ts"
import { REVIEW_MODE } from "@/core/base/config.ts"
import type { PackTarget } from "@/core/base/window-events.ts"
import { tellFailure, useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useObjectUrl } from "@/core/hooks/use-object-url.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { getShareBase } from "@/core/net/mirrors.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { inPage } from "@/core/ui/in-page.ts"
import {
  askConfirm,
  Field,
  Icon,
  IconBtn,
  Row,
  Sheet,
  SmallPicture,
  Spinner,
  useToast,
  Waiting,
} from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { stickerStore } from "../sticker-store.ts"
import { stickerImageUrl } from "../sticker-text.ts"
import { normalizeSticker } from "./normalize-sticker.ts"
import { MAX_PACK_NAME, stickerCount } from "./pack-text.ts"
import css from "./packs.module.css"

/** Pictures of one choice. */
const MAX_FILES = 20

interface Props {
  target: PackTarget
  onClose: () => void
}

/** The action that runs: a number is the deletion of that sticker. */
type Job = "add" | "upload" | "cut" | "name" | "pack" | number

/**
 * Gives the pack at once if the target carries it. Otherwise sticker 7 is asked for at
 * /api/stickers/7/pack, and slug "cats" at /api/stickers/packs/by/cats.
 */
async function loadPack(target: PackTarget, signal: AbortSignal): Promise<StickerPack> {
  if ("pack" in target) return target.pack
  const path = "sticker" in target ? `${target.sticker}/pack` : `packs/by/${target.slug}`
  return (await api<StickerPackReply>(`/api/stickers/${path}`, { signal })).pack
}

export function StickerPackSheet({ target, onClose }: Props) {
  const { data, error, setData } = useLoad((signal) => loadPack(target, signal), [target])
  // The loaded state comes first because setData puts later changes there; the target's own pack
  // only fills the time before.
  const pack = data ?? ("pack" in target ? target.pack : undefined)
  const toast = useToast()
  // Without a pack there is nothing to show, so a failed load is told as a toast and closes the
  // sheet.
  useEffect(() => {
    if (!error) return
    tellFailure(toast, error)
    onClose()
  }, [error, toast, onClose])
  return (
    <Sheet open onClose={onClose} title={pack?.name ?? "Набор стикеров"} tall={pack?.mine}>
      {pack ? <Pack pack={pack} onChange={setData} onClose={onClose} /> : <Waiting />}
    </Sheet>
  )
}

interface PackProps {
  pack: StickerPack
  onChange: (pack: StickerPack) => void
  onClose: () => void
}

/**
 * Draws the pack and runs its actions. It keeps no copy of the pack: what is shown changes only
 * when onChange sends a new one down from the sheet.
 */
function Pack({ pack, onChange, onClose }: PackProps) {
  const { id, name, slug, mine, owner, added, stickers } = pack
  const path = `/api/stickers/packs/${id}`
  // Stays set after the action ends, so it means something only together with busy; see running.
  const [job, setJob] = useState<Job>()
  const [renaming, setRenaming] = useState(false)
  // The cut-out person that waits in the preview. It is a File because upload needs its name, size
  // and lastModified.
  const [person, setPerson] = useState<File | null>(null)
  const once = useOneEffect()
  const toast = useToast()
  // The one way into an action: it notes the job before the work starts. Callers that go on
  // afterwards check its result, which is truthy when the work was done.
  const [start, busy] = useAction(async (next: Job, work: () => Promise<void>) => {
    setJob(next)
    await work()
  })
  const running = busy ? job : undefined

  // For a pack that belongs in the panel: the open sheet and the sticker store must both get the
  // new state, or they would show different packs.
  const keep = (next: StickerPack) => {
    onChange(next)
    stickerStore.put(next)
  }
  const add = async () => {
    const reply = await api<StickerPackReply>(`${path}/add`, { method: "POST" })
    // The flag is set here over whatever the reply says, so the row switches to removal right
    // away.
    keep({ ...reply.pack, added: true })
    toast("Набор добавлен в панель стикеров", "success")
  }
  const takeOut = async () => {
    await api(`${path}/add`, { method: "DELETE" })
    // Doesn't use keep, which would put the pack into the store. The sheet still shows the pack,
    // now with the row for adding it, while the store drops it by its id.
    onChange({ ...pack, added: false })
    stickerStore.put(null, id)
    toast("Набор убран из панели")
  }
  // Takes the files one after another and keeps the pack after each. If the fourth of five fails,
  // the first three are already in the pack and on the screen, and the fifth is not tried. Files
  // after the first 20 are passed over.
  const upload = async (files: File[]) => {
    for (const file of files.slice(0, MAX_FILES)) {
      const picture = await normalizeSticker(file)
      const formData = new FormData()
      // normalizeSticker gives either WebP or PNG, and the file name has to follow the type.
      formData.append("file", picture, picture.type === "image/png" ? "sticker.png" : "sticker.webp")
      // Name, size and time of change stand for the file, so the same File tried again is the same
      // effect to once.
      const reply = await once([file.name, file.size, file.lastModified], (idemKey) =>
        api<StickerPackReply>(`${path}/stickers`, { method: "POST", formData, idemKey }),
      )
      keep(reply.pack)
    }
  }
  // Only prepares the preview; nothing is uploaded until the person is added there.
  const cutOut = async (photo: File) => {
    // Imported on demand, so the cutting code is loaded only once somebody picks a photo.
    const { cutoutPerson } = await import("../cutout.ts")
    const cut = await cutoutPerson(photo).catch((cause: Error) => {
      // Messages of cutoutPerson about no person found or a picture that won't open already say
      // what to do and pass unchanged. Others are reworded by blurErrorText, with the first error
      // as the cause.
      throw /найден|открыть/.test(cause.message) ? cause : new Error(blurErrorText(cause, "вырезанием фона"), { cause })
    })
    setPerson(new File([cut], "person.png", { type: cut.type }))
  }
  const addPerson = async (cut: File) => {
    // Closes the preview while the upload runs. On failure the very same File comes back, so a new
    // try has the same name, size and time and thus the same key.
    setPerson(null)
    // The cut-out person is kept after a failure: the photo would have to be cut again.
    if (!(await start("upload", () => upload([cut])))) setPerson(cut)
  }
  // An empty share base falls back to the page's own origin; slug "cats" ends in
  // /addstickers/cats.
  const copyLink = () =>
    copyAndTell(toast, `${getShareBase() || location.origin}/addstickers/${slug}`, "Ссылка на набор скопирована")
  // The question comes before start, so the controls are not blocked while it is open. The
  // sticker's id serves as the job and as the key of the effect.
  const removeSticker = async (sticker: number) => {
    const sure = await askConfirm({
      title: "Удалить стикер?",
      text: "Стикер пропадёт из набора. В отправленных сообщениях на его месте будет пусто.",
      confirmLabel: "Удалить",
      danger: true,
    })
    if (!sure) return
    await start(sticker, async () => {
      const reply = await once(sticker, (idemKey) =>
        api<StickerPackReply>(`/api/stickers/${sticker}`, { method: "DELETE", idemKey }),
      )
      keep(reply.pack)
    })
  }
  const removePack = async () => {
    // The row for deletion is not disabled during an action, unlike the buttons in the grid, so a
    // tap is ignored here before the question is asked.
    if (busy) return
    const sure = await askConfirm({
      title: "Удалить набор?",
      text: "Набор пропадёт у всех, кто его добавил. Отправленные стикеры в чатах станут пустыми.",
      confirmLabel: "Удалить",
      danger: true,
    })
    if (!sure) return
    await start("pack", async () => {
      await once("pack", (idemKey) => api(path, { method: "DELETE", idemKey }))
      // Only after the server has deleted the pack does it leave the store; closing comes last, as
      // the sheet has nothing left to show.
      stickerStore.put(null, id)
      toast("Набор удалён", "success")
      onClose()
    })
  }
  const rename = async (next: string) => {
    const done = await start("name", async () => {
      keep((await api<StickerPackReply>(path, { method: "PATCH", body: { name: next } })).pack)
    })
    // After a failure the sheet stays open with the typed name in it.
    if (done) setRenaming(false)
  }

  return (
    <>
      <p className="hint">
        {stickerCount(pack)}
        {!mine && owner && ` · автор ${owner}`}
      </p>
      <div className={css.grid}>
        {stickers.map((sticker) => (
          <div key={sticker.id} className={css.cell}>
            <SmallPicture src={stickerImageUrl(`u${sticker.id}`)} alt={sticker.emoji || "Стикер"} loading="lazy" />
            {mine && (
              <IconBtn
                name="close"
                size={14}
                title="Удалить стикер"
                className={css.remove}
                disabled={busy}
                onClick={() => void removeSticker(sticker.id)}
              />
            )}
          </div>
        ))}
        {mine && !REVIEW_MODE && (
          <PickCell
            icon="plus"
            label="Добавить"
            multiple
            busy={running === "upload"}
            disabled={busy}
            onPick={(files) => void start("upload", () => upload(files))}
          />
        )}
        {mine && !REVIEW_MODE && canSegment() && (
          <PickCell
            icon="user"
            label="Из фото"
            title="Вырезать человека из фото"
            busy={running === "cut"}
            disabled={busy}
            onPick={([photo]) => void start("cut", () => cutOut(photo))}
          />
        )}
      </div>
      {mine && (
        <p className="hint">
          Картинки уменьшаются до 512×512. Лучше всего — PNG с прозрачным фоном. «Из фото» вырезает человека с
          фотографии — фон убирается на телефоне; животных и предметы оно не находит.
        </p>
      )}
      <div className="list" aria-busy={running === "add" || running === "pack" || undefined}>
        {!mine &&
          (added ? (
            <Row icon="close" title="Убрать из панели" onClick={() => void start("add", takeOut)} />
          ) : (
            <Row icon="plus" title="Добавить набор" onClick={() => void start("add", add)} />
          ))}
        <Row
          icon="link"
          title="Скопировать ссылку на набор"
          sub="По ней набор добавят себе другие"
          onClick={() => void copyLink()}
        />
        {mine && <Row icon="edit" title="Переименовать" onClick={() => setRenaming(true)} />}
        {mine && (
          <Row
            icon="trash"
            danger
            title="Удалить набор"
            sub="Пропадёт у всех, кто его добавил"
            onClick={() => void removePack()}
          />
        )}
      </div>
      {person && (
        <PersonPreview picture={person} onClose={() => setPerson(null)} onAdd={() => void addPerson(person)} />
      )}
      {renaming && (
        <RenameSheet name={name} busy={busy} onClose={() => setRenaming(false)} onSave={(next) => void rename(next)} />
      )}
    </>
  )
}

/**
 * Busy and disabled are separate: while one job runs, all pick cells are disabled, but only the
 * cell of that job shows the spinner.
 */
interface PickProps {
  icon: IconName
  label: string
  title?: string
  multiple?: boolean
  busy: boolean
  disabled: boolean
  /**
   * At least one file by its type, so a caller may take the first without a check.
   */
  onPick: (files: [File, ...File[]]) => void
}

function PickCell({ icon, label, title = label, multiple, busy, disabled, onPick }: PickProps) {
  return (
    <label className={css.pick} title={title}>
      <input
        type="file"
        accept="image/png,image/jpeg,image/webp"
        aria-label={label}
        multiple={multiple}
        disabled={disabled}
        onChange={onFiles(onPick)}
      />
      {busy ? <Spinner size={22} /> : <Icon name={icon} size={22} />}
      {label}
    </label>
  )
}

interface PreviewProps {
  picture: File
  onClose: () => void
  onAdd: () => void
}

function PersonPreview({ picture, onClose, onAdd }: PreviewProps) {
  // An img needs an address, so the File in memory is shown through an object URL.
  const url = useObjectUrl(picture)
  return (
    <Sheet open onClose={onClose} title="Стикер из фото">
      <img className={css.person} src={url} alt="Вырезанный стикер" />
      <div className={css.choice}>
        <button type="button" className="btn ghost" onClick={onClose}>
          Отмена
        </button>
        <button type="button" className="btn primary" onClick={onAdd}>
          Добавить
        </button>
      </div>
    </Sheet>
  )
}

interface RenameProps {
  name: string
  busy: boolean
  onClose: () => void
  onSave: (name: string) => void
}

function RenameSheet({ name, busy, onClose, onSave }: RenameProps) {
  // Starts from the present name and is then independent of it: typing changes nothing in the pack
  // until it is saved.
  const [value, setValue] = useState(name)
  // The Enter key comes here as well as the button, and a blank name is not saved.
  const submit = inPage(() => value.trim() && onSave(value))
  return (
    <Sheet open onClose={onClose} title="Название набора">
      <form className={css.rename} onSubmit={submit}>
        <Field label="Название">
          <input
            className="input"
            value={value}
            onChange={(event) => setValue(event.target.value)}
            maxLength={MAX_PACK_NAME}
            // biome-ignore lint/a11y/noAutofocus: it is all there is to do here
            autoFocus
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={!value.trim() || busy}>
          {busy ? <Spinner size={18} /> : "Сохранить"}
        </button>
      </form>
    </Sheet>
  )
}
