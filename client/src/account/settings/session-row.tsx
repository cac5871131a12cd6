/*
 * Draws one signed-in device as a row, with a button to end its session only when onTerminate is
 * given; the list of sessions leaves that out for the device in use.
 */
import type { SessionInfo } from "@contract/auth.ts"
import { formatLastSeen, parseServerTime } from "@/core/base/dates.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { IconBtn, Row } from "@/core/ui/kit.ts"
import css from "./settings.module.css"

/**
 * Platforms that are not listed get the globe.
 */
const PLATFORM_ICONS: Record<string, IconName> = { android: "android", ios: "apple" }

interface Props {
  session: SessionInfo
  onTerminate?: () => void
}

export function SessionRow({ session, onTerminate }: Props) {
  const { current, device, platform, last_seen_at, created_at, ip } = session
  const signedIn = parseServerTime(created_at)?.toLocaleDateString("ru-RU", { day: "numeric", month: "short" })
  // Missing pieces are falsy and dropped before joining, so the current session without a readable
  // sign-in time and an IP shows just "сейчас".
  const parts = [
    current ? "сейчас" : formatLastSeen(last_seen_at).replace("был(а) ", ""),
    signedIn && `вход ${signedIn}`,
    ip && `IP\u00a0${ip}`,
  ]
  return (
    <Row
      icon={PLATFORM_ICONS[platform] ?? "globe"}
      title={
        <span className={css.titled}>
          {device}
          {current && <span className="chip green">это устройство</span>}
        </span>
      }
      sub={parts.filter(Boolean).join(" · ")}
      right={
        onTerminate && (
          <IconBtn
            name="close"
            size={18}
            danger
            title="Завершить сеанс"
            onClick={(event) => {
              // Keeps the click from also reaching handlers on the elements around the button.
              event.stopPropagation()
              onTerminate()
            }}
          />
        )
      }
    />
  )
}
