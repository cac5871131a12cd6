import type {
  AuthReply,
  LoginRequest,
  PendingLogin,
  PendingLoginReply,
  RegisterRequest,
  SaltReply,
} from "@contract/auth.ts"
import { sleep } from "@/core/base/async.ts"
import { derivePasswordKeys, newSalt } from "@/core/base/crypto.ts"
import { plainName } from "@/core/base/format.ts"
import { writeKey } from "@/core/base/storage.ts"
import { api } from "@/core/net/api.ts"
import { deviceLabel, getInstallId, getTrustTokens, setTrustToken } from "@/core/net/session.ts"
import { createIdentity, restoreIdentity, setSessionWrapKey, waitAccountWipe } from "@/core/vault/key-store.ts"
import { waitWipe } from "../shared/session-guard.ts"

const post = <T>(path: string, body: object) => api<T>(path, { method: "POST", auth: false, body })

/** Keys that an earlier account's clean-up still deletes must not be those of the new one. */
export const whenClean = () => Promise.all([waitWipe(), waitAccountWipe()])

function keep(wrapKey: Uint8Array, salt: string): void {
  setSessionWrapKey(wrapKey)
  writeKey("vm_salt", salt)
}

export interface SignIn {
  login: string
  password: string
  recoveryCode?: string
  captcha?: string
  trust: boolean
  onStage: (text: string) => void
  /** Waits until the sign-in is allowed elsewhere. */
  onPending: (pending: PendingLogin) => Promise<AuthReply>
}

export async function signIn({ login, password, recoveryCode, captcha, trust, onStage, onPending }: SignIn) {
  onStage("Проверяем…")
  await whenClean()
  const { salt } = await api<SaltReply>(`/api/auth/salt?login=${encodeURIComponent(login)}`, { auth: false })
  const { authKey, wrapKey } = await derivePasswordKeys(password, salt)
  const request: LoginRequest = {
    login,
    auth_key: authKey,
    device: deviceLabel(),
    install: getInstallId(),
    trust_tokens: getTrustTokens(),
    trust_device: trust,
    ...(recoveryCode && { recovery_code: recoveryCode }),
    ...(captcha && { captcha }),
  }
  const answer = await post<AuthReply | PendingLogin>("/api/auth/login", request)
  const reply = "pending" in answer ? await onPending(answer) : answer
  if (reply.trust_token) setTrustToken(reply.user.id, reply.trust_token)
  onStage("Восстанавливаем ключи…")
  await restoreIdentity(wrapKey, reply.enc_identity_priv, reply.user.identity_pub ?? "")
  keep(wrapKey, salt)
  return reply
}

interface Wait {
  /** The choice of the moment goes with each question. */
  trust: () => boolean
  isCancelled: () => boolean
}

export async function waitLoginApproval(pending: PendingLogin, { trust, isCancelled }: Wait): Promise<AuthReply> {
  const deadline = Date.now() + (pending.expires_in || 600) * 1000
  const path = `/api/auth/login/pending/${encodeURIComponent(pending.login_id)}/poll`
  while (Date.now() < deadline) {
    await sleep(2000)
    if (isCancelled()) throw new Error("Вход отменён")
    const answer = await post<PendingLoginReply>(path, { secret: pending.secret, trust: trust() }).catch(() => null)
    if (answer?.status === "approved") return answer
    if (answer?.status === "denied") throw new Error("Вход отклонён на доверенном устройстве")
    if (answer?.status === "expired") break
  }
  throw new Error("Время на подтверждение вышло — войдите ещё раз")
}

export interface Registration {
  login: string
  username: string
  displayName: string
  password: string
  email: string
  invitedBy: string
  human?: RegisterRequest["human"]
  captcha?: string
  onStage: (text: string) => void
}

export async function register({ onStage, ...form }: Registration): Promise<AuthReply> {
  onStage("Генерируем ключи…")
  await whenClean()
  const salt = newSalt()
  const { authKey, wrapKey } = await derivePasswordKeys(form.password, salt)
  const identity = await createIdentity(wrapKey)
  onStage("Создаём аккаунт…")
  const ref = plainName(form.invitedBy)
  const email = form.email.trim()
  const request: RegisterRequest = {
    login: form.login,
    username: form.username,
    display_name: form.displayName.trim() || form.username,
    salt,
    auth_key: authKey,
    ...identity,
    device: deviceLabel(),
    install: getInstallId(),
    ...(ref && { ref }),
    ...(email && { email }),
    ...(form.human && { human: form.human }),
    ...(form.captcha && { captcha: form.captcha }),
  }
  const reply = await post<AuthReply>("/api/auth/register", request)
  keep(wrapKey, salt)
  return reply
}
