/*
 * Finds out whether biometrics can be offered, runs the prompt, and turns it on, off or into an
 * unlock. Two paths run side by side: the phone shell goes through a native plugin, the browser
 * through a WebAuthn credential whose id is kept in the lock config. Enrolling stores either that
 * id or the word "native", and unlocking reads it back to choose the check. Plugin failures become
 * texts for the person, while unlocking reports any failure as `false`.
 */
import { sleep, withTimeout } from "../base/async.ts"
import { APP_NAME } from "../base/config.ts"
import { isNative, runtimePlatform } from "../base/platform.ts"
import { biometricUnlock } from "../native/biometric.ts"
import { plugin } from "../native/plugin.ts"
import { dropPlainDeviceKey, keepPlainDeviceKey } from "./key-store.ts"
import { markUnlocked } from "./lock.ts"
import { getLockConfig } from "./lock-config.ts"

export interface BiometricStatus {
  /** The switch can be offered. */
  ok: boolean
  /** The device could not confirm it; `reason` is then a hint. */
  unsure?: boolean
  reason: string | null
  diag: {
    platform: string
    native: boolean
    /** Milliseconds the check took. */
    ms: number
    plugin?: string
    result?: unknown
    error?: string
    webauthn?: boolean
    hung?: boolean
  }
}

/**
 * The flat form both checks return; `biometricsStatus` gathers everything beyond `ok`, `unsure`
 * and `reason` into `diag`.
 */
type Verdict = Omit<BiometricStatus, "diag"> & Partial<BiometricStatus["diag"]>

interface BiometricAuth {
  checkBiometry(): Promise<{ isAvailable: boolean; code?: string; biometryType?: unknown; deviceIsSecure?: boolean }>
  authenticate(options: typeof BIOMETRIC_PROMPT): Promise<void>
}

const BIO_ERROR_TEXTS: Record<string, string> = {
  biometryNotEnrolled:
    "В телефоне не настроен отпечаток или разблокировка по лицу — добавьте их в настройках Android и вернитесь сюда",
  biometryNotAvailable: "В этом телефоне нет сканера отпечатка / распознавания лица",
  biometryLockout: "Сканер временно заблокирован после неудачных попыток — попробуйте позже",
  noDeviceCredential: "На телефоне не установлена блокировка экрана — задайте PIN или отпечаток в настройках Android",
  userCancel: "Отменено",
  systemCancel: "Система прервала проверку — попробуйте ещё раз",
  authenticationFailed: "Отпечаток / лицо не распознаны",
}

const BIOMETRIC_PROMPT = {
  reason: "Разблокировать Vellomirk",
  cancelTitle: "Ввести PIN",
  androidTitle: "Vellomirk",
  androidSubtitle: "Подтвердите, что это вы",
  allowDeviceCredential: false,
  androidConfirmationRequired: false,
}

export const TRY_IT = "Нажмите тумблер — система покажет запрос отпечатка или лица"
/**
 * Far longer than the 2.5 seconds a status check gets, because here a person has to act.
 */
const PROMPT_MS = 90_000

type BioError = { code?: string; message?: string } | null | undefined

/**
 * Looks at the code first, then at the message "timeout", then shows the raw message. `{ code:
 * "unknown", message: "x" }` therefore ends as the general text followed by "x", and `undefined`
 * is accepted too.
 */
export function bioErrorText(error: unknown): string {
  const { code, message } = (error as BioError) ?? {}
  if (code && BIO_ERROR_TEXTS[code]) return BIO_ERROR_TEXTS[code]
  if (message === "timeout") {
    return "Система не ответила на запрос биометрии. Попробуйте ещё раз или перезапустите приложение"
  }
  return `Биометрия недоступна: ${message || "ошибка плагина"}`
}

/** The shells carry the published plugin under one of two names. */
function publishedPlugin(): { name: string; auth: BiometricAuth } | null {
  for (const name of ["BiometricAuthNative", "BiometricAuth"]) {
    const auth = plugin<BiometricAuth>(name)
    if (auth) return { name, auth }
  }
  return null
}

/**
 * Answers at once and asks no sensor: a browser that has the API may still have nothing to
 * recognise a person with. `biometricsStatus` finds that out.
 */
export const biometricsSupported = (): boolean =>
  isNative || (typeof PublicKeyCredential !== "undefined" && !!navigator.credentials?.create)

/** In the phone shell the switch is always offered: the checks of some phones are wrong, their prompt is not. */
async function askShell(): Promise<Verdict> {
  const own = biometricUnlock()
  // The published plugin is looked up only when the shell lacks its own.
  const published = own ? null : publishedPlugin()
  const name = own ? "BiometricUnlock" : published?.name
  try {
    if (own) {
      const result = await withTimeout(own.status(), 2500)
      if (result.ok) return { ok: true, reason: null, plugin: name, result }
      // A refusal with a known code shows its text, any other the general hint; the switch stays
      // usable either way.
      return { ok: true, unsure: true, reason: BIO_ERROR_TEXTS[result.code ?? ""] ?? TRY_IT, plugin: name, result }
    }
    if (!published) {
      return { ok: true, unsure: true, reason: "Нажмите тумблер — если сканер есть, система его откроет" }
    }
    const found = await withTimeout(published.auth.checkBiometry(), 2500)
    const { isAvailable, code, biometryType: type, deviceIsSecure: secure } = found
    const diag = { plugin: name, result: { isAvailable, code, type, secure } }
    if (isAvailable) return { ok: true, reason: null, ...diag }
    const reason = BIO_ERROR_TEXTS[code ?? ""] ?? "Нажмите тумблер — система покажет запрос отпечатка"
    return { ok: true, unsure: true, reason, ...diag }
  } catch (failure) {
    const { code, message } = (failure as BioError) ?? {}
    // A check that fails or takes too long doesn't count against the phone: the error goes to
    // `diag` and the hint invites a try.
    return { ok: true, unsure: true, reason: TRY_IT, plugin: name, error: code || message }
  }
}

async function askBrowser(): Promise<Verdict> {
  // The cast keeps TypeScript from narrowing this to `false`, since the assignment happens in a
  // callback.
  let hung = false as boolean
  // Some browsers never answer, so four seconds of silence count as a no, with `hung` telling it
  // apart from a real one. A missing API or a rejected check also gives `false`.
  const webauthn = await Promise.race([
    (async () =>
      (await globalThis.PublicKeyCredential?.isUserVerifyingPlatformAuthenticatorAvailable()) === true)().catch(
      () => false,
    ),
    sleep(4000).then(() => {
      hung = true
      return false
    }),
  ])
  const diag = { webauthn, ...(hung && { hung }) }
  if (webauthn) return { ok: true, reason: null, ...diag }
  // Here the advice depends on the device: a computer can turn on its own sensor, a phone is sent
  // to the app.
  if (!/Android|iPhone|iPad/i.test(navigator.userAgent)) {
    const reason =
      "В браузере биометрия работает через Windows Hello / Touch ID — включите их в системе. На телефоне используйте приложение"
    return { ok: false, reason, ...diag }
  }
  const reason = hung
    ? "Браузер не отвечает на запрос биометрии (на телефонах без сервисов Google, например GrapheneOS, так бывает) — установите приложение Vellomirk: там используется системный сканер напрямую"
    : "В браузере биометрия ограничена — установите приложение Vellomirk, там работает системный отпечаток / лицо"
  return { ok: false, reason, ...diag }
}

export async function biometricsStatus(): Promise<BiometricStatus> {
  const started = performance.now()
  const { ok, unsure, reason, ...diag } = await (isNative ? askShell() : askBrowser())
  const ms = Math.round(performance.now() - started)
  return { ok, ...(unsure && { unsure }), reason, diag: { platform: runtimePlatform, native: isNative, ms, ...diag } }
}

/** For a page that needn't say why not. The settings do, with `biometricsStatus`. */
export const biometricsAvailable = async () => (await biometricsStatus()).ok

/** Settles when the person has passed the phone's prompt; fails with a text to show. */
export async function nativeBiometricPrompt(): Promise<void> {
  // Kept across the first attempt, because it decides whether the second plugin is asked and what
  // is told if there is none.
  let failure: unknown
  const own = biometricUnlock()
  if (own) {
    try {
      const texts = { title: "Vellomirk", reason: "Подтвердите, что это вы", cancelTitle: "Ввести PIN" }
      return await withTimeout(own.authenticate(texts), PROMPT_MS)
    } catch (error) {
      failure = error
    }
  }
  const published = publishedPlugin()
  const { code = "" } = (failure as BioError) ?? {}
  // A prompt that the person or the system cancelled must not be followed by another one. Other
  // failures, such as a timeout, go on to the published plugin if it is there; with no plugin at
  // all `failure` is undefined and gives the general text.
  if (!published || ["userCancel", "systemCancel"].includes(code)) throw new Error(bioErrorText(failure))
  try {
    await withTimeout(published.auth.authenticate(BIOMETRIC_PROMPT), PROMPT_MS)
  } catch (error) {
    throw new Error(bioErrorText(error))
  }
}

const random = (length: number) => crypto.getRandomValues(new Uint8Array(length))

/** Makes a credential that the browser gives only after the person was recognised. Returns its id. */
export async function createBrowserCredential(name: string): Promise<number[]> {
  const credential = await navigator.credentials.create({
    publicKey: {
      challenge: random(32),
      rp: { name: `${APP_NAME} Messenger`, id: location.hostname },
      user: { id: random(16), name, displayName: name },
      pubKeyCredParams: [
        { type: "public-key", alg: -7 },
        { type: "public-key", alg: -257 },
      ],
      authenticatorSelection: {
        authenticatorAttachment: "platform",
        userVerification: "required",
        residentKey: "preferred",
      },
      timeout: 60_000,
      attestation: "none",
    },
  })
  // Plain numbers, which `askBrowserCredential` turns back into the same bytes. Without the exact
  // id the browser couldn't find the credential again.
  return [...new Uint8Array((credential as PublicKeyCredential).rawId)]
}

/**
 * Only the credential with this id will do. A cancelled or failed verification rejects instead of
 * giving `false`, so callers must handle both.
 */
export async function askBrowserCredential(id: number[]): Promise<boolean> {
  const credential = await navigator.credentials.get({
    publicKey: {
      challenge: random(32),
      rpId: location.hostname,
      allowCredentials: [{ type: "public-key", id: new Uint8Array(id) }],
      userVerification: "required",
      timeout: 60_000,
    },
  })
  return credential !== null
}

/**
 * The person has to pass the check first: if the prompt or the new credential fails, this rejects
 * before the config is touched and biometrics stay as they were.
 */
export async function enrollBiometrics(name = APP_NAME): Promise<void> {
  if (isNative) await nativeBiometricPrompt()
  const credentialId = isNative ? "native" : await createBrowserCredential(name)
  await keepPlainDeviceKey({ lock: { biometrics: true, credentialId } })
}

export const disableBiometrics = (): Promise<void> =>
  dropPlainDeviceKey({ lock: { biometrics: false, credentialId: null } })

/**
 * Needs both the switch and a stored id. `markUnlocked` comes last, so it is reached only after
 * the prompt or the credential has succeeded; a cancelled prompt, a timeout or an unreadable
 * config ends as `false`, without a reason.
 */
export async function unlockWithBiometrics(): Promise<boolean> {
  try {
    const { biometrics, credentialId } = await getLockConfig()
    if (!biometrics || !credentialId) return false
    if (isNative) await nativeBiometricPrompt()
    else if (credentialId === "native" || !(await askBrowserCredential(credentialId))) return false
    markUnlocked()
    return true
  } catch {
    return false
  }
}
