/*
 * Sends a complaint about a dating card with a reason and an optional note. The note is a draft
 * kept for each person, while the reason lives in the form alone. After the service has taken the
 * complaint, the draft is emptied, the parent is told and the sheet closes.
 */
import type { DatingProfile, DatingReportReason } from "@contract/dating.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { Field, Icon, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import css from "./forms.module.css"
import { choicesOf, DATING_REPORT_REASONS } from "./labels.ts"

interface Props {
  open: boolean
  onClose: () => void
  card: DatingProfile
  /** The complaint was taken. */
  onDone: () => void
}

export function DatingReportSheet({ open, ...rest }: Props) {
  return (
    <Sheet open={open} title="Пожаловаться на анкету" onClose={rest.onClose}>
      <ReportForm {...rest} />
    </Sheet>
  )
}

function ReportForm({ onClose, card, onDone }: Omit<Props, "open">) {
  const toast = useToast()
  const isMounted = useMounted()
  // One reason is chosen from the start, so the complaint can't be sent without any.
  const [reason, setReason] = useState<DatingReportReason>("spam")
  // The person's id in the key keeps a note about one from turning up in a complaint about
  // another.
  const [note, setNote] = useDraft(`dating_report_${card.user_id}`)
  // Everything after the request depends on its success: a failure leaves the sheet open and the
  // note in place for another try.
  const [send, isSending] = useAction(async () => {
    // A note of spaces only is trimmed to an empty string and becomes undefined, so it counts as
    // no note.
    const body = { user_id: card.user_id, reason, note: note.trim() || undefined }
    await api("/api/dating/report", { method: "POST", body })
    setNote("")
    toast("Жалоба отправлена", "success")
    onDone()
    // The form may be gone by the time of the answer. `onDone` above is called even then, because
    // the complaint was taken; only the closing is skipped.
    if (isMounted()) onClose()
  })
  return (
    <div className={css.form}>
      <div className="list">
        {choicesOf(DATING_REPORT_REASONS).map(({ key, label }) => (
          <Row
            key={key}
            title={label}
            right={key === reason ? <Icon name="check" size={18} /> : undefined}
            aria-current={key === reason ? "true" : undefined}
            onClick={() => setReason(key)}
          />
        ))}
      </div>
      <Field label="Комментарий (необязательно)">
        <textarea
          className="input"
          rows={2}
          maxLength={500}
          value={note}
          onChange={({ target }) => setNote(target.value)}
        />
      </Field>
      <button type="button" className="btn danger block" disabled={isSending} onClick={() => void send()}>
        Отправить
      </button>
      <p className="hint">
        Анкета скрывается автоматически при нескольких жалобах от проверенных пользователей; окончательное решение — за
        модератором. Человек больше не появится в вашей колоде.
      </p>
    </div>
  )
}
