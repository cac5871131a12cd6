/*
 * Shows the controls of the chosen tool and writes what they change into the editor's store.
 * `ToolOptions` picks a component from `OPTIONS` by the tool's name, and that one reads its own
 * part of the state. The controls keep no values themselves, apart from the mark that groups the
 * moves of the text slider for undoing.
 */
import { useRef } from "react"
import { useStore } from "zustand"
import { Icon } from "@/core/ui/kit.ts"
import { Colors } from "./colors.tsx"
import { type Editor, isText, selectedLayer } from "./create-editor.ts"
import { CROP_RATIOS } from "./crop.ts"
import { PHOTO_FILTERS } from "./filters.ts"
import css from "./photo-editor.module.css"

interface Props {
  editor: Editor
}

const BRUSHES = [
  { id: "pen", label: "Ручка" },
  { id: "marker", label: "Маркер" },
  { id: "neon", label: "Неон" },
  { id: "eraser", label: "Ластик" },
] as const

/** What the chosen tool offers. `subject`: what a text is written on. */
export function ToolOptions({ editor, subject }: Props & { subject: string }) {
  // `OPTIONS` stands at the end of the module, after the components it names. That works because
  // it is read while rendering, when the module has run through.
  const Options = OPTIONS[useStore(editor, ({ tool }) => tool)]
  const isLoaded = useStore(editor, ({ picture }) => picture !== null)
  // The selector returns a string or null, so strokes and moves that leave the hint as it is cause
  // no new rendering through it.
  const hint = useStore(editor, (state) => {
    const { tool, picture, doc } = state
    if (tool !== "text" || !picture) return null
    if (selectedLayer(state)) return "Двигайте пальцем · двумя пальцами — размер и поворот"
    return doc.texts.length > 0 ? null : `Нажмите на ${subject}, чтобы добавить текст`
  })
  return (
    <div className={css.options} inert={!isLoaded}>
      {hint && <p className={css.hint}>{hint}</p>}
      <Options editor={editor} />
    </div>
  )
}

interface ChipsProps<K extends string> {
  label: string
  choices: readonly { readonly id: K; readonly label: string }[]
  value: K
  onChange: (id: K) => void
}

/**
 * `K` ties the value, the choices and the callback together: an id that is not among the choices'
 * type doesn't compile.
 */
function Chips<K extends string>({ label, choices, value, onChange }: ChipsProps<K>) {
  return (
    <fieldset className={`chips ${css.chips}`} aria-label={label}>
      {choices.map((choice) => (
        <button key={choice.id} type="button" aria-pressed={choice.id === value} onClick={() => onChange(choice.id)}>
          {choice.label}
        </button>
      ))}
    </fieldset>
  )
}

function CropOptions({ editor }: Props) {
  const ratio = useStore(editor, (state) => state.ratio)
  return (
    <>
      <div className={`chips ${css.chips}`}>
        <button type="button" onClick={editor.rotate}>
          <Icon name="rotate" size={18} />
          Повернуть
        </button>
        <button type="button" onClick={editor.flip}>
          <Icon name="flip" size={18} />
          Отразить
        </button>
        <button type="button" onClick={editor.resetCrop}>
          Сбросить
        </button>
      </div>
      <Chips label="Стороны" choices={CROP_RATIOS} value={ratio} onChange={editor.chooseRatio} />
    </>
  )
}

function FilterOptions({ editor }: Props) {
  const filter = useStore(editor, ({ doc }) => doc.filter)
  return <Chips label="Фильтр" choices={PHOTO_FILTERS} value={filter} onChange={editor.chooseFilter} />
}

function DrawOptions({ editor }: Props) {
  // Without a selector this renders again at every change of the store, not just when one of these
  // three changes.
  const { brush, brushSize, color } = useStore(editor)
  const isEraser = brush === "eraser"
  // The dot grows more slowly than the brush, to fit beside the slider: size 2 gives 9.2 px, size
  // 40 gives 32 px.
  const side = 8 + 0.6 * brushSize
  return (
    <>
      <Chips label="Кисть" choices={BRUSHES} value={brush} onChange={(brush) => editor.setState({ brush })} />
      <div className={css.slider}>
        <input
          type="range"
          aria-label="Толщина"
          min={2}
          max={40}
          value={brushSize}
          onChange={({ target }) => editor.setState({ brushSize: target.valueAsNumber })}
        />
        <span>
          <i
            className={isEraser ? css.empty : undefined}
            style={{ width: side, height: side, background: isEraser ? undefined : color }}
          />
        </span>
      </div>
      <Colors value={isEraser ? null : color} onChange={editor.chooseColor} />
    </>
  )
}

function TextOptions({ editor }: Props) {
  const layer = useStore(editor, selectedLayer)
  // The slider shows the text's size in percent of the picture's shorter side: 80 on a side of
  // 1000 stands at 8.
  const side = useStore(editor, ({ doc: { dims } }) => Math.min(dims.W, dims.H))
  const color = useStore(editor, (state) => state.color)
  /** One for all moves of the slider from press to press: they are undone together. */
  const step = useRef({})
  // A new object is a new identity. Pointer and focus both begin one, so that moves by keyboard
  // are grouped too.
  const nextStep = () => {
    step.current = {}
  }
  return (
    <>
      {layer && (
        <div className={css.slider}>
          <input
            type="range"
            aria-label="Размер"
            min={2}
            max={60}
            value={Math.round((layer.size / side) * 100)}
            onPointerDown={nextStep}
            onFocus={nextStep}
            onChange={({ target }) => editor.resizeSelected(target.valueAsNumber, step.current)}
          />
        </div>
      )}
      {(!layer || isText(layer)) && <Colors value={layer?.color ?? color} onChange={editor.chooseColor} />}
    </>
  )
}

/**
 * A new tool needs an entry here, as `ToolOptions` looks its component up by the tool's name.
 */
const OPTIONS = { crop: CropOptions, filter: FilterOptions, draw: DrawOptions, text: TextOptions }
