/*
 * Shows the settings row that issues an account recovery code. It loads whether a code exists,
 * asks for the password and posts the key made from it. The new code goes up through onCode and
 * comes back as the code prop, which swaps the row for the notice. The parent holds it so that it
 * can refuse to close while the code is on the screen.
 */
import type { RecoveryCodeReply, RecoveryCodeStatus } from "@contract/auth.ts"
import { useState } from "react"
import { parseServerTime } from "@/core/base/dates.ts"
import { raise } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api, authKeyFor } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { Row } from "@/core/ui/kit.ts"
import { RecoveryCodeNotice } from "../recovery-code-notice.tsx"
import { PasswordQuestion } from "./password-question.tsx"

/**
 * Also the result of a failed status request, so the row still appears and a code can be asked
 * for.
 */
const NO_CODE: RecoveryCodeStatus = { has_code: false }

/** With the year, but without the "г." that would end the sentence twice. */
const dateOf = (text: RecoveryCodeStatus["created_at"]) =>
  parseServerTime(text)
    ?.toLocaleDateString("ru-RU", { day: "numeric", month: "long", year: "numeric" })
    .replace(/\s*г\.$/, "")

/** Taller than the row that it replaces, it would end with its button below the edge. */
const reveal = (notice: HTMLElement | null) => notice?.scrollIntoView({ block: "nearest" })

interface Props {
  /** The new code, while it is on the screen. */
  code: string | null
  /**
   * Called with the new code after a successful issue, and with null when the notice is done with.
   */
  onCode: (code: string | null) => void
}

export function RecoveryCodeRow({ code, onCode }: Props) {
  const { data: status, setData: setStatus } = useLoad(
    () => api<RecoveryCodeStatus>("/api/auth/recovery-code").catch(() => NO_CODE),
    [],
  )
  const [asking, setAsking] = useState(false)
  const once = useOneEffect()
  // Renders nothing until the status is in. It stands after the hooks, which must run in the same
  // order on each render.
  if (!status) return null

  const issue = async (password: string) => {
    const body = { auth_key: await authKeyFor(password) }
    const { recovery_code, created_at } = await once("code", (idemKey) =>
      api<RecoveryCodeReply>("/api/auth/recovery-code", { method: "POST", body, idemKey }),
    ).catch((error) => {
      // An error that the server answered with keeps its own message. Any other failure leaves the
      // outcome unknown and gets the warning below, with the first error as its cause.
      if (isAnswered(error)) throw error
      // The old code may be worth nothing any more, and nobody has seen the new one.
      throw new Error("Ответ не пришёл, а старый код мог уже перестать работать. Выпустите код ещё раз", {
        cause: error,
      })
    })
    setAsking(false)
    // Taken from the reply, so the row has the new date when the notice closes, without another
    // request.
    setStatus({ has_code: true, created_at })
    onCode(recovery_code)
    raise("vm:recovery-code")
  }

  const { has_code: had, created_at } = status
  return (
    <>
      <h3 className="section-h">Код восстановления</h3>
      {code ? (
        <div ref={reveal}>
          <RecoveryCodeNotice code={code} doneLabel="Готово" onDone={() => onCode(null)} />
        </div>
      ) : (
        <div className="list">
          <Row
            icon="lock"
            title={had ? "Выпустить новый код" : "Получить код восстановления"}
            sub={
              had
                ? `Выпущен ${dateOf(created_at)}. Новый код заменит старый.`
                : "Не выпущен. Без него при потере всех устройств вход ждёт подтверждения."
            }
            onClick={() => setAsking(true)}
          />
        </div>
      )}
      {asking && (
        <PasswordQuestion
          title={had ? "Выпустить новый код?" : "Получить код восстановления?"}
          text={`${had ? "Старый код перестанет работать. " : ""}Введите пароль от аккаунта — без него код не выдаётся.`}
          confirmLabel="Выпустить"
          failure="Не удалось выпустить код"
          onConfirm={issue}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  )
}
