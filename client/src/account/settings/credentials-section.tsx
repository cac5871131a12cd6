/*
 * Lists what the person signs in with and is found by, and opens a sheet to change each. The
 * server says whether the login still equals the public handle, and that answer decides the
 * wording and the red chip of the first row. The login sheet is built here on EditSheet, which
 * runs the save and closes afterwards; the other two sheets come ready-made and just get a way to
 * close.
 */
import type { MeReply } from "@contract/auth.ts"
import { useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Chevron, Field, Row, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { PasswordChangeSheet, UsernameSheet } from "@/screens.ts"
import { EditSheet } from "./edit-sheet.tsx"

/** What the account is entered and found by. */
export function CredentialsSection() {
  const username = useApp((app) => app.user.username)
  // `known` is false until the reply arrives, so the warning appears only after the server has
  // said that the login equals the handle. The setter lets a successful change clear it without
  // another request.
  const { data: known = false, setData: setKnown } = useLoad(
    async () => (await api<MeReply>("/api/me")).login_same_as_handle,
    [],
  )
  // One value for three sheets, so two can't be open at once; null means none.
  const [open, setOpen] = useState<"login" | "username" | "password" | null>(null)
  const close = () => setOpen(null)

  return (
    <>
      <h2 className="section-h">Вход</h2>
      <div className="list">
        <Row
          icon="key"
          title="Логин для входа"
          sub={
            known
              ? "Совпадает с вашим @именем — его знают все. Смените, чтобы пароль нельзя было подбирать"
              : "Секретный. Отличается от публичного @имени"
          }
          right={known ? <span className="chip red">сменить</span> : <Chevron />}
          onClick={() => setOpen("login")}
        />
        <Row
          icon="at"
          title="Публичное @имя"
          sub={`@${username} · по нему вас находят, старые ссылки ведут на новое`}
          right={<Chevron />}
          onClick={() => setOpen("username")}
        />
        <Row
          icon="lock"
          title="Сменить пароль"
          sub="Ключ шифрования перешифруется на этом устройстве"
          right={<Chevron />}
          onClick={() => setOpen("password")}
        />
      </div>
      {open === "login" && <LoginSheet username={username} onClose={close} onSaved={() => setKnown(false)} />}
      {open === "username" && <UsernameSheet onClose={close} />}
      {open === "password" && <PasswordChangeSheet onClose={close} />}
    </>
  )
}

interface LoginSheetProps {
  username: string
  onClose: () => void
  onSaved: () => void
}

function LoginSheet({ username, onClose, onSaved }: LoginSheetProps) {
  const [text, setText] = useState("")
  const toast = useToast()
  // The trimmed, lowercased form is the one that is checked and sent, while the input keeps what
  // was typed: " Anna_1 " goes out as "anna_1".
  const login = text.trim().toLowerCase()
  // A failed request throws before onSaved and the toast, so the row keeps its warning and
  // EditSheet doesn't close. On success EditSheet does the closing, so this function must not.
  const save = async () => {
    await api("/api/me/login", { method: "POST", body: { login } })
    onSaved()
    toast("Логин для входа изменён", "success")
  }
  // Saving is blocked unless the login has 3 to 32 of the permitted characters and differs from
  // the username: "ab" is too short, and the handle itself would leave the login known to
  // everybody.
  return (
    <EditSheet
      title="Логин для входа"
      blocked={!/^[a-z0-9_.-]{3,32}$/.test(login) || login === username}
      onSave={save}
      onClose={onClose}
    >
      <p className="hint">
        Логин нужен только чтобы войти, и его никто не видит. Публичное @имя (<b>@{username}</b>) остаётся прежним — по
        нему вас находят друзья. Логин должен отличаться от @имени.
      </p>
      <Field label="Новый логин" hint="3–32 символа: латиница, цифры, _ . -">
        <input
          className="input"
          value={text}
          maxLength={32}
          {...VERBATIM}
          onChange={({ target }) => setText(target.value)}
          // biome-ignore lint/a11y/noAutofocus: the sheet was opened to type here
          autoFocus
        />
      </Field>
    </EditSheet>
  )
}
