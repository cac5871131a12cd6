/*
 * Runs the biometrics module against a fake Android shell whose answers each test sets, and checks
 * the texts and states that come back.
 */
import { expect, test } from "vitest"
import { installPhoneShell } from "../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android" })
/**
 * Imported dynamically, since a static import would be evaluated before the fake shell is
 * installed.
 */
const { bioErrorText, biometricsStatus, nativeBiometricPrompt } = await import("./biometrics.ts")

test.each([
  [{ code: "userCancel" }, "Отменено"],
  [new Error("timeout"), "Система не ответила на запрос биометрии. Попробуйте ещё раз или перезапустите приложение"],
  [{ code: "unknown", message: "нет датчика" }, "Биометрия недоступна: нет датчика"],
  [undefined, "Биометрия недоступна: ошибка плагина"],
])("%o is told as %s", (error, text) => expect(bioErrorText(error)).toBe(text))

test("the phone's switch stays usable whatever the check says", async () => {
  const hint = "Нажмите тумблер — система покажет запрос отпечатка или лица"
  // The code decides the outcome here: it turns up in `diag` and as "Отменено", while the message
  // "сбой" is not expected anywhere.
  const failure = Object.assign(new Error("сбой"), { code: "userCancel" })
  // Even a refusal or a thrown error keeps `ok` true; `unsure` marks the doubt, and `reason` holds
  // the known error text or the general hint.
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
