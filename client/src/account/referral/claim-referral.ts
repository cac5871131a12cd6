import type { ReferralClaimReply } from "@contract/referral.ts"
import { screenKey } from "@/core/base/screen-key.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { api } from "@/core/net/api.ts"
import { readApkInviter } from "./apk-inviter.ts"

/**
 * Who invited the person to a freshly installed app, which has none of the browser's memory. One answer of the service
 * is enough for each installation.
 */
export async function claimReferral(): Promise<string | null> {
  const known = readKey("vm_ref")
  if (known || readKey("vm_ref_checked") === "1") return known || null
  let name = await readApkInviter()
  if (!name) {
    const path = `/api/ref/claim?s=${encodeURIComponent(screenKey())}`
    const answer = await api<ReferralClaimReply>(path, { auth: false }).catch(() => null)
    if (!answer) return null
    name = answer.ref ?? null
  }
  if (name) writeKey("vm_ref", name)
  writeKey("vm_ref_checked", "1")
  return name
}
