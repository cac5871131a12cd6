import type { UsernameInfo } from "@contract/auth.ts"
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { parseServerTime } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Field, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { cleanUsername, USERNAME_RE } from "../entry/register-rules.ts"
import { EditSheet } from "./edit-sheet.tsx"

export function UsernameSheet({ onClose }: { onClose: () => void }) {
  const { current, setUser } = useApp(({ user, setUser }) => ({ current: user.username, setUser }))
  const [text, setText] = useState(current)
  // Without an answer the person may try: the service knows whether it is too early.
  const { data: info } = useLoad(() => api<UsernameInfo>("/api/me/username"), [])
  const toast = useToast()
  const username = cleanUsername(text)
  const next = parseServerTime(info?.next_change_at)
  // With no answer, or no date in it, next is null and nothing is locked. The clock is read at
  // render, so a lock that runs out while the sheet is open lifts only with the next render.
  const locked = next !== null && next.getTime() > Date.now()

  const save = async () => {
    const { user } = await api<{ user: User }>("/api/me/username", { method: "PATCH", body: { username } })
    // The reply is laid over the user in the store, so fields that it lacks keep their values.
    setUser((old) => ({ ...old, ...user }))
    // Shows the name as the server returned it, not as it was typed.
    toast(`Теперь вы @${user.username}. Старые ссылки ведут сюда`, "success")
  }
  return (
    <EditSheet
      title="Публичное @имя"
      blocked={locked || !USERNAME_RE.test(username) || username === current}
      onSave={save}
      onClose={onClose}
    >
      <p className="hint">
        По @имени вас находят и пишут вам. Старое имя останется за вами: ссылки и упоминания с ним будут вести на новое,
        занять его никто не сможет. Менять можно раз в {info?.every_days ?? 14} дней.
      </p>
      {locked && (
        <p className="notice">
          Следующая смена — {next.toLocaleDateString("ru-RU", { day: "numeric", month: "long" })}
        </p>
      )}
      <Field label="@имя" hint="Латиница, цифры и _ — от 3 до 32 символов">
        <input
          className="input"
          value={text}
          maxLength={33}
          disabled={locked}
          {...VERBATIM}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
    </EditSheet>
  )
}
