/*
 * Shows the safety code made from the reader's public key and the peer's, and keeps the mark that
 * it has been compared. The mark belongs to the reader, the peer and that very key together.
 * Sorting the two lines makes both people see the same text, whichever key is their own.
 */
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { safetyNumber } from "@/core/base/crypto.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { myIdentityPub } from "@/core/vault/key-store.ts"
import { isPeerKeyVerified, markPeerKeyVerified } from "@/core/vault/peer-keys.ts"
import css from "./info.module.css"

/** What two people compare to be sure that nobody sits between them. */
export function SafetyCode({ peer: { id, identity_pub: pub } }: { peer: User }) {
  const mine = myIdentityPub()
  // Without either key there is nothing to compare. A changed peer key mounts `Code` anew, so the
  // mark is read again for the new key and isn't carried over from the old one.
  return mine && pub ? <Code key={pub} peerId={id} mine={mine} pub={pub} /> : null
}

function Code({ peerId, mine, pub }: { peerId: number; mine: string; pub: string }) {
  const myId = useApp((app) => app.user.id)
  const toast = useToast()
  const [verified, setVerified] = useState(() => isPeerKeyVerified(myId, peerId, pub))
  // `verified` is still the old value in all three lines: starting from true, the mark is stored
  // as false and the toast says that it was taken off.
  const flip = () => {
    markPeerKeyVerified(myId, peerId, pub, !verified)
    setVerified(!verified)
    toast(verified ? "Отметка снята" : "Отмечено: код проверен")
  }
  return (
    <>
      <p>Код безопасности — сравните с собеседником при встрече или по звонку:</p>
      {/* Both see the two lines in the same order. */}
      <output className={css.code}>{[mine, pub].map(safetyNumber).sort().join("\n")}</output>
      <button type="button" className="btn ghost sm" onClick={flip}>
        {verified ? (
          <>
            <Icon name="check" size={17} /> Код проверен — нажмите, чтобы снять
          </>
        ) : (
          "Коды совпали — отметить как проверенный"
        )}
      </button>
      {verified && <p>Если ключ собеседника сменится, отметка пропадёт, а в чате появится предупреждение.</p>}
    </>
  )
}
