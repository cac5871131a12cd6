import { isNative, runtimePlatform } from "../base/platform.ts"

export { isAndroidNative, isIOS, isNative, isStandalone, runtimePlatform } from "../base/platform.ts"
export * from "./biometric.ts"
export {
  type CallAudioRoute,
  type CallSessionEvents,
  enterCallPip,
  hasCallSession,
  onCallSessionEvent,
  reforceSpeaker,
  setCallSpeaker,
  startCallSession,
  stopCallSession,
} from "./call-session.ts"
export { installIosEdgeBack } from "./edge-back.ts"
export * from "./human-check.ts"
export * from "./incoming-call.ts"
export * from "./ios-audio.ts"
export {
  clearChatNotifications,
  clearIosNotifications,
  type NotifyBridge,
  type NotifyLaunch,
  notifyBridge,
  retryIosNotificationClear,
} from "./notifications.ts"
export * from "./screen.ts"
export * from "./share.ts"

/** Ties the page to the phone shell; in any other host it does nothing. */
export async function initNative(): Promise<void> {
  if (!isNative) return
  document.documentElement.classList.add("native", `native-${runtimePlatform}`)
  try {
    const { startShell } = await import("../session/native-start.ts")
    await startShell()
  } catch (error) {
    console.warn("native init failed", error)
  }
}
