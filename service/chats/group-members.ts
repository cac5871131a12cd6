/*
 * Adds and removes group members, changes their roles, hands the group over and edits admins'
 * rights. Handlers resolve the group and the caller with enterGroup, check the caller's role or
 * right, and find the person concerned through `other`. Changes are written to the group's log
 * with noteDone, and the updated group, or the admin's rights, is the answer.
 */
import type { AdminRightsReply } from "../../contract/chat.ts"
import { badInput, forbidden, notFound } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { keysOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { type Entry, keepChat, removeFromChat } from "./chat-ops.ts"
import { ADMIN_RIGHTS, isAdmin, may } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor } from "./chat-views.ts"
import { admit, enterGroup, needOwner, needRight, noteDone, switches } from "./group-access.ts"
import { reachable } from "./new-chats.ts"

/** Who comes into a group, who goes, and what each of them may do. */
export function groupMembers(app: Service) {
  const { http } = app
  const store = chatStore(app)

  // The caller's own membership counts as not found, so nobody can remove, demote or hand the
  // group to themselves through these routes.
  const other = ({ chat, me }: Entry, userId: unknown) => {
    const member = store.member(chat.id, Number(userId))
    if (!member || member === me) throw notFound("Участник не найден")
    return member
  }
  http.post("/api/chats/:id{[0-9]+}/members", (call) => {
    const entry = enterGroup(app, call)
    if (!may(entry.chat, entry.me, "add")) throw forbidden("В этой группе участников добавляют администраторы")
    const keys = keysOf(call.body.keys)
    // The keys themselves say who is to be added. One person may bring several versions, hence the
    // set: keys for 5, 5 and 8, with 8 already a member, leave [5].
    const newcomers = [...new Set(keys.map((key) => key.user_id))].filter((id) => !store.member(entry.chat.id, id))
    for (const id of newcomers) reachable(app, call.user.id, id)
    admit(app, entry.chat, call.user.id, newcomers, keys)
    if (newcomers.length > 0) noteDone(app, entry, "добавил(а) в группу", ...newcomers)
    return keepChat(app, entry)
  })

  http.delete("/api/groups/:id{[0-9]+}/members/:user{[0-9]+}", (call) => {
    const entry = enterGroup(app, call)
    const member = other(entry, call.params.user)
    needRight(entry, "ban")
    // The owner can't be removed, and an admin only by the owner, even if the caller holds the
    // "ban" right.
    if (member.role === "owner" || (member.role === "admin" && entry.me.role !== "owner")) throw forbidden()
    // The join route refuses people on this list; admit takes them off it when a member lets them
    // back in.
    entry.chat.expelled = [...new Set([...(entry.chat.expelled ?? []), member.user_id])]
    noteDone(app, entry, "удалил(а) из группы", member.user_id)
    removeFromChat(app, entry.chat, member)
    return { chat: chatFor(app, entry.me) }
  })

  http.post("/api/groups/:id{[0-9]+}/role", (call) => {
    const entry = enterGroup(app, call)
    needOwner(entry)
    const { role } = call.body
    if (role !== "admin" && role !== "member") throw badInput("Неизвестная роль")
    const member = other(entry, call.body.user_id)
    // Setting the role a member already has writes no log entry and leaves an admin's rights as
    // they were.
    if (member.role !== role) {
      noteDone(
        app,
        entry,
        role === "admin" ? "назначил(а) администратором" : "снял(а) с администраторов",
        member.user_id,
      )
      store.members.put(Object.assign(member, { role, rights: undefined }))
    }
    return keepChat(app, entry)
  })

  http.post("/api/groups/:id{[0-9]+}/owner", (call) => {
    const entry = enterGroup(app, call)
    needOwner(entry)
    const heir = other(entry, call.body.user_id)
    noteDone(app, entry, "передал(а) группу", heir.user_id)
    store.members.put(Object.assign(heir, { role: "owner", rights: undefined }))
    // The former owner steps down to admin right after the heir is raised, which keeps the group
    // at one owner.
    store.members.put(Object.assign(entry.me, { role: "admin" }))
    return keepChat(app, entry)
  })

  const rightsOf = (call: Call) => {
    const entry = enterGroup(app, call)
    needOwner(entry)
    const member = other(entry, call.params.user)
    if (!isAdmin(member)) throw badInput("Это не администратор")
    // A right that was never set counts as granted: { ban: false } reports "ban" as false and the
    // others as true. It is a function because the POST route needs the answer after its change.
    const reply = (): AdminRightsReply => ({
      rights: Object.fromEntries(ADMIN_RIGHTS.map((right) => [right, member.rights?.[right] !== false])),
    })
    return { entry, member, reply }
  }
  http.get("/api/groups/:id{[0-9]+}/admins/:user{[0-9]+}/rights", (call) => rightsOf(call).reply())
  http.post("/api/groups/:id{[0-9]+}/admins/:user{[0-9]+}/rights", (call) => {
    const { entry, member, reply } = rightsOf(call)
    // Switches that the request doesn't name keep their value, and an unknown one throws before
    // anything is written.
    member.rights = { ...member.rights, ...switches(call.body.rights, ADMIN_RIGHTS) }
    store.members.put(member)
    noteDone(app, entry, "изменил(а) права администратора", member.user_id)
    keepChat(app, entry)
    return reply()
  })
}
