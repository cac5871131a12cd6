import { useEffect } from "react"
import { useStore } from "zustand"
import { openOnArrival } from "@/core/links/link-safety.ts"
import { safeBotUrl } from "@/core/links/links.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { askConfirm, useToast } from "@/core/ui/kit.ts"
import { AdultCamCheck, WebAppHost } from "@/screens.ts"
import { useChat, useOpenScreen } from "../../model/open-screen.ts"

/** What a bot opens above the chat. */
export function BotLayer() {
  const app = useAppStore()
  const toast = useToast()
  const { tools } = useOpenScreen()
  const { peer, name } = useChat((chat) => chat)
  const webApp = useStore(tools, (state) => state.webApp)
  const cameraCheck = useStore(tools, (state) => state.cameraCheck)

  useEffect(
    () =>
      app.getState().on("bot:toast", async ({ text, alert, url }) => {
        const link = url && safeBotUrl(url)
        // A refused alert opens nothing either.
        if (alert && !(await askConfirm({ text, confirmLabel: "Понятно", alert: !link, isUnasked: true }))) return
        if (!alert && text) toast(text, "info")
        if (link) await openOnArrival(link)
      }),
    [app, toast],
  )

  return (
    <>
      {webApp && peer && (
        <WebAppHost
          bot={{ user_id: peer.id, name }}
          url={webApp.url}
          title={webApp.title}
          // A late answer of this page must not close the next one.
          onClose={() => tools.setState((now) => (now.webApp === webApp ? { webApp: null } : now))}
        />
      )}
      {cameraCheck && (
        <AdultCamCheck
          key={cameraCheck}
          channelId={cameraCheck}
          onClose={() => tools.setState({ cameraCheck: null })}
        />
      )}
    </>
  )
}
