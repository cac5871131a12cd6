import type { QrPollReply, QrStartReply } from "@contract/auth.ts"
import { sleep } from "@/core/base/async.ts"
import { base64url, checkDigits, newKeyPair, unsealFrom } from "@/core/base/crypto.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { getShareBase } from "@/core/net/mirrors.ts"
import { deviceLabel } from "@/core/net/session.ts"
import { encodeQr, qrSvgPath } from "@/core/ui/qr.ts"

export const EXPIRED = "Код устарел — обновите его"
export const DENIED = "Вход отклонён на телефоне"

type Approval = Extract<QrPollReply, { status: "approved" }>
export type Offer = Awaited<ReturnType<typeof makeOffer>>

/** Asks for a sign-in that a phone can allow. The key opens what the phone sends, and never leaves this memory. */
export async function makeOffer() {
  const { priv, pub: pubBytes } = newKeyPair()
  const pub = base64url.enc(pubBytes)
  const started = Date.now()
  const { code, secret, expires_in } = await api<QrStartReply>("/api/qr/start", {
    method: "POST",
    auth: false,
    body: { pub, device: deviceLabel() },
  })
  const base = (getShareBase() || location.origin).replace(/\/+$/, "")
  const symbol = encodeQr(`${base}/qr#c=${code}&k=${pub}`)
  return {
    code,
    secret,
    priv,
    digits: checkDigits(pub),
    until: started + expires_in * 1000,
    /** Modules along a side, with the margin. */
    size: symbol.size + 8,
    path: qrSvgPath(symbol, 4),
  }
}

interface Wait {
  signal: AbortSignal
  /** The phone has opened the request. */
  onSeen: () => void
}

/** Waits until the phone allows it. A lost connection doesn't end the wait. */
export async function waitForPhone({ code, secret, until }: Offer, { signal, onSeen }: Wait): Promise<Approval> {
  const ask = () =>
    api<QrPollReply>(`/api/qr/${code}/poll`, { method: "POST", auth: false, body: { secret }, signal }).catch(
      (error: ApiError) => {
        if (error.status === 410) throw new Error(EXPIRED)
        if (error.status || signal.aborted) throw error
        return null
      },
    )
  for (;;) {
    await sleep(2000, signal)
    // Allowed in the last second, it is found all the same.
    const isLast = Date.now() > until
    const answer = await ask()
    if (answer?.status === "approved") return answer
    if (answer?.status === "denied") throw new Error(DENIED)
    if (isLast) throw new Error(EXPIRED)
    if (answer?.seen) onSeen()
  }
}

/** The account's private key, which the phone has sealed for this computer. */
export function openIdentity({ priv }: Offer, { sealed, user }: Approval): Uint8Array {
  try {
    return unsealFrom(priv, user.identity_pub ?? "", sealed)
  } catch (cause) {
    throw new Error("Ключ с телефона не открылся — попробуйте ещё раз", { cause })
  }
}
