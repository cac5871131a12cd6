import { useState } from "react"
import { digitsOnly } from "@/core/base/format.ts"
import { isDesktop, type ProxyConfig } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Segments, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import edit from "./edit-sheet.module.css"
import { type ProxyTest, proxyBackend } from "./proxy-backend.ts"
import css from "./settings.module.css"

export const PROXY_TYPES: readonly { key: ProxyConfig["type"]; label: string }[] = [
  { key: "socks5", label: "SOCKS5" },
  { key: "http", label: "HTTP" },
  { key: "https", label: "HTTPS" },
]

interface Props {
  /** The proxy in use. */
  current: ProxyConfig | null
  onSaved: (proxy: ProxyConfig | null) => void
  onClose: () => void
}

export function ProxyEditor({ current, onSaved, onClose }: Props) {
  const [form, setForm] = useState({
    type: current?.type ?? "socks5",
    host: current?.host ?? "",
    port: String(current?.port ?? ""),
  })
  const [result, setResult] = useState<ProxyTest | null>(null)
  const [running, setRunning] = useState<"test" | "save" | "off" | null>(null)
  const isMounted = useMounted()
  const toast = useToast()
  const change = (patch: Partial<typeof form>) => {
    setForm((old) => ({ ...old, ...patch }))
    setResult(null)
  }

  const done = (proxy: ProxyConfig | null, text: string) => {
    onSaved(proxy)
    toast(text, "success")
    if (isMounted()) onClose()
  }

  const [run, busy] = useAction(async (what: NonNullable<typeof running>) => {
    setRunning(what)
    if (what === "off") {
      await proxyBackend?.off()
      return done(null, "Прокси выключен")
    }
    setResult(null)
    const proxy: ProxyConfig = { type: form.type, host: form.host.toLowerCase(), port: Number(form.port) }
    const answer = await proxyBackend!.test(proxy)
    if (what === "test" || !answer.ok) return setResult(answer)
    const saved = await proxyBackend!.save(proxy)
    if (!saved.ok) throw new Error(saved.error)
    done(saved.proxy ?? proxy, "Прокси включён: приложение работает через него")
  })
  const label = (what: typeof running, text: string) => (busy && running === what ? <Spinner size={18} /> : text)
  const blocked = busy || !form.host || !form.port

  return (
    <Sheet open onClose={onClose} title="Прокси">
      <form className={edit.form} onSubmit={inPage(() => !blocked && void run("save"))}>
        <p className="hint">
          Сообщения, файлы и соединение звонков пойдут через этот прокси{isDesktop && ", обновления тоже"}. Сохраняется,
          только если сервер Vellomirk через него отвечает. Прокси с логином и паролем пока не поддерживается.
        </p>
        <Segments
          label="Тип прокси"
          choices={PROXY_TYPES}
          value={form.type}
          disabled={busy}
          onChange={(type) => change({ type })}
        />
        <Field label="Адрес">
          <input
            className="input"
            value={form.host}
            disabled={busy}
            maxLength={253}
            {...VERBATIM}
            placeholder="proxy.example.com или 203.0.113.5"
            onChange={({ target }) => change({ host: target.value.replace(/\s/g, "") })}
          />
        </Field>
        <Field label="Порт">
          <input
            className="input"
            value={form.port}
            disabled={busy}
            inputMode="numeric"
            autoComplete="off"
            placeholder={form.type === "socks5" ? "1080" : "8080"}
            onChange={({ target }) => change({ port: digitsOnly(target.value).slice(0, 5) })}
          />
        </Field>
        {result?.ok && <p className={css.done}>Сервер отвечает через прокси за {result.ms} мс</p>}
        {result && !result.ok && (
          <p className="error" role="alert">
            {result.error || "Через этот прокси сервер Vellomirk не отвечает. Проверьте адрес, порт и тип"}
          </p>
        )}
        <div className={css.pair}>
          <button type="button" className="btn ghost" disabled={blocked} onClick={() => void run("test")}>
            {label("test", "Проверить")}
          </button>
          <button type="submit" className="btn primary" disabled={blocked}>
            {label("save", "Сохранить")}
          </button>
        </div>
        {current && (
          <button type="button" className="btn danger block" disabled={busy} onClick={() => void run("off")}>
            {label("off", "Выключить прокси")}
          </button>
        )}
      </form>
    </Sheet>
  )
}
