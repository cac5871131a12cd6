/*
 * Warns in a direct chat that the other person's encryption key is no longer the one remembered.
 * An effect compares the keys and keeps the outcome in `changed`; the reader then either goes to
 * the info sheet to compare codes or accepts the new key.
 */
import { memo, useEffect, useState } from "react"
import { useApp } from "@/core/session/use-app.ts"
import { Icon } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { acceptPeerKey, checkPeerKey } from "@/core/vault/peer-keys.ts"
import { useChat } from "../../model/open-screen.ts"
import css from "../header/bars.module.css"
import type { OpenSheet } from "../header/chat-header.tsx"

interface Props {
  /** The safety code can be checked there. */
  infoOpen: boolean
  onOpen: (sheet: OpenSheet) => void
}

/** The other side writes with a new key: somebody else could be there. */
export const PeerKeyBanner = memo(function PeerKeyBanner({ infoOpen, onOpen }: Props) {
  const myId = useApp((app) => app.user.id)
  const { peerId, pub, name } = useChat(({ type, saved, peer }) => {
    // Without a `peerId`, as in groups and saved messages, the banner isn't drawn.
    const isPerson = type === "direct" && !saved
    return { peerId: isPerson ? peer?.id : undefined, pub: peer?.identity_pub, name: peer?.display_name }
  })
  const [changed, setChanged] = useState<{ wasVerified: boolean } | null>(null)
  useEffect(() => {
    // No check runs while the info sheet is open. `infoOpen` is among the dependencies, so closing
    // the sheet checks again and takes account of a key accepted meanwhile.
    if (infoOpen) return
    const check = checkPeerKey(myId, peerId, pub)
    setChanged(check.state === "changed" ? { wasVerified: check.wasVerified } : null)
  }, [myId, peerId, pub, infoOpen])

  if (!changed || !peerId || !pub) return null
  const accept = () => {
    acceptPeerKey(myId, peerId, pub)
    // Accepting changes none of the effect's dependencies, so the check won't run again by itself
    // and the banner has to be taken down here.
    setChanged(null)
  }
  return (
    <div ref={unasked} className={`${css.warning} ${css.amber}`} role="alert">
      <Icon name="key" size={20} />
      <div>
        <b>Ключ шифрования {name || "собеседника"} изменился</b>
        <p>
          {changed.wasVerified
            ? "Вы проверяли прежний код безопасности — сверьте новый, прежде чем писать важное."
            : "Так бывает после переустановки или смены телефона. Если сомневаетесь — сверьте код безопасности при встрече или по звонку."}
        </p>
        <div className={css.buttons}>
          <button type="button" className="btn amber sm" onClick={() => onOpen("info")}>
            Сверить код
          </button>
          <button type="button" className="btn ghost sm" onClick={accept}>
            Понятно
          </button>
        </div>
      </div>
    </div>
  )
})
