/*
 * Collects a complaint about `target` and posts it to `/api/reports`. The reason, the note and the
 * switches are kept here, the note as a draft that is cleared once the complaint is accepted.
 * `send` goes in a fixed order: build the body, post it, clear the draft, block the person if
 * asked, tell the outcome, close. If the post fails, none of the later steps run, so the sheet
 * stays open with the note in it.
 */
import type { ReportReply } from "@contract/reports.ts"
import { useState } from "react"
import { tellFailure, useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Field, Icon, Row, Sheet, Spinner, Toggle, useToast } from "@/core/ui/kit.ts"
import type { ReportTarget } from "../shared/report-target.ts"
import css from "./report-sheet.module.css"

/**
 * The id that is sent and the label that is shown, in the order of the list. `as const` keeps the
 * ids literal, so the type of `reason` follows from this table.
 */
const REPORT_REASONS = [
  ["spam", "Спам или навязчивая реклама"],
  ["scam", "Мошенничество"],
  ["harassment", "Оскорбления, угрозы, травля"],
  ["violence", "Насилие"],
  ["nudity", "Откровенные материалы"],
  ["underage", "Дети, несовершеннолетние"],
  ["illegal", "Незаконное: наркотики, оружие"],
  ["fake", "Выдаёт себя за другого"],
  ["other", "Другое"],
] as const

/**
 * Limits the text field, and again the note that is sent, which can be longer once `attachNote` is
 * joined to it.
 */
const NOTE_MAX = 1000

export function ReportSheet({ target, onClose }: { target: ReportTarget; onClose: () => void }) {
  const { product, kind, id: target_id, title, evidence = [], block, attachNote } = target
  // One reason is chosen from the start, so the body has one whatever the person does. With
  // "other" the button stays disabled until the trimmed note has 3 characters: " ab " counts as 2.
  const [reason, setReason] = useState<(typeof REPORT_REASONS)[number][0]>("spam")
  // Kind and id are in the key, so that notes begun about two different targets don't mix.
  const [note, setNote] = useDraft(`report_${kind}_${target_id}`)
  // One switch for two things: the rows for the messages and for the story's description both show
  // and flip this value.
  const [attach, setAttach] = useState(true)
  const [alsoBlock, setAlsoBlock] = useState(false)
  const blockUser = useApp((app) => app.blockUser)
  const toast = useToast()
  const once = useOneEffect()

  const [send, busy] = useAction(async () => {
    // Empty parts drop out before joining, so no stray line break is left. The person's own words
    // come first and the cut hits the attachment: a note of 990 characters, the line break and an
    // `attachNote` of 50 make 1041, and only 9 characters of the latter stay.
    const whole = [note.trim(), attach && attachNote].filter(Boolean).join("\n").slice(0, NOTE_MAX)
    // An empty note and evidence that is switched off or absent are left out of the body rather
    // than sent empty.
    const body = {
      product,
      kind,
      target_id,
      reason,
      ...(whole && { note: whole }),
      ...(attach && evidence.length > 0 && { evidence }),
    }
    // `once` supplies the idempotency key that travels with this body.
    const { duplicate } = await once(body, (idemKey) =>
      api<ReportReply>("/api/reports", { method: "POST", body, idemKey }),
    )
    setNote("")
    // The complaint stands, whatever becomes of this.
    if (alsoBlock && block) await blockUser(block, true).catch((error) => tellFailure(toast, error))
    toast(
      duplicate ? "Вы уже жаловались — это добавлено к жалобе" : "Жалоба отправлена. Итог придёт от «Vellomirk»",
      "success",
    )
    // Reached also when blocking failed, since that failure is caught and told above.
    onClose()
  })

  return (
    <Sheet open tall title={`Пожаловаться: ${title}`} onClose={onClose}>
      <div className={css.form}>
        <div className="list">
          {REPORT_REASONS.map(([id, label]) => (
            <Row
              key={id}
              title={label}
              aria-pressed={id === reason}
              right={id === reason && <Icon name="check" size={20} className={css.chosen} />}
              onClick={() => setReason(id)}
            />
          ))}
        </div>
        <Field label={reason === "other" ? "Что случилось" : "Комментарий (необязательно)"}>
          <textarea
            className="input"
            rows={2}
            maxLength={NOTE_MAX}
            value={note}
            onChange={(event) => setNote(event.target.value)}
          />
        </Field>
        {(evidence.length > 0 || attachNote || block) && (
          <div className="list">
            {evidence.length > 0 && (
              <Row
                title={`Приложить сообщения: ${evidence.length}`}
                sub="Переписка зашифрована — модератор увидит только то, что вы приложите"
                right={<Toggle checked={attach} onChange={setAttach} />}
              />
            )}
            {attachNote && (
              <Row
                title="Приложить описание истории"
                sub="История зашифрована — модератор увидит только это описание"
                right={<Toggle checked={attach} onChange={setAttach} />}
              />
            )}
            {block && (
              <Row
                title="И заблокировать"
                sub="Не сможет писать и звонить вам"
                right={<Toggle checked={alsoBlock} onChange={setAlsoBlock} />}
              />
            )}
          </div>
        )}
        <button
          type="button"
          className="btn primary block"
          disabled={busy || (reason === "other" && note.trim().length < 3)}
          onClick={() => void send()}
        >
          {busy ? <Spinner size={18} /> : "Отправить"}
        </button>
        <p className="hint">Жалобу разбирает модератор Vellomirk. Кто пожаловался, он не узнает.</p>
      </div>
    </Sheet>
  )
}
