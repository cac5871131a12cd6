import { useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { Modal } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import css from "./call.module.css"

/** Read out to each other, the pictures tell whether somebody listens in. */
export function KeyCard({ emoji, onClose }: { emoji: string[]; onClose: () => void }) {
  const [level] = useState(() => levelAbove(LEVELS.overCall))
  return (
    <div className={css.keyRoom}>
      <Modal className={cls("floating", css.keyCard)} label="Ключ шифрования звонка" level={level} onClose={onClose}>
        <b>{emoji.join(" ")}</b>
        <p>
          Эти четыре картинки получаются из ключей шифрования звонка. Если у собеседника на экране такие же — разговор
          слышите только вы двое, даже наш сервер его не слышит. Если другие — кто-то встал посередине: положите трубку.
        </p>
        <button type="button" className="btn primary block" onClick={onClose}>
          Понятно
        </button>
      </Modal>
    </div>
  )
}
