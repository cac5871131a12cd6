import { type HTMLAttributes, useRef } from "react"
import { cls } from "./cls.ts"
import { Layer } from "./layer.tsx"

/** What a sheet or a dialog lies on. A press beside the box is told. */
export function Backdrop({ className, onPress, ...rest }: HTMLAttributes<HTMLDivElement> & { onPress: () => void }) {
  const fromInside = useRef(false)
  return (
    <Layer>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape */}
      <div
        data-way-back
        {...rest}
        className={cls("sheet-backdrop", className)}
        onPointerDown={({ target, currentTarget }) => {
          fromInside.current = target !== currentTarget
        }}
        onClick={({ target, currentTarget, detail }) => {
          // A text marked with the mouse to beyond the box ends in a click here, and what was typed would be lost. The
          // iPhone's way back clicks without a press before.
          if (target === currentTarget && !(detail && fromInside.current)) onPress()
        }}
      />
    </Layer>
  )
}

/** Around a small menu, over all the rest: a press there closes it, and nothing else. */
export function Beside({ className, onPress }: { className?: string; onPress: () => void }) {
  return (
    <button type="button" className={className} aria-label="Закрыть" data-way-back tabIndex={-1} onClick={onPress} />
  )
}
