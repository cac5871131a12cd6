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
import type { oneEffect } from "@/core/net/one-effect.ts"
import { deviceLabel, getInstallId, getTrustTokens, setTrustToken } from "@/core/net/session.ts"
import { createIdentity, restoreIdentity } from "@/core/vault/key-store.ts"
import { endOnServer, orEnd } from "../shared/session-guard.ts"

/** Somebody stands before the form and waits: a silent connection is told of after three such tries, not after a minute. */
const timeout = 7000
const post = <T>(path: string, body: object, idemKey?: string) =>
  api<T>(path, { method: "POST", auth: false, body, idemKey, timeout })

/** The server has let the person in. The session begins with `startSession`. */
export interface Entry {
  reply: AuthReply
  /** The account's private key. */
  identity: Uint8Array
}

interface SignIn {
  /** Made once for the open form, whose presses share it. */
  once: ReturnType<typeof oneEffect>
  login: string
  password: string
  recoveryCode?: string
  captcha?: string
  trust: boolean
  onStage: (text: string) => void
  /** Waits until the sign-in is allowed elsewhere. */
  onPending: (pending: PendingLogin) => Promise<AuthReply>
}

/** When the answer is lost, the session may be there: the same form sent again gets it in place of another one. */
export async function signIn(form: SignIn): Promise<Entry> {
  const { once, login, password, recoveryCode, captcha, trust, onStage, onPending } = form
  onStage("Проверяем…")
  const { salt } = await api<SaltReply>(`/api/auth/salt?login=${encodeURIComponent(login)}`, {
    auth: false,
    timeout,
  })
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
  const answer = await once([login, password, recoveryCode, trust], (idemKey) =>
    post<AuthReply | PendingLogin>("/api/auth/login", request, idemKey),
  )
  if ("pending" in answer) onStage("Ждём подтверждения…")
  const reply = "pending" in answer ? await onPending(answer) : answer
  if (reply.trust_token) setTrustToken(reply.user.id, reply.trust_token)
  onStage("Восстанавливаем ключи…")
  const identity = orEnd(reply, () => restoreIdentity(wrapKey, reply.enc_identity_priv, reply.user.identity_pub))
  writeKey("vm_salt", salt)
  return { reply, identity }
}

interface Wait {
  /** Whether to trust this device, asked before each request: the person may change it while they wait. */
  trust: () => boolean
  signal: AbortSignal
}

/** Fails with the signal's reason at once: on a bad line the next answer may be long in coming. */
export async function waitLoginApproval(pending: PendingLogin, { trust, signal }: Wait): Promise<AuthReply> {
  const deadline = Date.now() + (pending.expires_in || 600) * 1000
  const path = `/api/auth/login/pending/${encodeURIComponent(pending.login_id)}/poll`
  const cancelled = new Promise<never>((_, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason))
  })
  const ask = async () => {
    const answer = await post<PendingLoginReply>(path, { secret: pending.secret, trust: trust() }).catch(() => null)
    if (answer?.status === "approved" && signal.aborted) endOnServer(answer.refresh_token)
    return answer
  }
  while (Date.now() < deadline) {
    const answer = await Promise.race([cancelled, sleep(2000).then(() => (signal.aborted ? null : ask()))])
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
}

interface RegisterWith {
  /** Made once for the open form, whose presses share it. */
  once: ReturnType<typeof oneEffect>
  human?: RegisterRequest["human"]
  captcha?: string
  onStage: (text: string) => void
}

async function makeKeys(password: string) {
  const salt = newSalt()
  const { authKey, wrapKey } = await derivePasswordKeys(password, salt)
  return { salt, authKey, identity: createIdentity(wrapKey) }
}

/** When the answer is lost, the account may be there: the same form sent again gets that answer, with its recovery code. */
export function register(form: Registration, { once, human, captcha, onStage }: RegisterWith): Promise<Entry> {
  const { login, username, displayName, password, email, invitedBy } = form
  const send = async (idemKey: string, { salt, authKey, identity }: Awaited<ReturnType<typeof makeKeys>>) => {
    onStage("Создаём аккаунт…")
    const ref = plainName(invitedBy)
    const request: RegisterRequest = {
      login,
      username,
      display_name: displayName.trim() || username,
      salt,
      auth_key: authKey,
      ...identity.record,
      device: deviceLabel(),
      install: getInstallId(),
      ...(ref && { ref }),
      ...(email.trim() && { email: email.trim() }),
      ...(human && { human }),
      ...(captcha && { captcha }),
    }
    const reply = await post<AuthReply>("/api/auth/register", request, idemKey)
    writeKey("vm_salt", salt)
    // The inviter is forgotten: the next person who registers here was not invited by the same one.
    writeKey("vm_ref", null)
    return { reply, identity: identity.priv }
  }
  onStage("Генерируем ключи…")
  return once([login, username, displayName, password, email, invitedBy], send, () => makeKeys(password))
}
