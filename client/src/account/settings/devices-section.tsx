/*
 * Shows how many sessions the account has and offers the actions on them: list them, let in a
 * computer by QR code, end the others, sign out here, or delete the account. The session count is
 * the shared state: it is loaded from the server, refreshed by events, and corrected directly by
 * the sheets that change it. A single `open` value picks the sheet or question on screen, and the
 * section mounts it only for that time.
 */
import type { SessionsReply } from "@contract/auth.ts"
import { useState } from "react"
import { pluralRu } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { Chevron, Confirm, Row, Spinner, useToast } from "@/core/ui/kit.ts"
import { deleteAccountWithPassword } from "@/core/vault/lock.ts"
import { QrApproveSheet } from "@/screens.ts"
import { useSignOut } from "../shared/use-sign-out.ts"
import { PasswordQuestion } from "./password-question.tsx"
import { SessionsSheet } from "./sessions-sheet.tsx"
import css from "./settings.module.css"

/**
 * An undefined count means that it hasn't been loaded, so the row gets a neutral title instead of
 * a number. A count of 1 is taken to be this device, and the text then doesn't offer to end
 * others.
 */
function describe(count: number | undefined): { title: string; sub: string } {
  if (count === undefined) return { title: "Активные сеансы", sub: "Где вы вошли в аккаунт" }
  const title = pluralRu(count, "устройство", "устройства", "устройств")
  return {
    title,
    sub: count === 1 ? "Только это устройство" : "Список, завершить любое · при входе с нового придёт «это вы?»",
  }
}

export function DevicesSection() {
  // Only the length of the session list is kept. A new session or a decided login loads it again,
  // while setCount takes a number already known to a child and saves the request.
  const {
    data: count,
    setData: setCount,
    reload,
  } = useLoad(async () => (await api<SessionsReply>("/api/sessions")).sessions.length, [], {
    on: ["session:new", "login:decided"],
  })
  // Holds the one sheet or question that is open. Because they share it, a late `close` from one
  // of them would also shut another that was opened after it.
  const [open, setOpen] = useState<"sessions" | "qr" | "others" | "deletion" | null>(null)
  const close = () => setOpen(null)

  return (
    <>
      <h2 className={`section-h ${css.heading}`}>
        Устройства
        {count !== undefined && <span className="chip">{count}</span>}
      </h2>
      <div className="list">
        <Row icon="globe" {...describe(count)} right={<Chevron />} onClick={() => setOpen("sessions")} />
        <Row
          icon="qr"
          title="Войти на компьютере"
          sub="Наведите камеру на QR-код с экрана компьютера"
          right={<Chevron />}
          onClick={() => setOpen("qr")}
        />
        {count !== undefined && count > 1 && (
          <Row
            icon="logout"
            danger
            title="Выйти со всех устройств, кроме этого"
            sub="Этот телефон останется в аккаунте, остальные сеансы закроются сразу"
            onClick={() => setOpen("others")}
          />
        )}
        <SignOutRow />
        <Row
          icon="trash"
          danger
          title="Удалить аккаунт"
          sub="Безвозвратно: сообщения, файлы, ключи, баланс. Нужен пароль"
          onClick={() => setOpen("deletion")}
        />
      </div>
      {open === "sessions" && <SessionsSheet onClose={close} onCount={setCount} />}
      {open === "qr" && (
        <QrApproveSheet
          onClose={() => {
            close()
            // Nobody tells this device of the session that it has let in.
            void reload()
          }}
        />
      )}
      {open === "others" && <EndOthers onClose={close} onDone={() => setCount(1)} />}
      {open === "deletion" && (
        <PasswordQuestion
          title="Удалить аккаунт?"
          text="Будут удалены все ваши сообщения, файлы, ключи и сессии. Остаток на балансе будет списан безвозвратно. Это действие нельзя отменить."
          confirmLabel="Удалить навсегда"
          danger
          failure="Не удалось удалить аккаунт"
          onConfirm={async (password) => {
            // The page reloads only after the deletion has succeeded, which drops the state held
            // in memory. A failure rejects into PasswordQuestion before the reload is reached.
            await deleteAccountWithPassword(password)
            location.reload()
          }}
          onClose={close}
        />
      )}
    </>
  )
}

function SignOutRow() {
  const [signOut, leaving] = useSignOut()
  return (
    <Row
      icon="logout"
      title="Выйти"
      sub="Только с этого устройства"
      right={leaving ? <Spinner size={18} /> : undefined}
      onClick={() => void signOut()}
    />
  )
}

/**
 * Offered only when the count is above 1. The request runs while the question is still on screen,
 * so it can be cancelled from view but not stopped.
 */
function EndOthers({ onClose, onDone }: { onClose: () => void; onDone: () => void }) {
  const toast = useToast()
  const isMounted = useMounted()
  const [end] = useAction(async () => {
    await api("/api/sessions/logout-others", { method: "POST" })
    // Runs even if the question has been closed meanwhile: the other sessions are gone by then, so
    // the count must drop to 1, which also hides the row that led here.
    onDone()
    // Cancelled meanwhile, it would close whatever was opened since.
    if (isMounted()) onClose()
    toast("Все другие сеансы завершены", "success")
  })
  return (
    <Confirm
      open
      title="Выйти со всех устройств, кроме этого?"
      text="Все остальные сеансы закроются сразу. Этот телефон останется в аккаунте."
      confirmLabel="Выйти на остальных"
      danger
      onConfirm={() => void end()}
      onCancel={onClose}
    />
  )
}
