import { type ReactNode, type SyntheticEvent, useContext, useLayoutEffect, useRef, useState } from "react"
import { createPortal } from "react-dom"
import { Aside } from "./aside.ts"
import { useOutOfPage } from "./take-out.ts"
import { OverLock, useLocked } from "./use-locked.ts"

// React events climb to the component that drew the layer: a press in a sheet must not press the row it belongs to.
const stop = (event: SyntheticEvent) => event.stopPropagation()

let drawn = 0

interface Props {
  /** The layer stays above the app lock, as a call does. */
  overLock?: boolean
  children?: ReactNode
}

/** Draws above the app's own tree, at the end of the page body. */
export function Layer({ overLock = false, children }: Props) {
  const container = useRef<HTMLDivElement>(null)
  const locked = useLocked()
  const aside = useContext(Aside)
  const [order] = useState(() => ++drawn)

  // Of two that are drawn at once the page gets the inner one first, which would then lie below the one it belongs to.
  useLayoutEffect(() => {
    const own = container.current!
    const layers = [...document.querySelectorAll<HTMLElement>("body > .vm-layer")]
    const later = layers.find((layer) => Number(layer.dataset.order) > order)
    if (!later || !(later.compareDocumentPosition(own) & Node.DOCUMENT_POSITION_FOLLOWING)) return
    const focused = document.activeElement
    later.before(own)
    if (own.contains(focused)) (focused as HTMLElement).focus({ preventScroll: true })
  }, [order])
  useOutOfPage(container, aside || (locked && !overLock))

  if (typeof document === "undefined") return children
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps events in
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps events in
    <div
      ref={container}
      className="vm-layer"
      data-order={order}
      onClick={stop}
      onDoubleClick={stop}
      onContextMenu={stop}
      onPointerDown={stop}
      onSubmit={stop}
    >
      <OverLock value={overLock}>{children}</OverLock>
    </div>,
    document.body,
  )
}
