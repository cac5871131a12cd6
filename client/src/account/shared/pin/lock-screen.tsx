/*
 * Asks for the PIN, or biometrics where allowed, and reports through onResult any outcome but a
 * wrong PIN. Key presses collect in a ref, and the last digit starts the check without a button. A
 * wrong PIN adds to the stored failures, whose end time blocks digits in this and other tabs; a
 * right one clears them. The full-screen form can swap the PIN entry for a way out that ends the
 * session, wipes the account's local data and reloads.
 */
import { useCallback, useEffect, useRef, useState } from "react"
import { withTimeout } from "@/core/base/async.ts"
import { api } from "@/core/net/api.ts"
import { clearSession, getRefreshToken } from "@/core/net/session.ts"
import { Icon } from "@/core/ui/kit.ts"
import { unlockWithBiometrics } from "@/core/vault/biometrics.ts"
import { wipeAccountData } from "@/core/vault/key-store.ts"
import { type PinResult, verifyPin } from "@/core/vault/lock.ts"
import type { LockConfig } from "@/core/vault/lock-config.ts"
import css from "./lock-screen.module.css"
import { getPinFails, setPinFails, waitAfter } from "./pin-fails.ts"
import { PadKey, PinPad } from "./pin-pad.tsx"

export const DEFAULT_PIN_LENGTH = 4

export function pinLengthOf(config: Pick<LockConfig, "pinLength" | "pinHash">): number {
  // A pinLength of 0 or none falls through: a config with a hash then counts as 6 digits, one
  // without as 4.
  return config.pinLength || (config.pinHash ? 6 : DEFAULT_PIN_LENGTH)
}

interface Props {
  config: LockConfig
  onResult: (result: Exclude<PinResult, "bad">) => void
  title?: string
  /** Inside a sheet, to confirm the PIN: the pad alone. */
  compact?: boolean
  onCancel?: () => void
}

export function LockScreen({ config, onResult, title = "Введите PIN-код", compact = false, onCancel }: Props) {
  const [forgotten, setForgotten] = useState(false)
  if (compact) return <PinEntry config={config} onResult={onResult} title={title} onCancel={onCancel} />
  return (
    <div className={css.screen}>
      <img className={css.logo} src="/logo-mark-256.png" alt="" width={72} height={72} />
      {forgotten ? (
        <ForgotPin onBack={() => setForgotten(false)} />
      ) : (
        <>
          <PinEntry config={config} onResult={onResult} title={title} onCancel={onCancel} promptAtOnce />
          <button type="button" className={css.link} onClick={() => setForgotten(true)}>
            Забыли PIN?
          </button>
        </>
      )}
    </div>
  )
}

function PinEntry({
  config,
  onResult,
  title,
  onCancel,
  promptAtOnce = false,
}: Pick<Props, "config" | "onResult" | "onCancel"> & { title: string; promptAtOnce?: boolean }) {
  const length = pinLengthOf(config)
  // With duress on, biometrics are neither prompted for nor offered, so a PIN has to be typed.
  const biometrics = config.biometrics && !config.duress
  // A ref, because several keys can arrive before the next render and each must append to the
  // digits before it. The filled state only draws the dots.
  const entry = useRef("")
  const [filled, setFilled] = useState(0)
  const [checking, setChecking] = useState(false)
  const [shake, setShake] = useState(false)
  const [until, setUntil] = useState(() => getPinFails().until)
  const [now, setNow] = useState(Date.now)
  const busy = useRef(false)
  const mounted = useRef(true)
  const answer = useRef(onResult)
  // Lets askBiometrics stay the same function for the whole mount and still call the newest
  // onResult.
  answer.current = onResult

  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])

  useEffect(() => {
    if (until <= Date.now()) return
    const clock = setInterval(() => {
      setNow(Date.now())
      if (Date.now() >= until) clearInterval(clock)
    }, 250)
    return () => clearInterval(clock)
  }, [until])

  useEffect(() => {
    if (!shake) return
    const end = setTimeout(() => setShake(false), 400)
    return () => clearTimeout(end)
  }, [shake])

  const askBiometrics = useCallback(async () => {
    if ((await unlockWithBiometrics()) && mounted.current) answer.current("ok")
  }, [])

  // Limits the automatic prompt to one per mount, even when the effect runs again; the key on the
  // pad can still ask anew.
  const prompted = useRef(false)
  useEffect(() => {
    if (!promptAtOnce || !biometrics || prompted.current) return
    prompted.current = true
    void askBiometrics()
  }, [promptAtOnce, biometrics, askBiometrics])

  function show(digits: string) {
    entry.current = digits
    setFilled(digits.length)
  }

  async function check(pin: string) {
    // Takes effect at once, where checking shows only after a render: digits and Backspace are
    // dropped until the check ends.
    busy.current = true
    setChecking(true)
    // A check that throws counts as a wrong PIN.
    const result = await verifyPin(pin).catch(() => "bad" as const)
    busy.current = false
    if (result === "bad") {
      // With 2 failures stored, n becomes 3 and waitAfter gives 5000 ms, so end lies 5 s ahead.
      // With 1 stored, the wait is 0 and end stays 0.
      const n = getPinFails().n + 1
      const wait = waitAfter(n)
      const end = wait ? Date.now() + wait : 0
      setPinFails(n, end)
      setNow(Date.now())
      setUntil(end)
      setShake(true)
    } else setPinFails(0)
    setChecking(false)
    show("")
    if (result !== "bad" && mounted.current) answer.current(result)
  }

  function onDigit(digit: string) {
    if (busy.current) return
    // Read anew: otherwise each open tab would allow another guess during the wait.
    const end = getPinFails().until
    if (Date.now() < end) {
      // The state may date from a mount 30 s ago: not refreshed, a wait of 5 s would be shown as
      // 35.
      setNow(Date.now())
      setUntil(end)
      return
    }
    show(entry.current + digit)
    if (entry.current.length >= length) void check(entry.current)
  }

  // Rounded up: 4100 ms left shows as 5. Without a wait until is 0, the result is negative and the
  // usual title stays.
  const wait = Math.ceil((until - now) / 1000)
  return (
    <PinPad
      title={checking ? "Проверяю…" : wait > 0 ? `Подождите ${wait} с` : title}
      length={length}
      filled={filled}
      shake={shake}
      left={
        biometrics ? (
          <PadKey label="Биометрия" onClick={() => void askBiometrics()}>
            <Icon name="fingerprint" size={26} />
          </PadKey>
        ) : (
          onCancel && <PadKey label="Отмена" onClick={onCancel} />
        )
      }
      onDigit={onDigit}
      onErase={() => {
        if (!busy.current) show(entry.current.slice(0, -1))
      }}
    />
  )
}

function ForgotPin({ onBack }: { onBack: () => void }) {
  const [busy, setBusy] = useState(false)

  async function signOut() {
    setBusy(true)
    // The refresh token is read into the request before clearSession below takes the session away.
    const logout = api("/api/auth/logout", {
      method: "POST",
      auth: false,
      body: { refresh_token: getRefreshToken() },
    })
    // A server that never answers must not hold the owner here.
    await withTimeout(logout, 5_000).catch(() => {})
    clearSession()
    await wipeAccountData().catch(() => {})
    // The PIN is gone, and so is what was tried against it.
    setPinFails(0)
    // Reached even when the logout or the wipe failed. The busy state is not reset, since the page
    // starts over.
    location.reload()
  }

  return (
    <div className={css.forgot}>
      <h2>Забыли PIN?</h2>
      <p>
        Приложение выйдет из аккаунта на этом устройстве: сохранённые здесь сообщения и ключи удалятся, PIN сбросится.
        Войдите паролем — переписка и ключи вернутся с сервера.
      </p>
      <button type="button" className="btn primary block" disabled={busy} onClick={() => void signOut()}>
        {busy ? "Выходим…" : "Выйти и войти паролем"}
      </button>
      <button type="button" className="btn ghost block" disabled={busy} onClick={onBack}>
        Назад
      </button>
    </div>
  )
}
