/*
 * Shows a dialog for writing a text while the store's `typed` is set. Nothing of the text is held
 * here: each key, colour and style goes to `editor.type`, and comes back as new props. A press on
 * the backdrop and the ready button both end in `commitText`.
 */
import { useRef } from "react"
import { useStore } from "zustand"
import { Backdrop } from "@/core/ui/backdrop.tsx"
import { useModalFocus } from "@/core/ui/modal-focus.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { Colors } from "./colors.tsx"
import type { Editor, TypedText } from "./create-editor.ts"
import { plateTextColor } from "./drawing.ts"
import css from "./photo-editor.module.css"

interface Props {
  editor: Editor
}

/** Writes a text that lies on the picture, while there is one to write. */
export function TextEditor({ editor }: Props) {
  const typed = useStore(editor, (state) => state.typed)
  // The dialog is mounted only while there is a text, so the focus handling and `autoFocus` start
  // afresh at each opening.
  return typed && <OpenTextEditor editor={editor} typed={typed} />
}

function OpenTextEditor({ editor, typed: { text, color, style } }: Props & { typed: TypedText }) {
  const box = useRef<HTMLDivElement>(null)
  useModalFocus(box)
  const hasPlate = style === "box"
  // With a plate the chosen colour fills the background and the letters get one derived from it;
  // without, it colours the letters themselves.
  const look = hasPlate ? { background: color, color: plateTextColor(color) } : { color }
  return (
    <Backdrop
      className={css.textScreen}
      style={{ zIndex: LEVELS.editor }}
      onPress={editor.commitText}
      // What is typed stays.
      onKeyDown={(event) => event.key === "Escape" && event.preventDefault()}
    >
      <div ref={box} className={css.textBox} role="dialog" aria-modal="true" aria-label="Текст на фото">
        <div className={css.textBar}>
          <button type="button" onClick={() => editor.type({ style: hasPlate ? "outline" : "box" })}>
            {hasPlate ? "Без фона" : "С фоном"}
          </button>
          <button type="button" className={css.ready} onClick={editor.commitText}>
            Готово
          </button>
        </div>
        <textarea
          // biome-ignore lint/a11y/noAutofocus: opened to type
          autoFocus
          rows={2}
          placeholder="Текст"
          aria-label="Текст"
          value={text}
          style={look}
          data-dark={(!hasPlate && color === "#000000") || undefined}
          // To go on writing; a press moves it afterwards.
          onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
          onChange={({ target }) => editor.type({ text: target.value })}
        />
        <Colors value={color} onChange={(next) => editor.type({ color: next })} />
      </div>
    </Backdrop>
  )
}
