/*
 * Signs a computer in by showing a QR code and waiting for a phone to allow it. An offer with a
 * fresh key pair is loaded first; the view of that offer then polls until the phone answers, opens
 * the identity that the phone has sealed, starts the session and at last hands the user to
 * `onAuth`. A failed load and a failed wait both end in a message with the same button, which
 * loads another offer.
 */
import type { User } from "@contract/user.ts"
import { useEffect, useEffectEvent, useState } from "react"
import { APP_NAME } from "@/core/base/config.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { fmtLoginCode } from "@/core/links/qr-login.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import { orEnd, startSession } from "../shared/session-guard.ts"
import css from "./qr-login-panel.module.css"
import { DENIED, EXPIRED, makeOffer, type Offer, openIdentity, waitForPhone } from "./qr-offer.ts"

interface Props {
  onAuth: (user: User) => void
}

/** A computer signs in with the help of a phone that is signed in already. */
export function QrLoginPanel({ onAuth }: Props) {
  const { data: offer, error, loading, reload } = useLoad(makeOffer, [])
  const renew = (
    <button type="button" className="btn primary" onClick={() => void reload()}>
      Новый QR-код
    </button>
  )
  // The code is the key of the view: an offer with another code gets a new view, so `seen` and
  // `problem` start blank and an old "expired" text doesn't stay beside a fresh symbol.
  return (
    <div className={css.panel}>
      {loading ? (
        <div className={css.waiting}>
          <Spinner size={26} />
        </div>
      ) : error ? (
        <>
          <p className="error" role="alert">
            {error.message}
          </p>
          {renew}
        </>
      ) : (
        offer && (
          <OfferView key={offer.code} offer={offer} onAuth={onAuth}>
            {renew}
          </OfferView>
        )
      )}
      <p className="hint">
        Ключ шифрования передаётся с телефона зашифрованным только для этого компьютера. Пароль вводить не нужно.
      </p>
    </div>
  )
}

interface OfferProps extends Props {
  offer: Offer
  /** The way to another offer, shown when this one has come to nothing. */
  children: React.ReactNode
}

function OfferView({ offer, onAuth, children: renew }: OfferProps) {
  const [seen, setSeen] = useState(false)
  const [problem, setProblem] = useState("")
  // The parent may pass a new function with each render. As an effect event it isn't a dependency,
  // so the wait goes on undisturbed.
  const tell = useEffectEvent(onAuth)

  useEffect(() => {
    const wait = new AbortController()
    const { signal } = wait
    const run = async () => {
      const approval = await waitForPhone(offer, { signal, onSeen: () => setSeen(true) })
      // The approval may come just as the view goes away, so the signal is looked at again before
      // the key is opened.
      const identity = orEnd(approval, () => {
        signal.throwIfAborted()
        return openIdentity(offer, approval)
      })
      await startSession(approval, identity)
      tell(approval.user)
    }
    // An abort comes from the cleanup below and is no failure to show. Any other error, a denial
    // or an expiry among them, stops the wait and puts its text in place of the steps.
    run().catch((error: Error) => signal.aborted || setProblem(error.message))
    return () => wait.abort()
  }, [offer])

  const { size, path, code, digits } = offer
  return (
    <>
      <svg
        className={css.qr}
        data-dead={problem ? "" : undefined}
        viewBox={`0 0 ${size} ${size}`}
        shapeRendering="crispEdges"
        role="img"
        aria-label="QR-код для входа"
      >
        <path d={path} />
      </svg>
      {problem ? (
        <>
          <p className={problem === EXPIRED || problem === DENIED ? "notice" : "error"} role="alert">
            {problem}
          </p>
          {renew}
        </>
      ) : (
        <>
          <p className={css.code}>
            Код: <b>{fmtLoginCode(code)}</b> · проверка <b>{digits}</b>
          </p>
          {seen && (
            <p className="notice" role="status">
              <Icon name="check" size={14} /> Телефон открыл запрос — подтвердите вход на нём
            </p>
          )}
          <ol className={css.steps}>
            <li>Откройте {APP_NAME} на телефоне, где вы уже вошли.</li>
            <li>
              На телефоне, где вы уже вошли: Настройки → Устройства → «Войти на компьютере» и наведите камеру на этот
              код.
            </li>
            <li>
              На телефоне должны быть те же цифры проверки <b>{digits}</b>.
            </li>
          </ol>
        </>
      )}
    </>
  )
}
