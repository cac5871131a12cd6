/*
 * Shows the app's version in the settings and leads to a newer one. A single row does both: with
 * an update known it opens the update sheet, otherwise it starts a check, which ends in the sheet
 * or in a toast. The rows for autostart and the proxy appear below it where the platform offers
 * them.
 */
import { useState } from "react"
import { CLIENT_VERSION } from "@/core/base/config.ts"
import { desktopBridge } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { Chevron, Row, Spinner, Toggle, useToast } from "@/core/ui/kit.ts"
import { checkForUpdate } from "@/shell/shared/updates/check-for-update.ts"
import { type UpdateInfo, useAppUpdate } from "@/shell/shared/updates/update-info.ts"
import { UpdateSheet } from "@/shell/shared/updates/update-sheet.tsx"
import { hasProxyBackend } from "./proxy-backend.ts"
import { ProxyRow } from "./proxy-row.tsx"

/**
 * The order matters: a web update wins over the rest, and `state` and `percent` count for a
 * desktop update alone. A share of 41.6 reads as 42%, a missing one as 0%.
 */
function stateOf(update: UpdateInfo): string {
  if (update.web) return "Уже скачана — применится за секунду"
  if (!update.desktop) return "Скачается и установится прямо из приложения"
  return update.state === "ready"
    ? "Уже скачана — перезапуск за несколько секунд"
    : `Скачивается… ${Math.round(update.percent ?? 0)}%`
}

/** The version of this client, and the way to a newer one. */
export function AppVersionRow() {
  const update = useAppUpdate()
  const [open, setOpen] = useState(false)
  const toast = useToast()
  // Setting `open` isn't enough by itself: the sheet also needs the update from `useAppUpdate`,
  // and shows once both are there.
  const [check, checking] = useAction(async () => {
    if (await checkForUpdate()) setOpen(true)
    else toast(`У вас последняя версия ${CLIENT_VERSION}`, "success")
  })

  return (
    <>
      <h2 className="section-h">Приложение</h2>
      <div className="list">
        <Row
          icon={update ? "download" : "refresh"}
          title={update ? `Обновить до ${update.name || "новой версии"}` : "Проверить обновления"}
          sub={update ? stateOf(update) : `Установлена версия ${CLIENT_VERSION}`}
          right={checking ? <Spinner size={18} /> : update ? <span className="chip green">новая</span> : <Chevron />}
          onClick={() => (update ? setOpen(true) : void check())}
        />
        <AutostartRow />
        {hasProxyBackend && <ProxyRow />}
      </div>
      {open && update && <UpdateSheet update={update} onClose={() => setOpen(false)} />}
    </>
  )
}

function AutostartRow() {
  const { data: on, setData } = useLoad(async () => (await desktopBridge?.info?.())?.autostart, [])
  // The shell tells what became of it.
  const [change] = useAction(async (next: boolean) => setData(await desktopBridge?.setAutostart?.(next)))
  // Undefined means that the setting is still loading or that no desktop shell tells it. False is
  // a real answer, "off", and must keep the row, so a plain test for falsiness would hide the
  // switch.
  if (on === undefined) return null
  return (
    <Row
      icon="windows"
      title="Запускать вместе с Windows"
      sub="Приложение тихо стартует в трее — сообщения и звонки приходят сразу"
      right={<Toggle checked={on} onChange={(next) => void change(next)} />}
    />
  )
}
