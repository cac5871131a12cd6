/*
 * Opens an identity check in a sheet, loads its details and sends the reviewer's decision. A new
 * `asked` object becomes the target at once if a check is already on screen, and otherwise goes
 * through whenScreenFree. The target drives the loading, and its request is aborted when the
 * target changes. An open check is drawn with its frames and two buttons, while a decided one
 * shows just its outcome. The frames are fetched with the access token and shown through object
 * URLs.
 */
import type { KycDecision, KycReply, KycRequest } from "@contract/moderation.ts"
import { useEffect, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { pictureUrl } from "@/core/media/pictures.ts"
import { api, apiFetch, refreshSession } from "@/core/net/api.ts"
import { getAccessToken } from "@/core/net/session.ts"
import { askText, Sheet, Spinner, useToast, whenScreenFree } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import css from "./live.module.css"

/** An identity check that the service has opened here, for its staff. `asked`: an object of its own each time. */
export function StaffKycReview({ asked }: { asked: { id: number } }) {
  const toast = useToast()
  const [target, setTarget] = useState<typeof asked | null>(null)
  const [kyc, setKyc] = useState<KycRequest | null>(null)

  // A ref, so that the effect below can read it without depending on `target`. As a dependency,
  // `target` would run that effect again on closing, and the same check would come back.
  const isShown = useRef(false)
  isShown.current = target !== null
  // A new check takes the place of another one, but never covers what the person is doing.
  useEffect(() => {
    const show = () => {
      // Empties the sheet first, or the previous person's details would stand under the new number
      // until the reply comes.
      setKyc(null)
      setTarget(asked)
    }
    return isShown.current ? show() : whenScreenFree(show)
  }, [asked])

  // The cleanup aborts the request for the previous target, so a slow answer can't fill in the
  // check that replaced it.
  useEffect(() => {
    if (!target) return
    const gone = new AbortController()
    api<KycReply>(`/api/cam/admin/kyc/${target.id}`, { signal: gone.signal }).then(
      (reply) => setKyc(reply.kyc),
      (error) => {
        // An abort also lands here. By then another check may be the target, which must be neither
        // reported as failed nor closed.
        if (gone.signal.aborted) return
        toast((error as Error).message, "error")
        setTarget(null)
      },
    )
    return () => gone.abort()
  }, [target, toast])

  const [decide, deciding] = useAction(async (action: KycDecision["action"]) => {
    const question = { title: "Отклонить", text: "Причина для пользователя", confirmLabel: "Отклонить" }
    // Approving asks nothing and sends an empty note. A rejection needs a reason: null or an empty
    // text ends the action before anything is sent.
    const note = action === "reject" ? await askText({ ...question, required: true, danger: true }) : ""
    if (note === null || (action === "reject" && !note)) return
    const body: KycDecision = { action, note }
    await api(`/api/cam/admin/kyc/${target?.id}/decide`, { method: "POST", body })
    toast(action === "approve" ? "Одобрено" : "Отклонено", "success")
    // The next check may have come meanwhile, and stays.
    setTarget((now) => (now === target ? null : now))
  })

  if (!target) return null
  return (
    <Sheet open tall title={`Верификация #${target.id}`} onClose={() => setTarget(null)}>
      {!kyc ? (
        <Spinner size={30} />
      ) : kyc.open ? (
        <KycReviewView v={kyc} busy={deciding} onDecide={(action) => void decide(action)} />
      ) : (
        <p>
          Заявка уже решена: <b>{kyc.status}</b>
          {kyc.decided_by && ` (${kyc.decided_by === "ai" ? "автопроверка" : "проверяющий"})`}.
        </p>
      )}
    </Sheet>
  )
}

interface ViewProps {
  v: KycRequest
  busy?: boolean
  onDecide: (action: KycDecision["action"]) => void
}

function KycReviewView({ v, busy, onDecide }: ViewProps) {
  const isModel = v.kind === "model"
  // Kinds of frames that are absent count as empty. Two documents and one selfie become "документ
  // 1", "документ 2" and "селфи 1"; with no frames at all a notice says that they were deleted.
  const { doc = [], selfie = [], doc_face } = v.frames
  const frames = [
    ...doc.map(({ file }, at) => ({ file, label: `документ ${at + 1}` })),
    ...selfie.map(({ file }, at) => ({ file, label: `селфи ${at + 1}` })),
    ...(doc_face ? [{ file: doc_face.file, label: "документ у лица" }] : []),
  ]
  return (
    <div ref={unasked} className={css.steps}>
      {v.username && (
        <p>
          @{v.username} {v.display_name} · {isModel ? "модель" : "возраст"} · дата рождения в профиле:{" "}
          {v.birth_date || "—"}
          {v.appeal_note && ` · апелляция: ${v.appeal_note}`}
        </p>
      )}
      {v.reasons.length > 0 && <p className={css.warning}>{v.reasons.join("; ")}</p>}
      <p>
        {isModel
          ? "Проверьте: документ настоящий (блики под наклоном, не снимок с экрана), не просрочен, владельцу есть 18, лицо на селфи и у документа — то же, что на фото в документе."
          : "Проверьте: на селфи один живой человек, по лицу ему точно больше 21."}
      </p>
      {frames.length === 0 && <p>Кадры уже удалены по сроку хранения</p>}
      <div className={css.frames}>
        {frames.map(({ file, label }) => (
          <figure key={file}>
            <KycFrame url={`/api/cam/kyc/${v.id}/frame/${encodeURIComponent(file)}`} label={label} />
            <figcaption>{label}</figcaption>
          </figure>
        ))}
      </div>
      <div className={css.presets}>
        <button type="button" className="btn primary" disabled={busy} onClick={() => onDecide("approve")}>
          Одобрить
        </button>
        <button type="button" className="btn danger" disabled={busy} onClick={() => onDecide("reject")}>
          Отклонить
        </button>
      </div>
    </div>
  )
}

/** Frames are shown to their reviewer alone: an address without the token opens nothing. */
function KycFrame({ url, label }: { url: string; label: string }) {
  // Null while there is no picture to show, which draws the spinner.
  const [shown, setShown] = useState<string | null>(null)
  useEffect(() => {
    // An img element can't send an Authorization header, so the bytes are fetched here and turned
    // into an object URL.
    const gone = new AbortController()
    let held: string | undefined
    const load = async () => {
      const token = getAccessToken() ?? (await refreshSession())
      const response = await apiFetch(url, { headers: { Authorization: `Bearer ${token}` }, signal: gone.signal })
      if (!response.ok) return
      const made = await pictureUrl(await response.blob())
      // The cleanup has already run and found `held` empty, so the URL that came too late must be
      // revoked here.
      if (gone.signal.aborted) return URL.revokeObjectURL(made)
      held = made
      setShown(made)
    }
    load().catch(() => {})
    return () => {
      gone.abort()
      if (held) URL.revokeObjectURL(held)
      // The old URL has just been revoked, so the image gives way to the spinner until the next
      // one is ready.
      setShown(null)
    }
  }, [url])
  return shown ? <img src={shown} alt={label} /> : <Spinner size={18} />
}
