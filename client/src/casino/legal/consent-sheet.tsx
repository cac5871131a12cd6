/*
 * Collects the player's agreement to the casino's rules and sends it to the server with the
 * edition it was given for. The server's answer goes to `onAccepted`, and the caller decides what
 * happens to the sheet. When the server refuses the edition as stale, the cached documents are
 * dropped, the newer consent state is fetched, and it goes through the same callback marked
 * `refreshed`. A caller must therefore check that mark before it treats the call as an acceptance.
 */
import type { ConsentState } from "@contract/casino.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { Sheet } from "@/core/ui/kit.ts"
import { forgetLegalDocs, openLegal } from "./documents.ts"
import css from "./legal.module.css"
import { LegalButtons } from "./legal-links.tsx"

const CONSENT = "/api/legal/consent"

interface Props {
  consent: ConsentState
  /** `refreshed`: nothing was accepted, there are newer rules. */
  onAccepted: (consent: ConsentState & { refreshed?: boolean }) => void
  onClose: () => void
}

/** Asks for the age and the current rules, before anybody plays for money. */
export function ConsentSheet({ consent, onAccepted, onClose }: Props) {
  // Local to the sheet and never sent: it only unlocks the button.
  const [isRead, setRead] = useState(false)
  // An edition accepted earlier means that the rules have changed since. Only the texts depend on
  // it, the request is the same.
  const isUpdate = Boolean(consent.accepted_edition)
  // Here, not in a toast: that would cover the button.
  const [error, setError] = useState("")
  const [accept, busy] = useAction(async () => {
    setError("")
    try {
      // The edition comes from the prop, so the agreement counts for the rules this sheet was
      // opened with.
      onAccepted(await api<ConsentState>(CONSENT, { method: "POST", body: { edition: consent.edition } }))
    } catch (error) {
      if ((error as ApiError).code === "CONSENT_STALE") {
        // Must come before the newer state arrives, or the documents opened from the sheet could
        // still begin with the old texts.
        forgetLegalDocs()
        // Not awaited: the error below is thrown at once, while this runs on. If it fails too, the
        // sheet keeps the old edition and the next press tries again.
        api<ConsentState>(CONSENT).then(
          (newer) => onAccepted({ ...newer, refreshed: true }),
          () => {},
        )
      }
      throw error
    }
  }, setError)
  return (
    <Sheet open title={isUpdate ? "Правила казино обновились" : "Добро пожаловать в казино"} onClose={onClose}>
      <div className={css.consent}>
        <p>
          {isUpdate
            ? "Мы обновили Правила и условия или Политику конфиденциальности. Чтобы играть на деньги, прочитайте новую редакцию и подтвердите согласие."
            : "Перед игрой на деньги подтвердите возраст и согласие с правилами. Без этого открыты лобби и демо-режим игр."}
        </p>
        <div className={css.links}>
          <LegalButtons />
        </div>
        <label className={css.check}>
          <input type="checkbox" checked={isRead} onChange={(event) => setRead(event.target.checked)} />
          <span>
            Мне 18+, я принимаю <DocLink id="terms">Правила и условия</DocLink> и{" "}
            <DocLink id="privacy">Политику конфиденциальности</DocLink>
          </span>
        </label>
        {error && (
          <p className="error" role="alert">
            {error}
          </p>
        )}
        <button type="button" className="btn primary block" disabled={!isRead || busy} onClick={() => void accept()}>
          {busy ? "Сохраняем…" : "Принимаю"}
        </button>
        <button type="button" className="btn ghost block" onClick={onClose}>
          Позже — пока только демо
        </button>
      </div>
    </Sheet>
  )
}

const DocLink = ({ id, children }: { id: string; children: string }) => (
  <button
    type="button"
    className={css.doclink}
    onClick={(event) => {
      // The link stands in the label of the checkbox: a press on it must not tick the box.
      event.preventDefault()
      openLegal(id)
    }}
  >
    {children}
  </button>
)
