/*
 * Offers the app under two other names and icons. One request on mount tells which builds are
 * published, and a tap asks the server for a download link to the chosen skin and opens it. The
 * list of skins is fixed here; the server's answer changes only a row's subtitle.
 */
import type { AppDisguise, DisguisedAppLinkReply, DisguisedAppsReply } from "@contract/premium.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { openOnArrival } from "@/core/links/link-safety.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { Icon, Row } from "@/core/ui/kit.ts"

/**
 * `as const` keeps each skin a literal type, so it can be passed as an AppDisguise and used to
 * look up its availability.
 */
const APPS = [
  {
    skin: "calculator",
    icon: "mask",
    title: "Скачать «Калькулятор»",
    sub: "Отдельное приложение: иконка и название калькулятора, внутри — Vellomirk после PIN",
  },
  {
    skin: "notes",
    icon: "notes",
    title: "Скачать «Заметки»",
    sub: "Отдельное приложение: иконка и название заметок, внутри — Vellomirk после PIN",
  },
] as const

export function DisguisedApps() {
  // Only an explicit false marks a build as not published. While the reply is loading, or if it
  // lacks the skin, the usual subtitle stays.
  const { data } = useLoad(() => api<DisguisedAppsReply>("/api/vlm/premium/apk"), [])
  const [download] = useAction(async (skin: AppDisguise) => {
    const { url } = await api<DisguisedAppLinkReply>(`/api/vlm/premium/apk-link?skin=${skin}`)
    // The reply's url is appended to a base, so it has to be a path. An empty base falls back to
    // the page's own origin.
    await openOnArrival((getBase() || location.origin) + url)
  })
  return (
    <>
      <h2 className="section-h">Замаскированное приложение</h2>
      <div className="list">
        {APPS.map(({ skin, icon, title, sub }) => (
          <Row
            key={skin}
            icon={icon}
            title={title}
            sub={data?.skins?.[skin] === false ? "Файл ещё не выложен" : sub}
            right={<Icon name="download" size={18} />}
            onClick={() => void download(skin)}
          />
        ))}
      </div>
      <p className="hint">
        Установка «Калькулятора» или «Заметок» заменяет текущее приложение Vellomirk (тот же пакет, те же ключи и
        аккаунт). На телефоне остаётся одно приложение — с новой иконкой. Чтобы вернуть обычный вид, скачайте обычный
        APK — он так же встанет поверх.
      </p>
    </>
  )
}
