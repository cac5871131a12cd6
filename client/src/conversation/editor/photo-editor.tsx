/*
 * Shows the photo editor as a dialog around one store, which is made at the first render. Once
 * mounted, it loads the picture, and the earlier layer if there is one, into that store; until
 * then the button that finishes is disabled. The stage, the tools and the text field read the
 * store and change it through its methods, so they pass no state to one another. Finishing makes a
 * file from the document, or gives back the original when nothing was changed. Unmounting releases
 * the picture.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { cls } from "@/core/ui/cls.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon, IconBtn, Layer, Modal, Spinner } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { EmojiPanel } from "../stickers/emoji-panel.tsx"
import { createEditor, type Editor, type EditorState, selectedLayer, type Tool } from "./create-editor.ts"
import { isUntouched } from "./document.ts"
import { loadImage, loadStickerImage } from "./load-image.ts"
import css from "./photo-editor.module.css"
import { createPicture } from "./picture.ts"
import { openStage } from "./stage.ts"
import { TextEditor } from "./text-editor.tsx"
import { ToolOptions } from "./tool-options.tsx"

interface PhotoEditorProps {
  /** Its name and type become those of the result. */
  file: File
  /** Where the picture is read: the file's object URL, or a still of the video. */
  url: string
  /** A new picture; the same `file` when nothing was changed. The caller then takes the editor away. */
  onDone: (result: File) => void
  /** Left without a result, or the picture can't be opened. */
  onCancel: () => void
  initialTool?: Tool | "emoji"
  /** The result is only what was drawn and written, as a transparent picture of the same size. */
  overlayOnly?: boolean
  /** With `overlayOnly`: an earlier result, to go on with. */
  layerUrl?: string | null
}

/**
 * `url`, `layerUrl` and `initialTool` count only when it is mounted. For another picture the
 * caller has to mount a new one, for example with another key.
 */
export function PhotoEditor(props: PhotoEditorProps) {
  const { file, url, onDone, onCancel, initialTool = "draw", overlayOnly = false, layerUrl = null } = props
  const dialog = useRef<HTMLDivElement>(null)
  // The function runs once, so the store lives as long as the component. "emoji" is no tool of the
  // store but the text tool with its panel open.
  const [editor] = useState(() =>
    createEditor(initialTool === "emoji" ? { tool: "text", isPanelOpen: true } : { tool: initialTool }),
  )
  const isLoaded = useStore(editor, ({ picture }) => picture !== null)
  const canUndo = useStore(editor, ({ past }) => past.length > 0)
  // A selection only counts with the text tool, so with the others there is no button to delete
  // it.
  const hasSelected = useStore(editor, (state) => state.tool === "text" && selectedLayer(state) !== undefined)
  const isPanelOpen = useStore(editor, (state) => state.isPanelOpen)
  const isTyping = useStore(editor, ({ typed }) => typed !== null)
  const isMounted = useMounted()
  // biome-ignore lint/correctness/useExhaustiveDependencies: with these the button that was pressed may go away
  useEffect(() => {
    // The keys would work no more.
    if (document.activeElement === document.body) dialog.current?.focus({ preventScroll: true })
  }, [isPanelOpen, hasSelected, canUndo])

  // Closes what is on top: the text field, then the panel, then the editor. The button "Отмена"
  // skips these steps and leaves at once.
  const onBack = () => {
    const { typed, isPanelOpen } = editor.getState()
    if (typed) editor.closeText()
    else if (isPanelOpen) editor.togglePanel()
    else onCancel()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: opened once, for one picture
  useEffect(() => {
    // Turned off on unmounting: a picture that arrives later is not put into the store, and a
    // failure no longer calls onCancel.
    let wanted = true
    // A layer that can't be loaded counts as none, and the editor opens all the same. Only a
    // failure of the picture itself closes it.
    const overlay = layerUrl ? loadImage(layerUrl).catch(() => null) : null
    Promise.all([loadImage(url), overlay]).then(
      ([source, overlay]) => {
        if (!wanted) return
        editor.load(createPicture(source, { overlay, isPng: /png/i.test(file.type) }))
        if (initialTool === "text") editor.writeText()
      },
      () => wanted && onCancel(),
    )
    return () => {
      wanted = false
      // Read from the store at this moment, since the picture was still null when the effect
      // began.
      editor.getState().picture?.release()
    }
  }, [])

  const [finish, isBusy] = useAction(async () => {
    const { picture, doc } = editor.getState()
    if (!picture) return
    // Skips the encoding, so an unchanged photo loses no quality. With `overlayOnly` there is
    // nothing to hand over, and it counts as leaving.
    if (isUntouched(doc)) return overlayOnly ? onCancel() : onDone(file)
    try {
      const result = await (overlayOnly ? picture.toOverlay(doc) : picture.toFile(doc, file.name))
      // The editor may be closed while the file is being made; its result is then dropped.
      if (isMounted()) onDone(result)
    } catch (cause) {
      // The untouched photo in its place could show what was painted over.
      throw new Error(overlayOnly ? "Не удалось сохранить надписи" : "Не удалось сохранить фото", { cause })
    }
  })

  const [pickSticker] = useAction(async (id: string) => {
    // Added only after it has loaded, so a failed sticker leaves the document as it was.
    const image = await loadStickerImage(id).catch((cause) => {
      throw new Error("Стикер не загрузился", { cause })
    })
    editor.addSticker(id, image)
  })

  const onKeyDown = (event: KeyboardEvent) => {
    // While a text is typed, these keys belong to its field.
    if (editor.getState().typed) return
    if (event.key === "Delete" || event.key === "Backspace") editor.deleteSelected()
    // `code` is the key's place on the keyboard, so this works with a Russian layout too, where
    // `key` would be another letter. With Shift nothing is undone.
    if (event.code !== "KeyZ" || event.shiftKey || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    editor.undo()
  }

  return (
    <Layer>
      <Modal
        ref={dialog}
        className={cls("ped", css.editor, isBusy && css.busy, isTyping && css.typing)}
        onKeyDown={onKeyDown}
        label="Редактор фото"
        level={LEVELS.editor}
        onClose={onBack}
      >
        <div className={css.bar}>
          <button type="button" className={css.cancel} onClick={onCancel}>
            Отмена
          </button>
          {hasSelected && <IconBtn name="trash" title="Удалить" onClick={editor.deleteSelected} />}
          <IconBtn name="undo" title="Отменить" disabled={!canUndo} onClick={editor.undo} />
        </div>
        <Stage editor={editor} />
        {isPanelOpen ? (
          <div className={css.panel} inert={!isLoaded}>
            <EmojiPanel onEmoji={editor.addEmoji} onSticker={pickSticker} />
          </div>
        ) : (
          <ToolOptions editor={editor} subject={overlayOnly ? "кадр" : "фото"} />
        )}
        <div className={css.tools}>
          {!overlayOnly && <ToolButton editor={editor} tool="crop" icon="crop" label="Обрезка" />}
          {!overlayOnly && <ToolButton editor={editor} tool="filter" icon="image" label="Фильтры" />}
          <ToolButton editor={editor} tool="draw" icon="brush" label="Рисовать" />
          <ToolButton editor={editor} tool="text" icon="type" label="Текст" />
          <ToolButton editor={editor} tool="emoji" icon="smile" label="Эмодзи" />
          <button
            type="button"
            className={css.done}
            title="Готово"
            aria-label="Готово"
            disabled={!isLoaded || isBusy}
            onClick={() => void finish()}
          >
            {isBusy ? <Spinner size={20} /> : <Icon name="check" />}
          </button>
        </div>
        <TextEditor editor={editor} />
      </Modal>
    </Layer>
  )
}

function Stage({ editor }: { editor: Editor }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  // The selector makes a new array each time. useShallow compares what is in it, so only a change
  // of either value renders this again.
  const [isLoaded, tool] = useStore(
    editor,
    useShallow(({ picture, tool }: EditorState) => [picture !== null, tool] as const),
  )
  // What openStage returns becomes the effect's cleanup. A child's effects run before its
  // parent's, so the stage is open before the picture begins to load.
  useEffect(() => openStage(canvas.current!, editor), [editor])
  return (
    <div className={css.stage}>
      <canvas ref={canvas} data-tool={tool} />
      {!isLoaded && <Spinner size={32} />}
    </div>
  )
}

interface ToolButtonProps {
  editor: Editor
  tool: Tool | "emoji"
  icon: IconName
  label: string
}

function ToolButton({ editor, tool, icon, label }: ToolButtonProps) {
  // While the panel is open only the emoji button is pressed, though the store still has a tool.
  const isCurrent = useStore(editor, (state) => (state.isPanelOpen ? "emoji" : state.tool) === tool)
  // Pressing the emoji button again closes the panel; the other buttons choose their tool.
  const choose = () => (tool === "emoji" ? editor.togglePanel() : editor.chooseTool(tool))
  return (
    <button type="button" className={css.tool} aria-pressed={isCurrent} onClick={choose}>
      <Icon name={icon} />
      {label}
    </button>
  )
}
