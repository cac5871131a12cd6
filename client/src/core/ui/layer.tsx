import type { ReactNode, SyntheticEvent } from "react"
import { createPortal } from "react-dom"

// Toolkit events climb to the component that drew the layer: a press in a sheet must not press the row it belongs to.
const stop = (event: SyntheticEvent) => event.stopPropagation()

/** Draws above the app's own tree, at the end of the page body. */
export function Layer({ children }: { children?: ReactNode }) {
  if (typeof document === "undefined") return children
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps events in
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps events in
    <div className="vm-layer" onClick={stop} onDoubleClick={stop} onContextMenu={stop} onPointerDown={stop}>
      {children}
    </div>,
    document.body,
  )
}
