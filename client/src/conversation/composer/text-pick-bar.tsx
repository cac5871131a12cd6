import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { useOpenScreen, useRowMarks } from "../model/open-screen.ts"
import { clearSelection } from "../render/row-gestures.ts"
import css from "./strips.module.css"

/** Stands above the composer while words of a message are being selected. */
export function TextPickBar() {
  const { rows, toast } = useOpenScreen()
  const isOpen = useRowMarks(({ textPick }) => textPick !== null)
  const finish = () => {
    clearSelection()
    rows.setState({ textPick: null })
  }
  useDismiss(LEVELS.menu, finish, isOpen)
  if (!isOpen) return null
  const copy = async () => {
    const words = String(getSelection() ?? "").trim()
    if (!words) return toast("Сначала выделите слова", "error")
    if (await copyAndTell(toast, words)) finish()
  }
  return (
    // A press must not take the selection away before it is copied.
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the selection
    <div
      className={css.strip}
      onPointerDown={(event) => event.preventDefault()}
      onMouseDown={(event) => event.preventDefault()}
    >
      <span className={css.text}>Выделите слова</span>
      <button type="button" onClick={() => void copy()}>
        Копировать
      </button>
      <button type="button" onClick={finish}>
        Готово
      </button>
    </div>
  )
}
