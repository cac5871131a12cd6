/*
 * Lets a person make a story: choose a photo or a video or write a text, decorate it, and decide
 * which contacts see it. `mode` leads through the steps: null shows the choice, "file" the preview
 * with its tools, "text" the coloured card. `useMedia` holds the chosen file and the layer drawn
 * over a video, and `useAudience` works out the recipients. Publishing only hands all this to
 * `enqueueStory` and closes the composer at once; the upload goes on without it, and the stories
 * bar shows how it fares.
 */
import type { ContactsReply } from "@contract/user.ts"
import { useEffect, useRef, useState } from "react"
import { readJson, writeKey } from "@/core/base/storage.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { loadBitmap } from "@/core/media/pictures.ts"
import { makeVideoThumb } from "@/core/media/videos.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { IconBtn, Layer, Modal, Row, Sheet, Toggle, useToast, Waiting } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { PhotoEditor } from "@/screens.ts"
import css from "./stories.module.css"
import { enqueueStory } from "./story-jobs.ts"
import { isBright, isLongText, STORY_COLORS } from "./story-payload.ts"

/**
 * `maxLength` counts UTF-16 units, so an emoji takes two or more. Past 300 of these 700
 * `isLongText` switches the card to its style for long texts.
 */
const TEXT_MAX = 700
const CAPTION_MAX = 300
/**
 * For the still of a video that the editor shows as a background. Only the layer drawn over it
 * goes into the story, not this still.
 */
const FRAME = { maxDim: 1280, quality: 0.85 }

/** Of `STORY_COLORS`, for those who only hear them. */
const COLOR_NAMES = ["зелёный", "фиолетовый", "красный", "голубой", "жёлтый", "чёрный"]

/** Whom the person leaves out, over all stories. Each account has its own. */
const exceptKey = (userId: number) => `vm_story_except:${userId}`

/** A picture or a video with the address under which the page shows it; given back with its successor. */
function useMedia<T extends Blob>(): [media: { blob: T; url: string } | null, set: (blob: T | null) => void] {
  const [media, setMedia] = useState<{ blob: T; url: string } | null>(null)
  // A ref and not the state: the cleanup below is made on the first render and would see only the
  // null of that time, leaving the last address unreleased.
  const held = useRef<string>(undefined)
  const free = () => held.current && URL.revokeObjectURL(held.current)
  // biome-ignore lint/correctness/useExhaustiveDependencies: at the end
  useEffect(() => () => void free(), [])
  // The old address is revoked before the new one is made, so at most one is held. Null lets go of
  // the blob and shows nothing. Code that keeps an earlier `url` after this call has a dead one.
  const set = (blob: T | null) => {
    free()
    held.current = blob ? URL.createObjectURL(blob) : undefined
    setMedia(blob && { blob, url: held.current! })
  }
  return [media, set]
}

/**
 * The buttons appear in this order. For a video "filter" and "crop" are taken out, because the
 * editor gives back only a layer there and can't change the video itself.
 */
const TOOLS: [label: string, tool: "text" | "emoji" | "draw" | "filter" | "crop", icon: IconName][] = [
  ["Текст", "text", "type"],
  ["Эмодзи", "emoji", "smile"],
  ["Рисовать", "draw", "brush"],
  ["Фильтры", "filter", "image"],
  ["Обрезка", "crop", "crop"],
]

export function StoryComposer({ onClose, onDone }: { onClose: () => void; onDone: () => void }) {
  const me = useApp((app) => app.user)
  const toast = useToast()
  const [mode, setMode] = useState<"file" | "text" | null>(null)
  const [file, setFile] = useMedia<File>()
  const [overlay, setOverlay] = useMedia<Blob>()
  // The still of the present video, taken at the first press on a tool and used again for the next
  // ones.
  const [frame, setFrame] = useState<string | null>(null)
  // `keepWords` in the story jobs writes to the drafts "story_text" and "story_caption" by name;
  // renamed here alone, words put aside there would not come back.
  const [text, setText] = useDraft("story_text")
  const [bg, setBg] = useState<string>(STORY_COLORS[0])
  const [caption, setCaption] = useDraft("story_caption")
  // The tool the editor opens with; null while it is closed.
  const [editing, setEditing] = useState<(typeof TOOLS)[number][1] | null>(null)
  const audience = useAudience(me.id)

  const isVideo = file?.blob.type.startsWith("video/") ?? false
  // All checks stand before the first change of state, so a file that is turned down leaves the
  // composer as it was. The type is tested although the input has `accept`, which is only a hint
  // to the file dialog; a file with an empty type fails too.
  const [pick] = useAction(async (picked: File) => {
    if (!/^(image|video)\//.test(picked.type)) throw new Error("Нужно фото или видео")
    // Now, and not after "Опубликовать": then the story would only fail.
    if (picked.type.startsWith("image/")) (await loadBitmap(picked)).release()
    // The still and the layer belong to the file before, and would otherwise lie over the new one.
    setFrame(null)
    setOverlay(null)
    setFile(picked)
    setMode("file")
  })
  // A video needs a still before the editor can open, and taking it may last a while. Until then
  // `taking` disables the tools and the publish button. If no still can be had, the editor stays
  // closed and the video can still be published undecorated.
  const [edit, taking] = useAction(async (tool: (typeof TOOLS)[number][1]) => {
    if (isVideo && !frame) {
      const { thumb } = await makeVideoThumb(file!.blob, FRAME)
      if (!thumb) throw new Error("Не удалось взять кадр из этого видео")
      setFrame(thumb)
    }
    setEditing(tool)
  })
  // Takes a snapshot: the recipients are the contacts chosen at this moment, and a later change in
  // the sheet doesn't reach a story already handed over.
  const publish = () => {
    const kind = mode === "text" ? "text" : isVideo ? "video" : "image"
    enqueueStory({
      me,
      kind,
      bg,
      to: audience.chosen,
      // The other mode's words are a draft that nobody sees now.
      ...(mode === "text" ? { text } : { caption }),
      file: file?.blob,
      overlay: isVideo ? overlay?.blob : null,
    })
    // Only the draft that went out is emptied. A caption written before switching to a text story
    // stays for the next time, and the other way round.
    if (mode === "text") setText("")
    else setCaption("")
    toast("История загружается — как идёт загрузка, видно на вашем кружке над чатами", "info")
    // No wait for the upload: the job lives in its own store, so the composer may unmount now.
    onDone()
  }
  // A text of spaces alone doesn't count. The footer also waits for `audience.isKnown`, apart from
  // this.
  const isReady = mode === "text" ? text.trim() !== "" : file !== null && !taking

  return (
    <Layer>
      <Modal className={`lightbox ${css.composer}`} label="Новая история" level={LEVELS.viewer} onClose={onClose}>
        <header className={css.top}>
          <b>Новая история</b>
          <IconBtn name="close" title="Закрыть" onClick={onClose} />
        </header>
        {!mode && (
          <div className={css.start}>
            <label className="btn primary">
              <Icon name="image" size={20} />
              Фото или видео
              <input type="file" accept="image/*,video/*" onChange={onFiles(([picked]) => void pick(picked))} />
            </label>
            <button type="button" className="btn ghost" onClick={() => setMode("text")}>
              <Icon name="type" size={20} />
              Текст
            </button>
            <p>Видят только ваши контакты, 24 часа. Шифруется на телефоне — сервер не видит, что в истории.</p>
          </div>
        )}
        {mode === "text" && (
          <div
            className={cls(css.card, isLongText(text) && css.long, isBright(bg) && css.bright)}
            style={{ background: bg }}
          >
            {/* A label: a press beside the words leads to them. */}
            <label>
              <textarea
                maxLength={TEXT_MAX}
                value={text}
                onChange={(event) => setText(event.target.value)}
                placeholder="Напишите что-нибудь"
                aria-label="Текст истории"
                // biome-ignore lint/a11y/noAutofocus: there is nothing else to do here
                autoFocus
              />
            </label>
            <div className={css.colors}>
              {STORY_COLORS.map((color, index) => (
                <button
                  key={color}
                  type="button"
                  aria-label={`Цвет фона: ${COLOR_NAMES[index]}`}
                  aria-pressed={color === bg}
                  style={{ background: color }}
                  onClick={() => setBg(color)}
                />
              ))}
            </div>
          </div>
        )}
        {mode === "file" && file && (
          <>
            <div className={css.preview}>
              {isVideo ? <video src={file.url} autoPlay loop muted playsInline /> : <img src={file.url} alt="" />}
              {overlay && <img className={css.overlay} src={overlay.url} alt="" />}
            </div>
            <div className={css.tools}>
              {TOOLS.filter(([, tool]) => !isVideo || (tool !== "filter" && tool !== "crop")).map(
                ([label, tool, icon]) => (
                  <button key={tool} type="button" disabled={taking} onClick={() => void edit(tool)}>
                    <Icon name={icon} size={20} />
                    {label}
                  </button>
                ),
              )}
              {overlay && (
                <button type="button" onClick={() => setOverlay(null)}>
                  <Icon name="close" size={20} />
                  Убрать
                </button>
              )}
            </div>
            <input
              className={`input ${css.field}`}
              maxLength={CAPTION_MAX}
              value={caption}
              onChange={(event) => setCaption(event.target.value)}
              placeholder="Подпись"
              aria-label="Подпись"
            />
          </>
        )}
        {mode && (
          <footer className={css.publish}>
            <AudienceButton audience={audience} />
            <button
              type="button"
              className="btn primary block"
              disabled={!isReady || !audience.isKnown}
              onClick={publish}
            >
              Опубликовать на 24 часа
            </button>
          </footer>
        )}
        {editing && file && (
          <PhotoEditor
            file={file.blob}
            url={isVideo ? frame! : file.url}
            initialTool={editing}
            overlayOnly={isVideo}
            layerUrl={isVideo ? overlay?.url : null}
            onCancel={() => setEditing(null)}
            onDone={(result) => {
              // The editor closes first, then its result finds its place. For a video it is a new
              // layer in place of the last one. For a picture it becomes the file itself, so the
              // next tool goes on from the edited picture; the same blob coming back means that
              // nothing was changed, and its address is kept.
              setEditing(null)
              if (isVideo) setOverlay(result)
              else if (result !== file.blob) setFile(result)
            }}
          />
        )}
      </Modal>
    </Layer>
  )
}

/**
 * Bots and contacts without `identity_pub` are dropped here, so they are neither counted on the
 * button, nor listed in the sheet, nor among the recipients.
 */
async function loadStoryContacts(signal: AbortSignal) {
  const { contacts } = await api<ContactsReply>("/api/contacts", { signal })
  return contacts.filter(({ identity_pub, is_bot }) => identity_pub && !is_bot)
}

/**
 * Nothing saved, or something that is no array, means that nobody is left out.
 */
function loadStoryExcept(myId: number) {
  const kept = readJson<number[]>(exceptKey(myId))
  return new Set(Array.isArray(kept) ? kept : [])
}

/**
 * Keeps those who are left out rather than those who are chosen, so somebody who becomes a contact
 * later sees stories without a further step. With ten contacts and two of them in `except`,
 * `chosen` has eight. An id in `except` that is no longer a contact changes nothing in `chosen`.
 */
function useAudience(myId: number) {
  const { data, error, reload } = useLoad(loadStoryContacts, [])
  const [except, setExcept] = useState(() => loadStoryExcept(myId))
  const contacts = data ?? []
  // State and storage are written together, so the choice holds for the next composer too. The set
  // is spread into an array because `JSON.stringify` turns a set into "{}".
  const save = (ids: Iterable<number>) => {
    const next = new Set(ids)
    setExcept(next)
    writeKey(exceptKey(myId), JSON.stringify([...next]))
  }
  return {
    contacts,
    /** Before the contacts are there, a story would go to nobody. */
    isKnown: data !== undefined,
    error: data ? undefined : error,
    reload,
    except,
    chosen: contacts.filter(({ id }) => !except.has(id)),
    // `on` means "sees the story", the opposite of being in `except`: switching on takes the id
    // out, switching off puts it in.
    toggle: (id: number, on: boolean) =>
      save(on ? [...except].filter((contactId) => contactId !== id) : [...except, id]),
    // Switching all off lists the contacts of now, one by one; a contact added afterwards is not
    // among them and will see the stories.
    toggleAll: (on: boolean) => save(on ? [] : contacts.map(({ id }) => id)),
  }
}

/**
 * The line above the publish button that says who will see the story, and the sheet behind it
 * where this is changed. It keeps only whether the sheet is open; the choice itself lives in
 * `useAudience`, so the button's text and the toggles can't disagree.
 */
function AudienceButton({ audience }: { audience: ReturnType<typeof useAudience> }) {
  const { contacts, chosen, except, isKnown, error, reload, toggle, toggleAll } = audience
  const [open, setOpen] = useState(false)
  // `useAudience` passes an error on only while there are no contacts, so a later reload that
  // fails doesn't take the list away.
  if (error) {
    return (
      <p className={css.audience}>
        Контакты не загрузились
        <button type="button" className="btn ghost sm" onClick={() => void reload()}>
          Повторить
        </button>
      </p>
    )
  }
  // No contacts must be asked about before the comparison: 0 < 0 is false, and the text would
  // promise "Все контакты: 0". With ten contacts and two left out it reads 8 из 10.
  const text = !isKnown
    ? "Контакты…"
    : contacts.length === 0
      ? "Контактов пока нет — увидите только вы"
      : chosen.length < contacts.length
        ? `Увидят ${chosen.length} из ${contacts.length} контактов`
        : `Все контакты: ${contacts.length}`
  // Asks the contacts rather than the size of `except`, which may still hold ids that are no
  // longer contacts.
  const everybody = contacts.every(({ id }) => !except.has(id))
  return (
    <>
      <button type="button" className={css.audience} onClick={() => setOpen(true)}>
        <Icon name="users" size={18} />
        {text}
      </button>
      <Sheet open={open} tall title="Кто увидит историю" className="over-viewer" onClose={() => setOpen(false)}>
        <p className="hint">Только ваши контакты с этим приложением. Выбор запомнится для следующих историй.</p>
        {!isKnown && <Waiting />}
        <div className="list">
          <Row title="Все контакты" right={<Toggle checked={everybody} onChange={toggleAll} />} />
          {contacts.map(({ id, alias, display_name, username }) => (
            <Row
              key={id}
              title={alias || display_name}
              sub={username && `@${username}`}
              right={<Toggle checked={!except.has(id)} onChange={(on) => toggle(id, on)} />}
            />
          ))}
        </div>
      </Sheet>
    </>
  )
}
