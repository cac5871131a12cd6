/*
 * Manages a group's invitation link: making, resetting, switching off, copying and sharing it, and
 * whether requests are accepted automatically. Whether the chat has an invite code decides between
 * the lone create button and the full list. All changes go through the same group request, and the
 * three link actions share one function.
 */
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { askConfirm, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { ShareSheet } from "@/screens.ts"
import { useChangeGroup } from "./change-group.ts"
import css from "./info.module.css"
import { SwitchRow } from "./switch-row.tsx"

/**
 * The keys are the very action names sent to the service, and the type of `act` is taken from
 * them.
 */
const DONE = { create: "Ссылка создана", reset: "Новая ссылка готова", off: "Ссылка выключена" }

/**
 * Has no entry for creating, which harms no existing link and so is done without a question.
 */
const QUESTIONS = {
  reset: {
    title: "Сбросить ссылку?",
    text: "Кто получил старую ссылку, по ней уже не войдёт.",
    confirmLabel: "Сбросить",
  },
  off: {
    title: "Выключить ссылку?",
    text: "Войти в группу можно будет, только если вас добавит участник.",
    confirmLabel: "Выключить",
    danger: true,
  },
}

export function InviteLinkSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const { name, invite_code, auto_join = false } = chat
  // Without a code this stays empty, which hides everything that needs a link.
  const link = invite_code && `${SITE_ORIGIN}/join/${invite_code}`
  const toast = useToast()
  const [sharing, setSharing] = useState(false)
  const change = useChangeGroup(chat)
  const [act, busy] = useAction(async (action: keyof typeof DONE) => {
    // The test for "create" comes first, as there is no question to look up for it. A refusal
    // stops here, with nothing sent and no toast.
    if (action !== "create" && !(await askConfirm(QUESTIONS[action]))) return
    await change("/invite", { method: "POST", body: { action } })
    toast(DONE[action], "success")
  })
  const copy = () => copyAndTell(toast, link, "Ссылка скопирована")

  // Sharing takes the place of this sheet, and closing it leads back here. If the code goes away
  // meanwhile, the link is empty and the create button is shown instead.
  if (sharing && link) {
    const text = `Группа «${name}» в Vellomirk`
    return <ShareSheet url={link} title={name} text={text} onClose={() => setSharing(false)} />
  }
  return (
    <Sheet open title="Ссылка-приглашение" onClose={onClose}>
      <p className="hint">
        Кто откроет ссылку, подаст заявку. Вы или другой администратор примете её — и ваше устройство передаст новичку
        ключ шифрования. Сам сервер никого в группу не впускает.
      </p>
      {!link && (
        <button type="button" className="btn primary block" disabled={busy} onClick={() => void act("create")}>
          {busy ? "…" : "Создать ссылку"}
        </button>
      )}
      {link && (
        <>
          <div className={`card ${css.link}`}>{withoutScheme(link)}</div>
          <div className="list">
            <SwitchRow
              icon="users"
              title="Принимать заявки сами"
              sub="Без нажатий: заявку примет устройство любого администратора, как только оно в сети. Ключ по-прежнему передаёт устройство, а не сервер"
              isOn={auto_join}
              keep={async (on) => {
                // Changes the group itself, not its invite, hence the empty way. The toast waits
                // for the answer, so a failed switch isn't reported as done.
                await change("", { method: "PATCH", body: { auto_join: on } })
                toast(on ? "Заявки будут приниматься сами" : "Заявки снова принимаете вы", "success")
              }}
            />
            <Row icon="copy" title="Скопировать ссылку" onClick={() => void copy()} />
            <Row icon="share" title="Поделиться" onClick={() => setSharing(true)} />
            <Row
              icon="refresh"
              title="Сбросить ссылку"
              sub="Старая перестанет работать"
              onClick={() => void act("reset")}
            />
            <Row
              icon="close"
              danger
              title="Выключить ссылку"
              sub="Заявки по ней тоже удалятся"
              onClick={() => void act("off")}
            />
          </div>
        </>
      )}
    </Sheet>
  )
}
