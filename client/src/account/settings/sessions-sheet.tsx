/*
 * Lists the account's signed-in devices in a sheet and ends other sessions, one at a time or all
 * at once. Both ways of ending run through changeList, where the server's reply is the new list,
 * so success needs no second load. Each list passes through counted, which tells the parent how
 * many devices there are. The recovery code is held in the outer component, because it decides
 * whether the sheet may close.
 */
import type { SessionInfo, SessionsReply } from "@contract/auth.ts"
import { type ReactNode, useCallback, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { LoginApprovalRow } from "./login-approval-row.tsx"
import { RecoveryCodeRow } from "./recovery-code-row.tsx"
import { SessionRow } from "./session-row.tsx"
import css from "./sessions-sheet.module.css"

interface Props {
  onClose: () => void
  /** Told how many devices are signed in, after each load and change. */
  onCount?: (count: number) => void
}

export function SessionsSheet({ onClose, onCount }: Props) {
  const [code, setCode] = useState<string | null>(null)
  return (
    // A stray press beside the sheet must not take away a code that is shown only once.
    <Sheet open tall title="Устройства" onClose={code === null ? onClose : undefined}>
      <Sessions onCount={onCount}>
        <RecoveryCodeRow code={code} onCode={setCode} />
        <LoginApprovalRow />
      </Sessions>
    </Sheet>
  )
}

/** The children follow once the list is there. */
function Sessions({ onCount, children }: Pick<Props, "onCount"> & { children: ReactNode }) {
  const toast = useToast()
  // Returns the reply untouched, so it can sit in line with a request. It keeps its identity while
  // onCount stays the same; useLoad has it as a dependency, so an onCount made anew on each render
  // would make that dependency change each time.
  const counted = useCallback(
    (reply: SessionsReply) => {
      onCount?.(reply.sessions.length)
      return reply
    },
    [onCount],
  )
  const { data, error, reload, take } = useLoad(
    async () => counted(await api<SessionsReply>("/api/sessions")),
    [counted],
    { on: ["session:new", "login:decided"] },
  )

  // Ends sessions and shows the list that the server sends back. On failure it starts a reload and
  // throws the error on, so the caller doesn't reach its success toast.
  const changeList = async (path: string, method: string) => {
    try {
      const next = await api<SessionsReply>(path, { method })
      await take(next, counted(next))
    } catch (error) {
      // The answer may be lost and the session ended all the same.
      void reload()
      throw error
    }
  }
  const [end, ending] = useAction(async ({ id, device }: SessionInfo) => {
    const sure = await askConfirm({
      title: "Завершить сеанс?",
      text: `${device} выйдет из аккаунта.`,
      confirmLabel: "Завершить",
      danger: true,
    })
    // A refusal ends the action here, before any request.
    if (!sure) return
    await changeList(`/api/sessions/${id}`, "DELETE")
    toast("Сеанс завершён", "success")
  })
  const [endOthers, endingOthers] = useAction(async () => {
    const sure = await askConfirm({
      title: "Завершить все другие сеансы?",
      text: "Все устройства, кроме этого, выйдут из аккаунта.",
      confirmLabel: "Завершить",
      danger: true,
    })
    if (!sure) return
    await changeList("/api/sessions/logout-others", "POST")
    toast("Все другие сеансы завершены", "success")
  })

  if (!data) return <Waiting error={error} onRetry={reload} />
  // Undefined if no session is marked as current; the section for this device is then left out.
  // Its row gets no onTerminate, so this list offers no way to end the session in use.
  const own = data.sessions.find(({ current }) => current)
  const others = data.sessions.filter(({ current }) => !current)
  // Counts the other devices only: with three sessions, one of them current, onCount gets 3 while
  // the heading shows 2.
  const n = others.length
  return (
    <div className={css.sessions} aria-busy={ending || endingOthers}>
      {own && (
        <>
          <h3 className="section-h">Это устройство</h3>
          <div className="list">
            <SessionRow session={own} />
          </div>
        </>
      )}
      {n > 0 && (
        <div className="list">
          <Row
            icon="logout"
            danger
            title="Завершить все другие сеансы"
            sub={`Выйти на ${n} ${n === 1 ? "устройстве" : "устройствах"}, кроме этого`}
            onClick={() => void endOthers()}
          />
        </div>
      )}
      <h3 className="section-h">Активные сеансы{n > 0 && ` · ${n}`}</h3>
      {n === 0 && (
        <p className="hint">
          Других устройств нет. При входе с нового устройства сюда придёт уведомление — вы сможете завершить чужой сеанс
          одним нажатием.
        </p>
      )}
      {n > 0 && (
        <div className="list">
          {others.map((session) => (
            <SessionRow key={session.id} session={session} onTerminate={() => void end(session)} />
          ))}
        </div>
      )}
      <p className="hint">
        Завершённый сеанс теряет доступ мгновенно: устройство разлогинится, а ключи шифрования на нём станут бесполезны
        без пароля.
      </p>
      {children}
    </div>
  )
}
