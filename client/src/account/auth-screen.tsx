/*
 * Signs a visitor in by password or QR code, or creates an account, either as a page of its own or
 * as a layer over another page. One form object and one error serve both typed tabs: submitAuth
 * checks the fields, then hands the request to enter from useEntry, whose onError brings failures
 * back here. Registration needs a captcha token on the web and the result of the tilting game in
 * the app. When newCode appears, the recovery code takes the place of the form.
 */
import type { User } from "@contract/user.ts"
import { type FormEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react"
import { createPortal } from "react-dom"
import { APP_NAME, LOGIN_CAPTCHA, REVIEW_MODE } from "@/core/base/config.ts"
import { isDesktop, isNative } from "@/core/base/platform.ts"
import { readKey } from "@/core/base/storage.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { parseQrLogin } from "@/core/links/qr-login.ts"
import { hasHumanCheck } from "@/core/native/native.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { Logo } from "@/core/ui/logo.tsx"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { ApprovalBox } from "./entry/approval-box.tsx"
import css from "./entry/auth.module.css"
import { CaptchaWidget } from "./entry/captcha-widget.tsx"
import { type EntryTab, EntryTabs } from "./entry/entry-tabs.tsx"
import { GetAppLink } from "./entry/get-app-link.tsx"
import type { HumanProof } from "./entry/human-check-sheet.tsx"
import { LoginFields } from "./entry/login-fields.tsx"
import { type EntryForm, RegisterFields } from "./entry/register-fields.tsx"
import { cleanLogin, cleanUsername, loginError, randomUsername, registerError } from "./entry/register-rules.ts"
import { register, signIn } from "./entry/sign-in.ts"
import { SiteBar } from "./entry/site-bar.tsx"
import { useApproval } from "./entry/use-approval.ts"
import { useEntry } from "./entry/use-entry.ts"
import { OpenInAppCard } from "./qr/open-in-app-card.tsx"
import { RecoveryCodeNotice } from "./recovery-code-notice.tsx"
import { useOthersSignIn } from "./shared/session-guard.ts"

const HumanCheckSheet = lazyScreen(() => import("./entry/human-check-sheet.tsx").then((m) => m.HumanCheckSheet))
const QrLoginPanel = lazyScreen(() => import("./qr/qr-login-panel.tsx").then((m) => m.QrLoginPanel))
/**
 * 240 000 ms. Up to this age submitAuth sends the same proof again, so a registration that failed
 * over a field does not cost a second game.
 */
const PROOF_MS = 4 * 60_000
/**
 * submitAuth compares against this text to learn that only the captcha was missing, so no other
 * check may return the same words.
 */
const NOT_HUMAN = "Подтвердите, что вы не робот"
/** A captcha's proof that comes this soon after the press sends the form by itself. */
const PROOF_LATE_MS = 5000

const inApp = hasHumanCheck()
/**
 * At most one of inApp and onWeb is true. Without the native check and with REVIEW_MODE on, both
 * are false: canRegister is false, and a wanted register tab falls back to login.
 */
const onWeb = !inApp && !REVIEW_MODE
const canRegister = inApp || onWeb

interface Props {
  notice?: string
  /** Looked at again whenever the screen comes back. */
  initialTab?: "login" | "register"
  onAuth: (user: User) => void
  onGetApp?: () => void
  /** Where the browser's back button leads. */
  onBack?: () => void
  /** Makes the screen a layer over another page. */
  onClose?: () => void
}

/** The form of a layer that was closed: opened again, the layer goes on there. */
let left: { form: EntryForm; once: ReturnType<typeof oneEffect> } | undefined
// The kept form still holds a login, a name and an e-mail, so wiping the account has to drop it
// too.
onAccountWipe(() => {
  left = undefined
})

export function AuthScreen({ notice, initialTab, onAuth, onGetApp, onBack, onClose }: Props) {
  const [tab, setTab] = useState<EntryTab>("login")
  // Read once at mount, so a later change of the address does not take the card away. Both /qr and
  // /qr/ match, /qr/x does not.
  const [qrLink] = useState(() => (/^\/qr\/?$/.test(location.pathname) ? parseQrLogin(location.href) : null))
  // What a closed layer kept is spread last, so it wins over these defaults, the random username
  // included. With nothing kept the spread adds nothing.
  const [form, setForm] = useState<EntryForm>(() => ({
    login: "",
    password: "",
    recoveryCode: "",
    displayName: "",
    email: "",
    username: randomUsername(),
    repeat: "",
    invitedBy: readKey("vm_ref") ?? "",
    terms: false,
    ...(onClose && left?.form),
  }))
  const [shown, setShown] = useState(false)
  const [withCode, setWithCode] = useState(false)
  // Ticked beforehand in the native and desktop apps; in a browser the person has to tick it.
  const [trust, setTrust] = useState(isNative || isDesktop)
  const [captcha, setCaptcha] = useState("")
  const [captchaRun, setCaptchaRun] = useState(0)
  // Stays on once a CAPTCHA_REQUIRED error has set it, so later sign-ins on this screen bring a
  // token from the start.
  const [captchaAsked, setCaptchaAsked] = useState(false)
  // An object, not the text alone: the same error twice has to be scrolled into sight twice.
  const [failure, setFailure] = useState({ error: "" })
  const { error } = failure
  const setError = (text: string) => setFailure({ error: text })
  const [checking, setChecking] = useState(false)
  /** When the form was last sent with nothing missing but the captcha's proof. */
  const pressedAt = useRef(Number.NEGATIVE_INFINITY)
  // Dated with Date.now(), while pressedAt counts performance.now(): the two must not be compared
  // with each other.
  const proof = useRef<{ human: HumanProof; at: number } | null>(null)
  /** The error, or the box that asks to allow the sign-in elsewhere. */
  const news = useRef<HTMLDivElement>(null)
  // The same object goes with every sign-in and registration sent from this screen, and a reopened
  // layer carries on with the one it left, together with the form.
  const [once] = useState(() => (onClose && left?.once) || oneEffect())
  const { pending, wait, giveUp } = useApproval(trust)
  const { stage, setStage, newCode, enter, codeKept } = useEntry({
    onAuth: (user) => {
      // Dropped before the parent hears of the user, so the next layer starts with an empty form
      // and a new `once`.
      left = undefined
      onAuth(user)
    },
    onError: (problem) => {
      // The browser's own errors have a number there.
      const code = String((problem as { code?: unknown }).code ?? "")
      // A refused proof would otherwise be sent again for the rest of its four minutes; without it
      // the next submit opens the game.
      if (code.startsWith("HUMAN_")) proof.current = null
      if (code === "CAPTCHA_REQUIRED") setCaptchaAsked(true)
      // withCaptcha still has the value from before setCaptchaAsked, hence the second test. The
      // run is part of the widget's key, so "login0" becomes "login1": the old widget unmounts,
      // clears its spent token, and a new one is drawn.
      if (withCaptcha || code === "CAPTCHA_REQUIRED") setCaptchaRun((n) => n + 1)
      // The account is there, only its session did not begin: what is left is to sign in.
      if (newCode) setTab("login")
      setError(problem.message)
    },
  })

  // An empty stage counts as busy as well; the button then shows an ellipsis.
  const busy = stage !== null
  const withCaptcha = tab === "register" ? onWeb : captchaAsked || LOGIN_CAPTCHA
  // Left on the way, a new account would keep a recovery code that nobody has seen.
  const leavable = !newCode && (!busy || pending !== null)
  // A running sign-in may be closed in the layer even when leavable is false; a running
  // registration may not, unless it waits for approval.
  const isSigningIn = busy && tab === "login"
  // Half-typed input turns the flag off, and so does a request that must not be left.
  useOthersSignIn(leavable && !form.login && !form.password && !form.displayName)
  useDismiss(LEVELS.screen, () => leavable && onBack?.(), onBack !== undefined)
  // An edit cancels the waiting press, so a late captcha token can't send a form the person has
  // started to change.
  const change = (patch: Partial<EntryForm>) => {
    pressedAt.current = Number.NEGATIVE_INFINITY
    setForm((old) => ({ ...old, ...patch }))
  }

  // Clearing the error makes a new object too and runs this effect, so the text is tested before
  // anything scrolls.
  useEffect(() => {
    if (failure.error || pending) news.current?.scrollIntoView({ behavior: "smooth", block: "center" })
  }, [failure, pending])

  // An inviter already in the form, from storage or typed meanwhile, is kept, and a failure leaves
  // the form as it is. setForm is used instead of change so that this late answer does not cancel
  // a waiting press.
  useEffect(() => {
    if (!isNative) return
    void import("./referral/claim-referral.ts")
      .then(({ claimReferral }) => claimReferral())
      .then((inviter) => inviter && setForm((old) => (old.invitedBy ? old : { ...old, invitedBy: inviter })))
      .catch(() => {})
  }, [])

  // The form keeps the raw text, so login and username are cleaned on the way out. `human` comes
  // only from the app's path and the captcha only from the web's.
  const registerAccount = (human?: HumanProof) =>
    enter(() =>
      register(
        { ...form, login: cleanLogin(form.login), username: cleanUsername(form.username) },
        { once, human, captcha: onWeb ? captcha : undefined, onStage: setStage },
      ),
    )

  const submitAuth = async (event?: FormEvent) => {
    event?.preventDefault()
    // The disabled button does not cover onProof, which calls this function directly and without
    // an event.
    if (busy) return
    const login = cleanLogin(form.login)
    const recoveryCode = withCode ? form.recoveryCode.trim() : ""
    // The first problem found is the one shown. The captcha is tested last, so getting NOT_HUMAN
    // means that every other field has passed.
    const broken =
      loginError(login) ||
      (tab === "register" && registerError(form, onWeb)) ||
      (tab === "login" && withCode && !recoveryCode && "Введите код восстановления") ||
      (withCaptcha && !captcha && NOT_HUMAN)
    // Any other outcome puts the time back to minus infinity, which makes the wait measured in
    // onProof infinite and keeps a token from sending the form.
    pressedAt.current = broken === NOT_HUMAN ? performance.now() : Number.NEGATIVE_INFINITY
    setError(broken || "")
    if (broken) return
    // Past the sign-in only registration is left, since the QR tab draws no form. The web sends
    // its captcha token; the app uses a proof that is still fresh, or opens the game and goes on
    // in onHuman.
    if (tab === "login")
      await enter(() =>
        signIn({
          once,
          login,
          password: form.password,
          recoveryCode,
          captcha,
          trust,
          onStage: setStage,
          onPending: wait,
        }),
      )
    else if (onWeb) await registerAccount()
    else if (proof.current && Date.now() - proof.current.at <= PROOF_MS) await registerAccount(proof.current.human)
    else setChecking(true)
  }

  // On a slow line the proof comes a moment after the tick, and after the press that followed it.
  const onProof = useEffectEvent(() => {
    // Pressed at 10 000 ms with the token at 13 200, the gap of 3200 sends the form; at 15 000 the
    // gap is 5000 and the person has to press again.
    if (performance.now() - pressedAt.current < PROOF_LATE_MS) void submitAuth()
  })
  // An expired token arrives as an empty text and sends nothing. The effect event sees the current
  // form, not the one from when the widget was mounted.
  useEffect(() => {
    if (captcha) onProof()
  }, [captcha])

  const onHuman = (human: HumanProof) => {
    setChecking(false)
    // Stored before the request starts, so that onError can drop it if it is refused.
    proof.current = { human, at: Date.now() }
    void registerAccount(human)
  }

  // The typed fields stay for the other tab. The waiting press does not, or the token of the new
  // tab's widget could send a form nobody submitted there.
  const switchTo = (next: EntryTab) => {
    pressedAt.current = Number.NEGATIVE_INFINITY
    setTab(next)
    setError("")
  }
  // Set before the browser paints, so a screen opened for registration does not flash the login
  // tab first.
  useLayoutEffect(() => {
    if (initialTab) setTab(canRegister ? initialTab : "login")
  }, [initialTab])

  const tabs = <EntryTabs tab={tab} canRegister={canRegister} disabled={busy} onTab={switchTo} />
  // The order decides what wins: an unseen recovery code comes before the game, the game before
  // the tabs.
  const content = newCode ? (
    <RecoveryCodeNotice
      code={newCode.reply.recovery_code ?? ""}
      emailStatus={newCode.reply.email_status}
      onDone={() => {
        // A second press while codeKept runs would start it again.
        if (!busy) void codeKept()
      }}
    />
  ) : checking ? (
    <HumanCheckSheet onDone={onHuman} onCancel={() => setChecking(false)} />
  ) : tab === "qr" ? (
    <>
      {tabs}
      <QrLoginPanel onAuth={onAuth} />
    </>
  ) : (
    <>
      {tabs}
      <form className={css.form} onSubmit={submitAuth}>
        {tab === "login" ? (
          <LoginFields
            form={form}
            shown={shown}
            withCode={withCode}
            trust={trust}
            onShow={setShown}
            onChange={change}
            onWithCode={setWithCode}
            onTrust={setTrust}
          />
        ) : (
          <RegisterFields form={form} web={onWeb} shown={shown} onShow={setShown} onChange={change} />
        )}
        {withCaptcha && <CaptchaWidget key={`${tab}${captchaRun}`} onToken={setCaptcha} />}
        {(error || pending) && (
          <div ref={news}>
            {error && (
              <p className="error" role="alert">
                {error}
              </p>
            )}
            {pending && (
              <ApprovalBox
                pending={pending}
                trust={trust}
                onTrust={setTrust}
                onUseCode={() => {
                  // submitAuth ignores presses while busy, so the wait is given up first. The code
                  // goes out with the next press, not from here.
                  giveUp("")
                  setWithCode(true)
                }}
                onCancel={() => giveUp("Вход отменён")}
              />
            )}
          </div>
        )}
        <button type="submit" className="btn primary block" disabled={busy}>
          {busy ? stage || "…" : tab === "login" ? "Войти" : "Создать аккаунт"}
        </button>
      </form>
    </>
  )

  // `|| undefined` leaves the attribute out: React would write false as data-wide="false", which a
  // plain attribute selector still matches.
  const card = (
    <div className={css.card} data-wide={(tab === "register" && !newCode && !checking) || undefined}>
      <header className={css.brand}>
        <Logo size={88} />
        <h1>{APP_NAME}</h1>
        <p>
          <Icon name="lock" size={13} /> Сквозное шифрование · без номера телефона
        </p>
      </header>
      {notice && <p className="notice">{notice}</p>}
      {qrLink && <OpenInAppCard {...qrLink} />}
      {content}
      <footer className={css.foot}>
        <p>Переписку можете прочитать только вы и ваши собеседники.</p>
        {onGetApp && !newCode && <GetAppLink disabled={busy} onClick={onGetApp} />}
      </footer>
    </div>
  )

  if (onClose) {
    const close = () => {
      // Kept without the passwords: somebody else may open the layer next. The session of a sign-in that still runs
      // will be ended, so the next press must not get the same one.
      left = { form: { ...form, password: "", repeat: "", recoveryCode: "" }, once: busy ? oneEffect() : once }
      onClose()
    }
    // With undefined the layer has no close button, and a press on the backdrop does nothing.
    return <AuthLayer onClose={leavable || isSigningIn ? close : undefined}>{card}</AuthLayer>
  }
  return (
    <div className={css.screen}>
      {!isNative && !newCode && <SiteBar tab={tab} onTab={switchTo} canRegister={canRegister} disabled={busy} />}
      {card}
    </div>
  )
}

/** Over another page. Without `onClose` nothing closes it: a recovery code is shown only once. */
function AuthLayer({ children, onClose }: { children: React.ReactNode; onClose?: () => void }) {
  // Hooks can't be called conditionally, so a layer that may not be closed registers an empty
  // handler.
  useDismiss(40, onClose ?? (() => {}))
  // Drawn under body, outside the clipping and stacking of the page below. The backdrop reacts
  // only to a press on itself, not to one that bubbles up from the dialog.
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut; the close button and Escape do the same
    <div
      className={`sheet-backdrop ${css.backdrop}`}
      onMouseDown={(event) => event.target === event.currentTarget && onClose?.()}
    >
      <div className={`floating ${css.dialog}`} role="dialog" aria-modal="true" aria-label="Вход">
        {onClose && <IconBtn className={css.close} name="close" size={18} title="Закрыть" wayBack onClick={onClose} />}
        {children}
      </div>
    </div>,
    document.body,
  )
}
