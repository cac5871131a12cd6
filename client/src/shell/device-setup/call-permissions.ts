import type { CallSetupStatus } from "@/core/native/native.ts"

/** What a call on the whole screen needs, in the order in which it is asked for. `key`: the system's settings page. */
export const PERMISSION_CHECKS = [
  {
    key: "runtime",
    isOk: (status: CallSetupStatus) => status.camera && status.mic,
    icon: "video",
    title: "Камера и микрофон",
    sub: "Для звонков и голосовых",
  },
  {
    key: "notifications",
    isOk: (status: CallSetupStatus) => status.notifications,
    icon: "bell",
    title: "Уведомления",
    sub: "Сообщения и входящие звонки",
  },
  {
    key: "fullscreen",
    isOk: (status: CallSetupStatus) => status.fullscreen,
    icon: "phone",
    title: "Полноэкранные уведомления",
    sub: "Звонок на заблокированном экране",
  },
  {
    key: "overlay",
    isOk: (status: CallSetupStatus) => status.overlay,
    icon: "info",
    title: "Поверх других приложений",
    sub: "Звонок на весь экран, когда телефон разблокирован",
  },
] as const

/** Where there is nothing to allow, nothing is missing. */
export const allPermissionsOk = (status: CallSetupStatus | null) =>
  !status || PERMISSION_CHECKS.every(({ isOk }) => isOk(status))
