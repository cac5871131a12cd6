import type { PushData } from "@contract/push.ts"
import { APP_SKIN } from "../base/config.ts"
import { runtimePlatform } from "../base/platform.ts"
import { raise } from "../base/window-events.ts"
import { endCallRing } from "../native/incoming-call.ts"
import { notifyBridge, pushPlugin, retryIosNotificationClear } from "../native/notifications.ts"
import { hear, tell } from "../native/plugin.ts"
import { getBase } from "../net/mirrors.ts"
import { initCallKit } from "./callkit.ts"
import { openNotified } from "./open-notified.ts"
import { sendPushToken } from "./push.ts"

const channel = (id: string, name: string, description: string, importance: number, sound: object) => ({
  id,
  name,
  description,
  importance,
  visibility: 1,
  ...sound,
})

/** A disguised app must not name messages and calls in the system's settings. */
const PUSH_CHANNELS = APP_SKIN
  ? [
      channel("messages", "Уведомления", "Новые уведомления", 4, { sound: "default" }),
      channel("messages_silent", "Уведомления без звука", "Без звука", 2, { vibration: false }),
      channel("calls", "Важные уведомления", "Срочные", 5, { vibration: true, sound: "default" }),
    ]
  : [
      channel("messages", "Сообщения", "Новые сообщения и уведомления", 4, { sound: "default" }),
      channel("messages_silent", "Сообщения без звука", "Отправлены «без звука»", 2, { vibration: false }),
      channel("calls", "Звонки", "Входящие звонки", 5, { vibration: true, sound: "default" }),
    ]

async function register(token: string): Promise<void> {
  const bridge = notifyBridge()
  const sent = sendPushToken({
    token,
    platform: runtimePlatform,
    ...(APP_SKIN && { skin: APP_SKIN }),
    ...(bridge && { caps: ["nmsg"] }),
  })
  void retryIosNotificationClear()
  await tell(async () => {
    const { action_key: key } = await sent
    if (key) await bridge?.setup({ key, base: getBase() || location.origin })
  })
}

let listening = false

/** Once for the life of the page: a second sign-in must not send the token or open a tapped chat twice. */
function listenToPush(): void {
  if (listening) return
  listening = true
  const push = pushPlugin()
  hear(push, "pushNotificationReceived", ({ data }: { data?: PushData }) => {
    if (data?.type !== "call_end") return
    if (raise("vm:call-end-push", { ...data })) void endCallRing(data.chat_id, data.call_id)
  })
  hear(push, "registration", ({ value }: { value: string }) => void register(value))
  hear(push, "registrationError", (error) => console.warn("[push] registration", error))
  hear(push, "pushNotificationActionPerformed", ({ notification }: { notification?: { data?: PushData } }) => {
    void openNotified(notification?.data ?? {})
  })
}

export async function startNativePush(): Promise<void> {
  // Calls ring on the locked phone even where notifications were refused.
  void initCallKit()
  const push = pushPlugin()
  if (!push) return
  listenToPush()
  let { receive } = await push.checkPermissions()
  if (receive !== "granted") receive = (await push.requestPermissions()).receive
  if (receive !== "granted") return

  for (const channel of PUSH_CHANNELS) await tell(() => push.createChannel(channel))
  await push.register()
}
