/*
 * Renders the chat appearance settings: theme, folders, text size and wallpaper. Current values
 * come from the app session, and a choice goes back through setSettings as an object with just the
 * changed key. No copy is kept here, so the controls follow the session. The folders row stands
 * apart, with its own open state.
 */
import { useState } from "react"
import { TEXT_SIZES, THEMES, WALLPAPERS } from "@/core/session/appearance.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Chevron, Row, Segments } from "@/core/ui/kit.ts"
import { ChatPreview, FolderManager } from "@/screens.ts"
import { useFolders } from "@/social/shared/folders.ts"
import css from "./chat-looks-section.module.css"

/**
 * A key that isn't among the choices, undefined included, gives way to `usual`: an unknown
 * wallpaper key shows "default" as pressed. That affects the display alone; the stored setting
 * isn't rewritten until the person chooses something.
 */
const known = (choices: typeof THEMES, key: string | undefined, usual: string) =>
  choices.some((choice) => choice.key === key) ? key : usual

export function ChatLooksSection() {
  const { settings, setSettings } = useApp(({ settings, setSettings }) => ({ settings, setSettings }))
  const wallpaper = known(WALLPAPERS, settings.wallpaper, "default")
  return (
    <>
      <h2 className="section-h">Чаты</h2>
      <div className="list">
        <Row
          icon="moon"
          title="Тема"
          sub="Светлая — для дня и яркого солнца; «Как в системе» меняется вместе с телефоном"
        >
          <div className={css.choices}>
            <Segments
              label="Тема"
              choices={THEMES}
              value={known(THEMES, settings.theme, "dark")}
              onChange={(theme) => setSettings({ theme })}
            />
          </div>
        </Row>
        <FoldersRow />
        <Row icon="type" title="Размер текста" sub="В сообщениях и постах">
          <div className={css.choices}>
            <Segments
              label="Размер текста"
              choices={TEXT_SIZES}
              value={known(TEXT_SIZES, settings.textSize, "m")}
              onChange={(textSize) => setSettings({ textSize })}
            />
          </div>
        </Row>
        <Row icon="image" title="Обои чатов" sub="Фон переписки на этом устройстве" />
        <fieldset className={css.wallpapers} aria-label="Обои чатов">
          {WALLPAPERS.map(({ key, label }) => (
            <button
              key={key}
              type="button"
              data-wallpaper={key}
              aria-pressed={key === wallpaper}
              onClick={() => setSettings({ wallpaper: key })}
            >
              {label}
            </button>
          ))}
        </fieldset>
        <div className={css.preview}>
          <ChatPreview />
        </div>
      </div>
    </>
  )
}

/**
 * With no folders the join gives an empty string, which is falsy, so the explanatory text takes
 * the subtitle's place. The manager is mounted only while it is open, so its own component state
 * starts afresh each time.
 */
function FoldersRow() {
  const names = useFolders().map(({ name }) => name)
  const [open, setOpen] = useState(false)
  return (
    <>
      <Row
        icon="folder"
        title="Папки с чатами"
        sub={names.join(", ") || "«Работа», «Семья»… — вкладками над списком чатов, на всех устройствах"}
        right={<Chevron />}
        onClick={() => setOpen(true)}
      />
      {open && <FolderManager onClose={() => setOpen(false)} />}
    </>
  )
}
