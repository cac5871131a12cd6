/*
 * Gathers the rows for notifications and calls, and shows only those that the platform supports.
 * The first row depends on where the app runs; the call screen and noise suppression rows appear
 * only if their support is present. The privacy object comes from the caller and is handed to the
 * last two rows, so both work on the same one.
 */
import { noiseSuppressionSupported } from "@/calls/shared/noise-suppression.ts"
import { isDesktop, isNative, runtimePlatform } from "@/core/base/platform.ts"
import { raise } from "@/core/base/window-events.ts"
import { callKit } from "@/core/notifications/callkit.ts"
import { Chevron, Row } from "@/core/ui/kit.ts"
import { CallKitRow, NoiseSuppressionRow } from "@/screens.ts"
import { NotifyTextRow, QuietHoursRow } from "@/social/shared/privacy/notification-rows.tsx"
import type { Privacy } from "@/social/shared/privacy/use-privacy.ts"

/**
 * Worked out once on load, as the platform doesn't change while the app runs.
 */
const iosShell = isNative && runtimePlatform === "ios"

export function NotificationsSection({ privacy }: { privacy: Privacy }) {
  return (
    <>
      <h2 className="section-h">Уведомления и звонки</h2>
      <div className="list">
        <HostRow />
        {callKit && <CallKitRow />}
        {noiseSuppressionSupported() && <NoiseSuppressionRow />}
        <NotifyTextRow privacy={privacy} />
        <QuietHoursRow privacy={privacy} />
      </div>
    </>
  )
}

/** How messages and calls reach the person while the app is closed depends on where it runs. */
function HostRow() {
  // This row has no click handler: it only tells where the system's own switch is.
  if (isDesktop) {
    return (
      <Row
        icon="bell"
        title="Уведомления Windows"
        sub="Приходят, пока Vellomirk открыт или свёрнут в трей (значок у часов). Выключить звук — в «Параметры → Уведомления»"
      />
    )
  }
  // The app-settings: scheme makes iOS open this app's page in Settings.
  if (iosShell) {
    return (
      <Row
        icon="bell"
        title="Уведомления"
        sub="Сообщения и звонки приходят уведомлением. Включить или выключить — в Настройках iPhone"
        right={<Chevron />}
        onClick={() => window.open("app-settings:")}
      />
    )
  }
  // What remains is a native shell other than the iOS one, or a browser. The texts differ, but
  // both only raise an event here and leave the setup to its listener.
  return (
    <Row
      icon={isNative ? "phone" : "bell"}
      title={isNative ? "Звонки на весь экран" : "Уведомления"}
      sub={
        isNative
          ? "Входящий звонок открывается сразу, даже на заблокированном экране"
          : "Сообщения и звонки, когда вкладка закрыта"
      }
      right={<Chevron />}
      onClick={() => raise("vm:notify-setup")}
    />
  )
}
