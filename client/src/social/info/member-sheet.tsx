/*
 * Shows one member of a group with the actions open to the reader, which depend on both their
 * roles. Changes to the group go through `run`: it does the work, shows the text that the work
 * returns, and closes the sheet. Removing somebody and handing the group over ask for confirmation
 * first. An owner can also open a second sheet with an administrator's rights, where each switch
 * saves by itself and the sheet stays open.
 */
import type { AdminRightsReply, Chat, ChatMember } from "@contract/chat.ts"
import { useEffect, useEffectEvent, useState } from "react"
import { ADMIN_RIGHTS, hasAdminRight, ROLE_LABELS } from "@/conversation/shared/chat-rights.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Chevron, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { rekeyGroup } from "@/core/vault/chat-keys.ts"
import profile from "../profile.module.css"
import { useChangeGroup } from "./change-group.ts"
import { SwitchRow } from "./switch-row.tsx"

interface Props {
  chat: Chat
  member: ChatMember
  onClose: () => void
}

/** Somebody of a group, and what the reader may do with them there. */
export function MemberSheet({ chat, member, onClose }: Props) {
  // A member that comes without a role is treated as a plain one.
  const { id, username, display_name: name, online, role = "member", is_bot } = member
  const myId = useApp((app) => app.user.id)
  const toast = useToast()
  const isMounted = useMounted()
  const change = useChangeGroup(chat)
  const [choosing, setChoosing] = useState(false)
  const isOther = id !== myId
  const isOwner = chat.my_role === "owner"
  // The owner can't be removed by anybody, nor can readers remove themselves here. With the "ban"
  // right an administrator may remove a plain member but not another administrator; that takes the
  // owner.
  const mayRemove = hasAdminRight(chat, "ban") && isOther && role !== "owner" && (role !== "admin" || isOwner)
  const label = ROLE_LABELS[role]

  /** `action` returns what has been done. */
  const [run, busy] = useAction(async (action: () => Promise<string>) => {
    // When this throws, there is neither a success toast nor a close, so the sheet stays for
    // another try.
    const done = await action()
    // Comes before the check below, so the result is told even if the sheet has gone meanwhile.
    toast(done, "success")
    // This sheet may have gone with the member, and must not close that of another one.
    if (isMounted()) onClose()
  })
  const setRole = (next: "admin" | "member") =>
    run(async () => {
      // The same request promotes and demotes; `next` is the role the member will have afterwards.
      await change("/role", { method: "POST", body: { user_id: id, role: next } })
      return next === "admin" ? `${name} — администратор` : `${name} больше не администратор`
    })
  const remove = async () => {
    // The rows aren't disabled while something runs, so a press has to be stopped here, before it
    // opens a question.
    if (busy) return
    const sure = await askConfirm({
      title: `Удалить ${name}?`,
      text: "Человек выйдет из группы и из звонка в ней. Старые сообщения у него останутся, новые — нет.",
      confirmLabel: "Удалить",
      danger: true,
    })
    // The question stands outside `run`, so saying no shows no toast and leaves the sheet open.
    if (!sure) return
    await run(async () => {
      // The order matters: the new key is made from the group as it is after the removal, which is
      // what `change` returns.
      const rest = await change(`/members/${id}`, { method: "DELETE" })
      // Where this fails, another member's device makes the new key.
      const version = rest && (await rekeyGroup(rest).catch(() => null))
      // By now the member is out either way. A failed rekey has become null, and so the text just
      // leaves out the new key instead of reporting the removal as failed.
      return version ? `${name} удалён(а). Ключ шифрования группы обновлён` : `${name} удалён(а) из группы`
    })
  }
  const handOver = async () => {
    if (busy) return
    const sure = await askConfirm({
      title: `Передать группу ${name}?`,
      text: "Новый владелец сможет назначать администраторов и удалить вас из администраторов.",
      confirmLabel: "Передать",
    })
    if (!sure) return
    await run(async () => {
      // Once this is done the reader is no longer the owner, so the sheet closes like after the
      // other changes and doesn't go on offering an owner's rows.
      await change("/owner", { method: "POST", body: { user_id: id } })
      return `Теперь владелец — ${name}`
    })
  }

  return (
    <Sheet open title={name} onClose={onClose}>
      <div className={profile.head}>
        <Avatar user={member} size={64} online={online} />
        <span>{[username && `@${username}`, label].filter(Boolean).join(" · ")}</span>
      </div>
      <div className="list" aria-busy={busy}>
        {isOther && username && (
          <Row
            icon="chat"
            title="Написать"
            onClick={() => {
              // Closes first, so that the sheet isn't left over the chat that the event asks for.
              onClose()
              raise("vm:open-handle", username)
            }}
          />
        )}
        {isOther && !is_bot && (
          <Row
            icon="phone"
            title="Позвонить"
            sub="Откроется личный чат с ним"
            onClick={() => {
              onClose()
              // The whole member is handed over, not just the id.
              raise("vm:call-user", { user: member, type: "audio" })
            }}
          />
        )}
        {isOwner && isOther && role === "member" && (
          <Row
            icon="shield"
            title="Назначить администратором"
            sub="Сможет удалять участников и сообщения, менять права и ссылку-приглашение. Лишнее потом можно отключить"
            onClick={() => void setRole("admin")}
          />
        )}
        {isOwner && role === "admin" && (
          <>
            <Row
              icon="key"
              title="Права администратора"
              sub="Что он может в группе"
              right={<Chevron />}
              onClick={() => setChoosing(true)}
            />
            <Row icon="shield" title="Снять с администраторов" onClick={() => void setRole("member")} />
          </>
        )}
        {isOwner && isOther && (
          <Row
            icon="crown"
            title="Передать группу"
            sub="Вы останетесь администратором"
            onClick={() => void handOver()}
          />
        )}
        {mayRemove && (
          <Row
            icon="trash"
            danger
            title="Удалить из группы"
            sub="Приложение сменит ключ шифрования: новые сообщения удалённому не открыть"
            onClick={() => void remove()}
          />
        )}
      </div>
      {choosing && <AdminRightsSheet chat={chat} member={member} onClose={() => setChoosing(false)} />}
    </Sheet>
  )
}

function AdminRightsSheet({ chat, member, onClose }: Props) {
  const toast = useToast()
  // Reads and writes share this address, and it is also what the loading depends on: another group
  // or member loads anew.
  const path = `/api/groups/${chat.id}/admins/${member.id}/rights`
  const { data, error, take } = useLoad((signal) => api<AdminRightsReply>(path, { signal }), [path])
  // The parent passes a new function at each of its renders. As an effect event it isn't a
  // dependency, so such a render doesn't repeat the toast below.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    // There is no retry in this sheet: without the rights it would show the waiting state for
    // good, so it tells the reason and closes.
    if (!error) return
    toast(error.message, "error")
    close()
  }, [error, toast])
  return (
    <Sheet open title="Права администратора" onClose={onClose}>
      <p className="hint">
        {`Что может ${member.display_name}. Новый ключ группы после ухода участника его устройство делает всегда — это нужно для защиты переписки.`}
      </p>
      {data ? (
        <div className="list">
          {ADMIN_RIGHTS.map(({ id, label, hint }) => (
            <SwitchRow
              key={id}
              title={label}
              sub={hint}
              isOn={data.rights[id] !== false}
              keep={async (on) => {
                // Sends the one right that changed, and gets back the rights as a whole.
                const next = await api<AdminRightsReply>(path, { method: "POST", body: { rights: { [id]: on } } })
                // Has to be awaited: the switch drops its own value when `keep` ends, and would
                // jump back if `data` still held the old rights.
                await take(next, next)
              }}
            />
          ))}
        </div>
      ) : (
        <Waiting />
      )}
    </Sheet>
  )
}
