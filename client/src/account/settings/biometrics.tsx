/*
 * Lets the person unlock with a finger or face instead of the PIN, and explains itself when that
 * fails. A probe of the device runs on mount, but the switch shows the lock settings, which are
 * read again after each change that went through. A change that fails opens a sheet with the
 * probe's reason and report, from which the probe or the system's prompt can be started again.
 */
import { useState } from "react"
import { withTimeout } from "@/core/base/async.ts"
import { CLIENT_VERSION } from "@/core/base/config.ts"
import { isNative } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Row, Sheet, Toggle, useToast } from "@/core/ui/kit.ts"
import {
  type BiometricStatus,
  biometricsStatus,
  disableBiometrics,
  enrollBiometrics,
  TRY_IT,
} from "@/core/vault/biometrics.ts"
import css from "./biometrics.module.css"
import type { LockSettings } from "./use-lock-settings.ts"

const PROBE_MS = 3000
const DURESS_RULES = "Пока включён тревожный PIN, биометрия выключена: экран блокировки всегда должен спрашивать код"

/**
 * `diag` is loosened to any object, since the probe puts its own details there when the device
 * gives none.
 */
type Status = Omit<BiometricStatus, "diag"> & { diag?: object }

/** Some phones never answer: the switch stays usable, and the system's own prompt tells the truth. */
async function probeBiometrics(): Promise<Status> {
  // Neither a timeout nor an error gets out of here: both become a status with `ok: true` and
  // `unsure`, so a doubtful probe doesn't block the switch.
  try {
    return await withTimeout(biometricsStatus(), PROBE_MS)
  } catch (error) {
    const { message } = error as Error
    if (message === "timeout") return { ok: true, unsure: true, reason: TRY_IT, diag: { timeout: true } }
    return { ok: true, unsure: true, reason: message, diag: { error: message } }
  }
}

export function BiometricsRow({ config, reloadLock }: LockSettings) {
  const username = useApp((app) => app.user.username)
  const { data: status, reload: probe } = useLoad(probeBiometrics, [])
  const [diagnosing, setDiagnosing] = useState(false)
  const toast = useToast()
  const { biometrics, duress } = config

  // The lock settings are reloaded last, after the enrolment or removal is done; `biometrics`
  // comes from them, and the switch would otherwise keep its old position.
  const [change, busy] = useAction(async (on: boolean) => {
    if (on) {
      await enrollBiometrics(username)
      toast("Биометрия включена", "success")
    } else await disableBiometrics()
    await reloadLock()
  })
  // Refusals come before the system's prompt and apply to switching on alone. In a native app a
  // probe that says no doesn't refuse: the prompt is tried anyway, and its failure opens the
  // diagnosis. A status that is still loading doesn't refuse either.
  const toggle = async (on: boolean) => {
    if (on && duress) toast(DURESS_RULES, "error")
    else if (on && !isNative && status?.ok === false) toast(status.reason, "error")
    else if (!(await change(on))) setDiagnosing(true)
  }

  // Later lines win: the duress PIN over a running prompt, and that over the usual text.
  let sub = biometrics ? "Отпечаток / лицо вместо PIN" : "Нажмите тумблер — система попросит отпечаток или лицо"
  if (busy) sub = "Приложите палец или посмотрите в камеру…"
  if (duress)
    sub = "Выключена, пока включён тревожный PIN: разблокировка только кодом, иначе тревожный код нельзя ввести"
  return (
    <>
      <Row
        icon="fingerprint"
        title="Биометрия"
        sub={sub}
        right={<Toggle checked={biometrics} disabled={duress || busy} onChange={(on) => void toggle(on)} />}
      />
      <Sheet open={diagnosing} onClose={() => setDiagnosing(false)} title="Биометрия: диагностика">
        <p className={css.reason}>{status?.reason}</p>
        <pre className={`card ${css.report}`}>{JSON.stringify({ app: CLIENT_VERSION, ...status?.diag }, null, 1)}</pre>
        <div className={css.buttons}>
          <button
            type="button"
            className="btn primary block"
            onClick={() => {
              setDiagnosing(false)
              void probe()
            }}
          >
            Проверить ещё раз
          </button>
          <button type="button" className="btn ghost block" disabled={busy} onClick={() => void toggle(true)}>
            Показать системный запрос отпечатка
          </button>
        </div>
      </Sheet>
    </>
  )
}
