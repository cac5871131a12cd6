/*
 * Lets a signed-in device hand its identity key, sealed for the computer's key, to a computer that
 * waits with a code. A code from a link, the camera or the keyboard becomes `asked`; `useLoad`
 * looks it up, and the resulting `request` is what `approve` and `close` act on. A code read by
 * this sheet's camera is approved by itself, while the other two ways wait for the button.
 */
import type { QrRequestReply } from "@contract/auth.ts"
import { useEffect, useState } from "react"
import { base64url, checkDigits, sealFor } from "@/core/base/crypto.ts"
import { formatTime } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { QR_CODE_RE, type QrLogin } from "@/core/links/qr-login.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Icon, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { useLocked } from "@/core/ui/use-locked.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { loadIdentity } from "@/core/vault/key-store.ts"
import css from "./qr-approve-sheet.module.css"
import { QrScanner } from "./qr-scanner.tsx"

const post = { method: "POST" }

/**
 * Each new object is a new dependency of `useLoad`, so setting it starts a look-up.
 */
interface Asked {
  code: string
  /** The computer's key, as its QR code or link told it. */
  pub?: string
  /** Read by this sheet's own camera: the person has the computer before them. */
  scanned?: boolean
}

async function loadRequest({ code, pub, scanned = false }: Asked) {
  const request = await api<QrRequestReply>(`/api/qr/${code}`)
  // A typed code brings no key to compare, so there the person has the check digits on the card to
  // go by.
  if (pub && pub !== request.pub) throw new Error("Ключ компьютера не совпадает с QR-кодом — вход небезопасен")
  // The code and `scanned` travel with the answer: approving and denying need the first, the
  // effect below the second.
  return { ...request, code, scanned }
}

async function sealIdentity(pub: string): Promise<string> {
  const identity = await loadIdentity()
  if (!identity) throw new Error("На этом устройстве нет ключа шифрования")
  return sealFor(identity, base64url.toStd(pub), identity)
}

interface Props {
  /** From a link that was opened: the person still has to say yes. */
  initial?: QrLogin
  onClose: () => void
}

/** Lets a computer in that shows a QR code. */
export function QrApproveSheet({ initial, onClose }: Props) {
  // A malformed code from a link isn't looked up; the sheet then starts with the camera, and the
  // code stands in the manual form.
  const [asked, setAsked] = useState<Asked | undefined>(() =>
    initial && QR_CODE_RE.test(initial.code) ? initial : undefined,
  )
  const [isManual, setManual] = useState(false)
  const [typed, setTyped] = useState(initial?.code ?? "")
  const [refusal, setRefusal] = useState("")
  const { data: request, error, loading } = useLoad(async () => asked && loadRequest(asked), [asked])
  const isMounted = useMounted()
  const toast = useToast()
  const once = useOneEffect()
  const locked = useLocked()
  // What is looked up, as opposed to what is shown: "abcd-1234" becomes "ABCD1234".
  const code = typed.toUpperCase().replace(/[^A-Z0-9]/g, "")

  const [approve, busy] = useAction(async ({ code, pub }: QrRequestReply & Asked) => {
    // For a scanned request this also brings the waiting line back, since `isAutomatic` holds
    // while there is no refusal.
    setRefusal("")
    const send = (idemKey: string, sealed: string) =>
      api(`/api/qr/${code}/approve`, { ...post, body: { pub, sealed }, idemKey })
    // Sealing is passed as a step of its own, and `send` gets its result together with the
    // idempotency key.
    await once(code, send, () => sealIdentity(pub))
    toast("Вход на компьютере выполнен", "success")
    // Calls `onClose` and not `close`, which would deny the request just approved. A sheet that is
    // already gone isn't closed twice.
    if (isMounted()) onClose()
  }, setRefusal)

  // `approve` is a dependency, so it has to keep its identity between renders, or the approval
  // would be started again.
  useEffect(() => {
    if (request?.scanned) void approve(request)
  }, [request, approve])

  // Closing the sheet also declines a request that was found. It doesn't wait for the answer, and
  // a failure is dropped.
  const close = () => {
    if (request) void api(`/api/qr/${request.code}/deny`, post).catch(() => {})
    onClose()
  }
  // `useLoad` runs without a code too; that must not count as looking, or a spinner could stand in
  // place of the camera.
  const isLooking = loading && asked !== undefined
  const onCode = (login: QrLogin | null) => {
    if (!login) setManual(true)
    // The camera goes on reading the same code: on a slow line each look-up would be cut off by the next.
    else if (!isLooking) setAsked({ ...login, scanned: true })
  }
  // After a refusal the scanned request falls back to the card, where its button can try again.
  const isAutomatic = request?.scanned && !refusal
  const problem = refusal || (!request && error?.message)

  // The first branch that fits wins: a found request goes before the manual form, and that before
  // the camera. During a look-up of a scanned code the camera stays on screen, while a code from a
  // link shows a spinner.
  return (
    <Sheet open onClose={close} title="Войти на компьютере">
      <div className={css.content}>
        {isAutomatic ? (
          <p className={css.waiting}>
            <Spinner size={20} /> Входим на компьютере…
          </p>
        ) : request ? (
          <>
            <div className="card">
              <b className={css.device}>
                <Icon name="monitor" size={14} /> {request.device}
              </b>
              <span className="hint">запрос {formatTime(request.created_at)}</span>
            </div>
            <p className={css.digits}>
              Цифры проверки <b>{checkDigits(request.pub)}</b>
            </p>
            <p className="hint">
              Подтверждайте, только если вы сами сейчас входите на этом компьютере и на его экране те же цифры.
              Компьютер получит доступ ко всей переписке.
            </p>
            <button type="button" className="btn primary block" disabled={busy} onClick={() => void approve(request)}>
              {busy ? "…" : "Войти на компьютере"}
            </button>
            <button type="button" className="btn ghost block" disabled={busy} onClick={close}>
              Отклонить
            </button>
          </>
        ) : isManual ? (
          <form
            className={css.content}
            onSubmit={inPage(() => {
              // A key read before belongs to the code beside it.
              if (QR_CODE_RE.test(code)) setAsked({ code, pub: asked?.code === code ? asked.pub : undefined })
            })}
          >
            <p className="hint">
              На компьютере откройте вход и выберите «По QR-коду». Если камера не включилась — введите код под QR-кодом.
            </p>
            <Field label="Код с экрана компьютера">
              <input
                className="input"
                value={typed}
                maxLength={9}
                {...VERBATIM}
                autoCapitalize="characters"
                placeholder="XXXX-XXXX"
                // biome-ignore lint/a11y/noAutofocus: nothing else can be done here
                autoFocus
                onChange={({ target }) => setTyped(target.value.toUpperCase())}
              />
            </Field>
            <button type="submit" className="btn primary block" disabled={isLooking || !QR_CODE_RE.test(code)}>
              Продолжить
            </button>
          </form>
        ) : isLooking && !asked.scanned ? (
          <p className={css.waiting}>
            <Spinner size={26} />
          </p>
        ) : (
          <>
            {/* Else whoever holds a locked phone before their own computer would be let in. */}
            {!locked && <QrScanner onCode={onCode} />}
            <button type="button" className="btn ghost block" onClick={() => setManual(true)}>
              Ввести код
            </button>
          </>
        )}
        {problem && (
          <p className="error" role="alert">
            {problem}
          </p>
        )}
      </div>
    </Sheet>
  )
}
