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
