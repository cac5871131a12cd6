/*
 * Adds to a chat's info what only a group has: the description, the administration rows, the
 * member list and the ways to leave or delete it. The main component holds which sheet is open and
 * which member is chosen; the parts below it only report presses upwards. What is shown depends on
 * the user's rights and role in the chat. Leaving and deleting end alike, by closing the info and
 * telling the parent that the chat is left.
 */
import type { Chat, ChatMember } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { type ReactNode, useCallback, useEffect, useState } from "react"
import type { ChatInfoProps } from "@/conversation/shared/chat-info.ts"
import {
  canInChat,
  hasAdminRight,
  isChatAdmin,
  permsSummary,
  ROLE_LABELS,
  ROLE_ORDER,
} from "@/conversation/shared/chat-rights.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Avatar, askConfirm, Chevron, Confirm, Row, useToast, Waiting } from "@/core/ui/kit.ts"
import { JoinRequestsSheet, PeoplePicker } from "@/screens.ts"
import { ActionLogSheet } from "./action-log-sheet.tsx"
import { GroupProfileSheet } from "./group-profile-sheet.tsx"
import css from "./info.module.css"
import { InviteLinkSheet } from "./invite-link-sheet.tsx"
import { MemberPermsSheet } from "./member-perms-sheet.tsx"
import { MemberSheet } from "./member-sheet.tsx"

/**
 * Every sheet here is opened with just the chat and a way to close, which lets one line in
 * `GroupPart` draw whichever is chosen. The keys also make up the `Open` type, so a new entry can
 * be opened by name at once.
 */
const SHEETS = {
  edit: GroupProfileSheet,
  perms: MemberPermsSheet,
  invite: InviteLinkSheet,
  requests: JoinRequestsSheet,
  log: ActionLogSheet,
  add: AddMembers,
}
type Open = keyof typeof SHEETS

type Props = Pick<ChatInfoProps, "chat" | "onClose" | "onLeft">

/** What a group's info has beyond everybody's: its rules, its members and the way out. */
export function GroupPart(props: Props) {
  const { chat } = props
  const [open, setOpen] = useState<Open | null>(null)
  // Only the id is kept, so that the member is looked up anew in the chat at every render and a
  // changed role or right shows in the open sheet.
  const [memberId, setMemberId] = useState<number | null>(null)
  // Kept the same between renders because the effect in `OpenMember` depends on it and would
  // otherwise run again after each one.
  const closeMember = useCallback(() => setMemberId(null), [])
  const OpenSheet = open && SHEETS[open]
  return (
    <>
      {chat.about && <div className={`card ${css.about}`}>{chat.about}</div>}
      <Administration chat={chat} onOpen={setOpen} />
      <h2 className="section-h">Участники</h2>
      <Members chat={chat} onOpen={setMemberId} onAdd={() => setOpen("add")} />
      <WayOut {...props} />
      {OpenSheet && <OpenSheet chat={chat} onClose={() => setOpen(null)} />}
      {memberId !== null && <OpenMember chat={chat} memberId={memberId} onClose={closeMember} />}
    </>
  )
}

/**
 * Shows nothing to a member who can neither edit the group's info nor administer it. For the
 * others each row has its own check, so two administrators with different rights may see different
 * lists.
 */
function Administration({ chat, onOpen }: { chat: Chat; onOpen: (sheet: Open) => void }) {
  const { invite_code, requests = 0 } = chat
  const canEdit = canInChat(chat, "info")
  const isAdmin = isChatAdmin(chat)
  if (!canEdit && !isAdmin) return null
  const entry = (sheet: Open, icon: IconName, title: string, sub?: ReactNode) => (
    <Row icon={icon} title={title} sub={sub} right={<Chevron />} onClick={() => onOpen(sheet)} />
  )
  return (
    <div className="list">
      {canEdit && entry("edit", "edit", "Название, описание и фото")}
      {hasAdminRight(chat, "info") && entry("perms", "shield", "Права участников", permsSummary(chat))}
      {hasAdminRight(chat, "invite") && (
        <>
          {entry("invite", "link", "Ссылка-приглашение", invite_code ? "Включена · вход по заявке" : "Выключена")}
          {entry("requests", "users", "Заявки на вступление", requests > 0 ? `Ждут ответа: ${requests}` : "Новых нет")}
        </>
      )}
      {isAdmin && entry("log", "list", "Журнал действий", "Что делали администраторы за 30 дней")}
    </div>
  )
}

/**
 * Gives the sorting place of a member, smaller first. No role, or one without a place in the
 * table, counts as 2. Since `??` replaces only null and undefined, a place of 0 is kept.
 */
const rank = ({ role }: ChatMember) => (role && ROLE_ORDER[role]) ?? 2

interface MembersProps {
  chat: Chat
  onOpen: (memberId: number) => void
  onAdd: () => void
}

function Members({ chat, onOpen, onAdd }: MembersProps) {
  const myId = useApp((app) => app.user.id)
  // Copied first, because `sort` works in place and would reorder the array inside the chat. The
  // sort is stable, so members of equal rank keep the order they came in.
  const members = [...(chat.members ?? [])].sort((a, b) => rank(a) - rank(b))
  return (
    <div className="list">
      {members.map((member) => {
        const { id, display_name, username, online, role } = member
        const label = role && ROLE_LABELS[role]
        return (
          <Row
            key={id}
            left={<Avatar user={member} size={30} online={online} />}
            title={id === myId ? `${display_name} (вы)` : display_name}
            sub={username && `@${username}`}
            right={label && <span className="chip">{label}</span>}
            onClick={id === myId ? undefined : () => onOpen(id)}
          />
        )
      })}
      {canInChat(chat, "add") && <Row icon="plus" title="Добавить участников" onClick={onAdd} />}
    </div>
  )
}

/** The member as the group has them now; the sheet goes with them. */
function OpenMember({ chat, memberId, onClose }: { chat: Chat; memberId: number; onClose: () => void }) {
  const member = chat.members?.find(({ id }) => id === memberId)
  const isGone = !member
  // Closes from an effect, as the parent's state must not be set while this is rendering. Without
  // it the parent would keep the id of somebody who has left, and the sheet would reappear if they
  // came back.
  useEffect(() => {
    if (isGone) onClose()
  }, [isGone, onClose])
  return member ? <MemberSheet chat={chat} member={member} onClose={onClose} /> : null
}

/**
 * Offers the people who may join: those with an identity key who aren't members yet. Until they
 * are loaded the list is undefined and the waiting sign, or the error with a retry, stands in the
 * picker. Adding a contact from within it loads the people again.
 */
function AddMembers({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const { loadUsers, addMembers } = useAppStore().getState()
  const toast = useToast()
  const isMounted = useMounted()
  const { data, error, reload } = useLoad(() => loadUsers(), [loadUsers])
  const add = async (people: User[]) => {
    await addMembers(chat, people)
    toast("Участники добавлены", "success")
    // The sheet may have been closed while the request ran. Closing once more would then shut
    // whichever sheet has been opened in its place, as they share one state.
    if (isMounted()) onClose()
  }
  return (
    <PeoplePicker
      title="Добавить в группу"
      // Without a key nobody can be given the group's.
      users={data?.filter(({ id, identity_pub }) => identity_pub && !chat.members?.some((member) => member.id === id))}
      onClose={onClose}
      onDone={add}
      onContactAdded={() => void reload()}
    >
      {!data && <Waiting error={error} onRetry={reload} />}
    </PeoplePicker>
  )
}

/**
 * Both ways out ask first, but differently: leaving has its own dialog held in state, while
 * deleting awaits an answer inside the action. Deleting is offered only to the owner, and not in a
 * banned group.
 */
function WayOut({ chat, onClose, onLeft }: Props) {
  const { leaveGroup, destroyGroup } = useAppStore().getState()
  const toast = useToast()
  const [leaving, setLeaving] = useState(false)
  const isOwner = chat.my_role === "owner"
  // Called only after the request has succeeded, so a failed attempt leaves the info open.
  const gone = () => {
    onClose()
    onLeft()
  }
  const [leave] = useAction(async () => {
    await leaveGroup(chat)
    gone()
  })
  const [destroy] = useAction(async () => {
    const sure = await askConfirm({
      title: "Удалить группу?",
      text: "Группа исчезнет у всех участников вместе с перепиской и файлами. Это нельзя отменить. Чтобы просто уйти, нажмите «Покинуть группу» — группа перейдёт к администратору.",
      confirmLabel: "Удалить для всех",
      danger: true,
    })
    // A refusal ends the action quietly, before anything is sent.
    if (!sure) return
    await destroyGroup(chat)
    toast("Группа удалена", "success")
    gone()
  })
  return (
    <div className="list">
      <Row icon="logout" danger title="Покинуть группу" onClick={() => setLeaving(true)} />
      {isOwner && !chat.banned && (
        <Row
          icon="trash"
          danger
          title="Удалить группу"
          sub="Для всех участников, вместе с перепиской"
          onClick={() => void destroy()}
        />
      )}
      <Confirm
        open={leaving}
        title="Покинуть группу?"
        text={
          isOwner
            ? "Группа перейдёт к администратору (или к самому давнему участнику), а ключ шифрования сменится."
            : "Ключ чата будет удалён с этого устройства, а у группы сменится ключ шифрования."
        }
        confirmLabel="Покинуть"
        danger
        onConfirm={() => void leave()}
        onCancel={() => setLeaving(false)}
      />
    </div>
  )
}
