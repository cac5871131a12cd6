import { useState } from "react"
import type { ProxyConfig } from "@/core/base/platform.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { Chevron, Row } from "@/core/ui/kit.ts"
import { proxyBackend } from "./proxy-backend.ts"
import { PROXY_TYPES, ProxyEditor } from "./proxy-editor.tsx"

const describe = ({ type, host, port }: ProxyConfig) =>
  `${PROXY_TYPES.find(({ key }) => key === type)?.label ?? type} · ${host}:${port}`

/** To be drawn only with a back-end. */
export function ProxyRow() {
  const { data: proxy = null, setData: setProxy } = useLoad(async () => (await proxyBackend?.get()) ?? null, [])
  const [open, setOpen] = useState(false)
  return (
    <>
      <Row
        icon="globe"
        title="Прокси"
        sub={proxy ? describe(proxy) : "Выключен. Для сети, где Vellomirk заблокирован"}
        right={<Chevron />}
        onClick={() => setOpen(true)}
      />
      {open && <ProxyEditor current={proxy} onSaved={setProxy} onClose={() => setOpen(false)} />}
    </>
  )
}
