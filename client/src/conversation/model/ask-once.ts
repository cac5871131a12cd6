import { readKey, writeKey } from "@/core/base/storage.ts"
import { askConfirm } from "@/core/ui/kit.ts"

/** Asks before words leave the device readable, until the person has agreed once. */
export async function askOnce(
  what: "translate" | "v2t" | "sum",
  question: Parameters<typeof askConfirm>[0],
): Promise<boolean> {
  // The next account on this device is asked anew: the wipe deletes these keys.
  const key = `vm_${what}_ok`
  if (readKey(key) === "1") return true
  const agreed = await askConfirm(question)
  if (agreed) writeKey(key, "1")
  return agreed
}
