import { useEffect } from "react"
import { useStore } from "zustand"
import { Spinner } from "@/core/ui/kit.ts"
import css from "../../composer/strips.module.css"
import { useOpenScreen } from "../../model/open-screen.ts"

/** Tells of the search through older messages that runs, and stops it. */
export function WalkStrip() {
  const { tools } = useOpenScreen()
  const walk = useStore(tools, (state) => state.walk)
  useEffect(() => () => tools.getState().walk?.stop(), [tools])
  if (!walk) return null
  return (
    <div className={css.strip} role="status">
      <Spinner size={16} />
      <span className={css.text}>
        {walk.label}…{walk.loaded > 0 && <span aria-live="off"> просмотрено {walk.loaded}</span>}
      </span>
      <button type="button" onClick={walk.stop}>
        Остановить
      </button>
    </div>
  )
}
