import { isAndroidNative } from "@/core/base/platform.ts"
import { ringIncomingCall } from "@/core/native/native.ts"
import { startRingtone } from "./tones.ts"

/** Rings for a call that comes in, on the phone too. Returns what silences the page. */
export function ring(call: Parameters<typeof ringIncomingCall>[0]): () => void {
  void ringIncomingCall(call)
  // There the phone's own ringer sounds.
  return isAndroidNative ? () => {} : startRingtone()
}

interface CallName {
  chat_id?: unknown
  call_id?: unknown
}

/** Whether a push means this call. Older ones name only the chat. */
export const isSameCall = (call: CallName, told: CallName): boolean =>
  call.call_id && told.call_id
    ? String(call.call_id) === String(told.call_id)
    : String(call.chat_id) === String(told.chat_id)
