import type {
  ExternalWalletReply,
  MeReply,
  PasswordChangeReply,
  PasswordChangeRequest,
  SaltReply,
} from "@contract/auth.ts"
import type { Sealed } from "@contract/common.ts"
import {
  base64,
  decryptFromBase64,
  decryptJson,
  derivePasswordKeys,
  encryptJson,
  encryptToBase64,
  newSalt,
  publicKeyOf,
} from "@/core/base/crypto.ts"
import { writeKey } from "@/core/base/storage.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { loadIdentity } from "@/core/vault/key-store.ts"

interface Options {
  logoutOthers?: boolean
  /** Told what is being done. */
  onStage?: (text: string) => void
  /** Of the form: a change whose answer was lost is then asked for again, not made anew. */
  once?: ReturnType<typeof oneEffect>
}

/** Fails with the text when the job does. */
function orFail<T>(text: string, job: () => T): T {
  try {
    return job()
  } catch (cause) {
    throw new Error(text, { cause })
  }
}

/** The phrase of the external wallet, sealed with the password; undefined when there is none. */
async function sealedPhrase(): Promise<Sealed | undefined> {
  try {
    return (await api<ExternalWalletReply>("/api/vlm/ton")).wallet?.enc_mnemonic
  } catch (cause) {
    if ((cause as ApiError).status === 404) return undefined
    // Left behind under the old password, it would never open again.
    throw new Error("Не удалось проверить фразу внешнего кошелька — пароль не изменён. Попробуйте ещё раз", { cause })
  }
}

function resealPhrase(sealed: Sealed, oldKey: Uint8Array, newKey: Uint8Array): Sealed {
  const open = (key: Uint8Array, sealed: Sealed) => decryptJson<{ words: unknown }>(key, sealed).words
  const words = orFail("Фраза внешнего кошелька не открывается текущим паролем — пароль не изменён", () =>
    open(oldKey, sealed),
  )
  const copy = encryptJson(newKey, { words })
  if (JSON.stringify(open(newKey, copy)) !== JSON.stringify(words))
    throw new Error("Проверка фразы кошелька не прошла — пароль не изменён")
  return copy
}

/** Everything that only the old password opens, under the new one. */
async function prepare(current: string, next: string, onStage: (text: string) => void) {
  onStage("Проверяем текущий пароль…")
  const { salt } = await api<SaltReply>("/api/me/salt")
  const { enc_identity_priv, user } = await api<MeReply>("/api/me")
  const old = await derivePasswordKeys(current, salt)
  const copy = orFail("Неверный текущий пароль", () => decryptFromBase64(old.wrapKey, enc_identity_priv))
  const isMine = (priv: Uint8Array) => base64.enc(publicKeyOf(priv)) === user.identity_pub
  if (!isMine(copy)) throw new Error("Копия ключа на сервере не совпадает с вашим ключом — пароль не изменён")
  const identity = (await loadIdentity()) ?? copy
  if (!isMine(identity)) throw new Error("Ключ на этом устройстве не совпадает с аккаунтом — войдите заново")

  onStage("Перешифровываем ключи…")
  const new_salt = newSalt()
  const { authKey, wrapKey } = await derivePasswordKeys(next, new_salt)
  const sealed = encryptToBase64(wrapKey, identity)
  if (!isMine(decryptFromBase64(wrapKey, sealed)))
    throw new Error("Проверка новой копии ключа не прошла — пароль не изменён")
  const phrase = await sealedPhrase()
  return {
    auth_key: old.authKey,
    new_salt,
    new_auth_key: authKey,
    enc_identity_priv: sealed,
    ...(phrase && { enc_mnemonic: resealPhrase(phrase, old.wrapKey, wrapKey) }),
  }
}

/** Nothing is sent before all new copies are known to open. */
export async function changePassword(
  current: string,
  next: string,
  { logoutOthers = true, onStage = () => {}, once = oneEffect() }: Options = {},
): Promise<PasswordChangeReply> {
  return once(
    [current, next, logoutOthers],
    async (idemKey, keys: Omit<PasswordChangeRequest, "logout_others">) => {
      onStage("Сохраняем…")
      const body: PasswordChangeRequest = { ...keys, logout_others: logoutOthers }
      const reply = await api<PasswordChangeReply>("/api/me/password", { method: "POST", body, idemKey }).catch(
        async (error: ApiError) => {
          if (error.status && error.status < 500) throw error
          // The change may have been made all the same: then the service has the new salt.
          const now = await api<SaltReply>("/api/me/salt").catch(() => null)
          if (now?.salt === keys.new_salt) return { others_signed_out: logoutOthers }
          throw now
            ? error
            : new Error("Сервер не ответил: неизвестно, сменился ли пароль. Нажмите ещё раз", { cause: error })
        },
      )
      writeKey("vm_salt", keys.new_salt)
      return reply
    },
    () => prepare(current, next, onStage),
  )
}
