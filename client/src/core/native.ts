/*
 * Gathers the wrappers around the phone's plugins and the platform checks behind one import path,
 * and starts the shell. The wrappers can be imported in any host, while initNative has to be
 * called once the document exists, as it puts classes on the root element.
 */
import { isNative, runtimePlatform } from "./platform.ts"

export * from "./native/biometric.ts"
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
} from "./native/call-session.ts"
export { installIosEdgeBack } from "./native/edge-back.ts"
export * from "./native/human-check.ts"
export * from "./native/incoming-call.ts"
export * from "./native/ios-audio.ts"
export {
  clearChatNotifications,
  clearIosNotifications,
  type NotifyBridge,
  type NotifyLaunch,
  notifyBridge,
  retryIosNotificationClear,
} from "./native/notifications.ts"
export * from "./native/screen.ts"
export * from "./native/share.ts"
export { isAndroidNative, isIOS, isNative, isStandalone, runtimePlatform } from "./platform.ts"

/** Ties the page to the phone shell; in any other host it does nothing. */
export async function initNative(): Promise<void> {
  if (!isNative) return
  document.documentElement.classList.add("native", `native-${runtimePlatform}`)
  try {
    // Loaded on demand, so that a plain browser doesn't fetch the start code through this
    // function.
    const { startShell } = await import("./native/start.ts")
    await startShell()
  } catch (error) {
    // A failed start is logged and not thrown: a caller that awaits this goes on without the
    // shell.
    console.warn("native init failed", error)
  }
}
