/*
 * Shows the switch that makes a sign-in on a new device wait for approval. The server's state
 * drives the row, and both directions post to the same path and take the reply as the new state.
 * Switching on is immediate but needs a recovery code, while switching off first asks for the
 * password.
 */
import type { LoginApprovalState } from "@contract/auth.ts"
import { useEffect, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api, authKeyFor } from "@/core/net/api.ts"
import { Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { PasswordQuestion } from "./password-question.tsx"

const PATH = "/api/me/login-approval"

export function LoginApprovalRow() {
  const {
    data: state,
    reload,
    setData: setState,
  } = useLoad(() => api<LoginApprovalState>(PATH), [], {
    // A sign-in that waits for approval means that another device has switched it on.
    on: ["login:pending"],
  })
  const [asking, setAsking] = useState(false)
  const toast = useToast()
  // A recovery code event can change has_code, which decides whether the switch may be turned on,
  // so the state is fetched again.
  useEffect(() => listen("vm:recovery-code", () => void reload()), [reload])

  // The switch moves only when the server's reply is stored. An error is thrown on after the
  // reload is started, so the callers skip their success steps.
  const change = async (body: { on: boolean; auth_key?: string }) => {
    try {
      setState(await api<LoginApprovalState>(PATH, { method: "POST", body }))
    } catch (error) {
      // The answer may be lost and the change made all the same.
      void reload()
      throw error
    }
  }
  const [switchOn, busy] = useAction(async () => {
    await change({ on: true })
    toast("Теперь новый вход ждёт вашего «Разрешить»", "success")
  })
  // The body carries a key derived from the password, not the password itself. If deriving or
  // posting fails, the question stays open, because setAsking is never reached.
  const switchOff = async (password: string) => {
    await change({ on: false, auth_key: await authKeyFor(password) })
    setAsking(false)
    toast("Подтверждение входа выключено")
  }

  if (!state || state.team) return null
  const { on, has_code: hasCode } = state
  // The later conditions win. With `on` true and no recovery code the text still says that
  // approval is on, and the switch stays usable for turning it off; only off without a code
  // disables it.
  let sub = "Сначала получите код восстановления выше — без него при потере телефона войти не получится"
  if (hasCode) sub = "Кто узнал пароль, без вашего «Разрешить» не войдёт"
  if (on)
    sub = "Включено: новое устройство ждёт «Разрешить» на одном из ваших. Потеряли все — войдите с кодом восстановления"
  return (
    <>
      <h3 className="section-h">Подтверждение входа</h3>
      <div className="list">
        <Row
          icon="shield"
          title="Подтверждать вход на новом устройстве"
          sub={sub}
          right={
            <Toggle
              checked={on}
              disabled={busy || (!on && !hasCode)}
              onChange={(next) => (next ? void switchOn() : setAsking(true))}
            />
          }
        />
      </div>
      {asking && (
        <PasswordQuestion
          title="Выключить подтверждение входа?"
          text="Тогда для входа снова хватит одного пароля. Введите пароль от аккаунта."
          confirmLabel="Выключить"
          danger
          failure="Не удалось выключить"
          onConfirm={switchOff}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  )
}
