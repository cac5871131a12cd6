/*
 * Checks the biometric code against a fake Android shell and, for the browser's part, a virtual
 * authenticator driven through the DevTools protocol. The shell is installed before the dynamic
 * import, so that the modules find it when they load.
 */
import { expect, test } from "vitest"
import { cdp } from "vitest/browser"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android" })
const { askBrowserCredential, bioErrorText, biometricsStatus, createBrowserCredential, nativeBiometricPrompt } =
  await import("./biometrics.ts")

// A known code wins over the message, an unknown one falls back to it, and with neither the plugin
// is blamed.
test.each([
  [{ code: "userCancel" }, "Отменено"],
  [new Error("timeout"), "Система не ответила на запрос биометрии. Попробуйте ещё раз или перезапустите приложение"],
  [{ code: "unknown", message: "нет датчика" }, "Биометрия недоступна: нет датчика"],
  [undefined, "Биометрия недоступна: ошибка плагина"],
])("%o is told as %s", (error, text) => expect(bioErrorText(error)).toBe(text))

// Each answer but the first leaves `ok` true and adds `unsure` with a hint. A status check that
// throws gives the general hint even for a known code, which then shows only in `diag`.
test("the phone's switch stays usable whatever the check says", async () => {
  const hint = "Нажмите тумблер — система покажет запрос отпечатка или лица"
  const failure = Object.assign(new Error("сбой"), { code: "userCancel" })
  for (const [answer, expected] of [
    [{ ok: true }, { ok: true, reason: null }],
    [
      { ok: false, code: "biometryLockout" },
      { ok: true, unsure: true, reason: bioErrorText({ code: "biometryLockout" }) },
    ],
    [{ ok: false }, { ok: true, unsure: true, reason: hint }],
    [failure, { ok: true, unsure: true, reason: hint, diag: expect.objectContaining({ error: "userCancel" }) }],
  ] as const) {
    shell.answer("BiometricUnlock.status", answer)
    expect(await biometricsStatus()).toMatchObject(expected)
  }
  await nativeBiometricPrompt()
  shell.answer("BiometricUnlock.authenticate", failure)
  await expect(nativeBiometricPrompt()).rejects.toThrow("Отменено")
})

test("a browser recognises the person by the credential it made", async () => {
  const send = cdp().send as (method: string, params?: object) => Promise<{ authenticatorId: string }>
  await send("WebAuthn.enable")
  const options = {
    protocol: "ctap2",
    transport: "internal",
    hasResidentKey: true,
    hasUserVerification: true,
    isUserVerified: true,
  }
  const { authenticatorId } = await send("WebAuthn.addVirtualAuthenticator", { options })
  const id = await createBrowserCredential("anna")
  expect(await askBrowserCredential(id)).toBe(true)
  // With verification failing, the browser rejects the request, so the caller gets an error and
  // not `false`.
  await send("WebAuthn.setUserVerified", { authenticatorId, isUserVerified: false })
  await expect(askBrowserCredential(id)).rejects.toThrow()
})
