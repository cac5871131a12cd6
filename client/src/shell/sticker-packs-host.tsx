import { useEffect, useState } from "react"
import { listen, type PackTarget } from "@/core/base/window-events.ts"
import { MyStickerPacksSheet, StickerPackSheet } from "@/screens.ts"

/** Shows the user's packs, and any pack above them, when somebody asks for them. */
export function StickerPacksHost() {
  const [listOpen, setListOpen] = useState(false)
  const [shown, setShown] = useState<{ target: PackTarget } | null>(null)
  useEffect(() => {
    const stops = [
      listen("vm:sticker-packs", () => setListOpen(true)),
      listen("vm:sticker-pack", (target) => setShown(target ? { target } : null)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return (
    <>
      {listOpen && (
        <MyStickerPacksSheet onClose={() => setListOpen(false)} onOpen={(pack) => setShown({ target: { pack } })} />
      )}
      {shown && (
        <StickerPackSheet
          key={JSON.stringify(shown.target)}
          target={shown.target}
          // Another pack may have been opened since, and stays.
          onClose={() => setShown((now) => (now === shown ? null : now))}
        />
      )}
    </>
  )
}
