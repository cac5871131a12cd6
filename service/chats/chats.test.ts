/*
 * Exercises chats through the service's API as several people at once: direct and saved chats,
 * group rights, key rotation, joining, blocks, the group log, topics and muting. One service, with
 * one clock, is opened for all tests, so each test makes its own people and chats and leaves the
 * rest alone. Requests go through call, live events through emit, and hears gives the events a
 * person has received since it was last called; a bare hears() therefore empties the list before
 * the step under test.
 */
import type { Chat, ChatCreatedReply, GroupLogReply } from "@contract/chat.ts"
import type { TopicsReply } from "@contract/topics.ts"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openTestApp, type Person, seal } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"

/**
 * Assigned in beforeAll, so the helpers below can be called inside tests but not while the module
 * loads.
 */
let service: Awaited<ReturnType<typeof openTestApp>>
beforeAll(async () => {
  service = await openTestApp()
})
afterAll(() => service.close())

/**
 * Never reset: the service outlives a single test, and the running number keeps names from
 * colliding between tests.
 */
let names = 0
const people = (count: number) => Array.from({ length: count }, () => service.person(`person${++names}`))
/**
 * The sender seals the chat key for both sides, themselves included; otherwise they would have no
 * copy of their own.
 */
const direct = (from: Person, to: Person) =>
  from.call<ChatCreatedReply>("POST", "/api/chats/direct", { user_id: to.id, keys: from.keyFor(from, to) })
/**
 * The owner is absent from member_ids but present among the keys: the creator joins by creating,
 * yet needs a sealed key like the others.
 */
const group = async (owner: Person, ...members: Person[]) => {
  const body = { name: "Группа", member_ids: members.map(({ id }) => id), keys: owner.keyFor(owner, ...members) }
  return (await owner.call("POST", "/api/chats/group", body)).chat
}
/**
 * Compares the status, and the code when one is given, and ignores whatever else the error
 * carries.
 */
const refused = (status: number, code?: string) => expect.objectContaining(code ? { status, code } : { status })

test("two people have one chat, with the keys of the first", async () => {
  const [anna, boris, stranger] = people(3) as [Person, Person, Person]
  // Both ask at the same moment. One request has to create the chat and the other has to find it,
  // so the created flags are sorted before they are compared.
  const replies = await Promise.all([direct(anna, boris), direct(boris, anna)])
  expect(replies.map((reply) => reply.created).sort()).toEqual([false, true])
  expect(replies[0].chat.id).toBe(replies[1].chat.id)

  const path = `/api/chats/${replies[0].chat.id}/keys`
  const keys = await Promise.all(
    [anna, boris].map((who) => who.call<{ keys: { from_user_id: number }[] }>("GET", path)),
  )
  // Both read keys sealed by Anna, whose request went out first; what Boris offered was dropped.
  // The replies still differ, because each reader gets a copy sealed for them.
  expect(keys.map((reply) => reply.keys.map((key) => key.from_user_id))).toEqual([[anna.id], [anna.id]])
  expect(keys[0]).not.toEqual(keys[1])
  // Somebody outside the chat gets 404, as if it didn't exist; 403 is what members get when they
  // lack a right.
  await expect(stranger.call("GET", path)).rejects.toEqual(refused(404))

  const saved = await anna.call<ChatCreatedReply>("POST", "/api/chats/saved", { keys: anna.keyFor(anna) })
  expect(saved).toMatchObject({ created: true, chat: { saved: true, type: "direct" } })
  expect(await anna.call("POST", "/api/chats/saved", { keys: anna.keyFor(anna) })).toMatchObject({ created: false })
})

test("a deleted chat is gone for one side until the next message, an archived one comes back unless muted", async () => {
  const [anna, boris] = people(2) as [Person, Person]
  const { chat } = await direct(anna, boris)
  // A new direct chat stays out of the other person's list until something is said in it.
  expect(await boris.chat(chat.id)).toBeUndefined()
  await anna.say(chat)
  await boris.call("DELETE", `/api/chats/${chat.id}`)
  expect(await boris.chat(chat.id)).toBeUndefined()
  const next = await anna.say(chat)
  expect(await boris.chat(chat.id)).toMatchObject({ unread: 1, last_message: { id: next.id } })
  // The deletion moved Boris's start of history past the first message, so the chat returns with
  // the new one alone. Anna's side was not touched and still holds both.
  expect((await boris.history(chat)).map(({ id }) => id)).toEqual([next.id])
  expect(await anna.history(chat)).toHaveLength(2)

  await boris.call("POST", `/api/chats/${chat.id}/archive`, { on: true })
  await boris.call("POST", `/api/chats/${chat.id}/mute`, { until: "forever" })
  // While the chat is muted a message leaves it in the archive. After the mute is lifted below,
  // the next message brings it out.
  await anna.say(chat)
  // Forever is stored as a far date, so the ordinary comparison with the clock reports the chat as
  // muted without a special case.
  expect(await boris.chat(chat.id)).toMatchObject({ archived: true, muted: true, muted_until: "9999-12-31 23:59:59" })
  await boris.call("POST", `/api/chats/${chat.id}/mute`, { until: null })
  await anna.say(chat)
  expect(await boris.chat(chat.id)).toMatchObject({ archived: false, muted: false })
})

test("whoever wrote with somebody learns at once that their account has ended", async () => {
  const [anna, boris] = people(2) as [Person, Person]
  await direct(anna, boris)
  const duress = "d".repeat(43)
  await boris.call("POST", "/api/me/duress-token", { token: duress })
  // Empties Anna's events first, so that the update checked below can't be one from the creation
  // of the chat.
  anna.hears()
  await boris.call("DELETE", "/api/me", { duress })
  expect(anna.hears().at(-1)).toMatchObject({ event: "chat:updated", payload: { name: "Удалённый аккаунт" } })
})

test("who may do what in a group", async () => {
  const [owner, admin, member, newcomer] = people(4) as [Person, Person, Person, Person]
  const chat = await group(owner, admin, member)
  const path = `/api/groups/${chat.id}`
  await owner.call("POST", `${path}/role`, { user_id: admin.id, role: "admin" })
  const text = await owner.say(chat)
  // A function, unlike the requests below, because the keys must be sealed by a given person's
  // device. They are for the newcomer alone, since the others already have theirs.
  const add = (by: Person) => ["POST", `/api/chats/${chat.id}/members`, { keys: by.keyFor(newcomer) }] as const

  const may = async (who: Person, [method, url, body]: readonly [string, string, unknown?]) =>
    who.call(method, url, body).then(
      () => true,
      (error: { status: number }) => {
        // Only 403 counts as a refusal. Any other status fails this check and with it the test, so
        // a wrong path or a missing message can't pass for a missing right. Requests that are
        // allowed really take effect, which makes their order in the tables matter.
        expect(error.status).toBe(403)
        return false
      },
    )
  const about = ["PATCH", path, { about: "О группе" }] as const
  const invite = ["POST", `${path}/invite`, { action: "create" }] as const
  const pin = ["POST", `/api/chats/${chat.id}/pin`, { message_id: text.id }] as const
  const slow = ["PATCH", path, { slow_sec: 0 }] as const
  const send = (type = "e2e") => ["POST", `/api/chats/${chat.id}/messages`, { type, content: seal() }] as const
  const roles = ["POST", `${path}/role`, { user_id: member.id, role: "member" }] as const
  // Expected to be refused to both below. The message has to survive, as the pin requests use it
  // to the end and would otherwise fail with something other than 403.
  const remove = ["DELETE", `/api/messages/${text.id}`] as const
  // Written while members may still send; later it serves to show that neither an edit nor a live
  // position gets through once that right is gone.
  const own = await member.say(chat, { live: { minutes: 15 } })

  // Rights that are on from the start.
  for (const [request, byAdmin, byMember] of [
    [about, true, false],
    [invite, true, false],
    [slow, true, false],
    [pin, true, true],
    [send(), true, true],
    [roles, false, false],
  ] as const) {
    // The request stands on both sides of the comparison, so that a failure shows which one gave
    // the wrong answer.
    expect([request, await may(admin, request), await may(member, request)]).toEqual([request, byAdmin, byMember])
  }
  // Taken from the members and from the administrator; what members keep, he keeps too.
  await owner.call("PATCH", path, { perms: { send: false, add: false, info: true } })
  // The administrator loses pin, info and delete, but members still hold pin and info, so he may
  // go on pinning and changing the description. Delete is not open to members, so removing the
  // owner's message is refused. Slow mode is refused too: the members' info right covers the
  // description but not that setting.
  await owner.call("POST", `${path}/admins/${admin.id}/rights`, { rights: { pin: false, info: false, delete: false } })
  for (const [request, byAdmin, byMember] of [
    [about, true, true],
    [slow, false, false],
    [pin, true, true],
    [send(), true, false],
    [add(member), true, false],
    [remove, false, false],
  ] as const) {
    expect([request, await may(member, request), await may(admin, request)]).toEqual([request, byMember, byAdmin])
  }
  // What was said before is no way around it.
  expect(await may(member, ["PATCH", `/api/messages/${own.id}`, { content: seal() }])).toBe(false)
  // A live position is dropped rather than answered with an error the test could catch, so the
  // proof is that the owner hears nothing.
  owner.hears()
  await member.emit("live:loc", { message_id: own.id, data: seal() })
  expect(owner.hears()).toEqual([])
  await owner.call("PATCH", path, { perms: { pin: false } })
  // With pin taken from the members as well, nothing is left to give it to the administrator.
  expect(await may(admin, pin)).toBe(false)
  expect(await may(admin, ["DELETE", `${path}/members/${owner.id}`])).toBe(false)
  // A right counts as held unless it is explicitly false, which is why ban is true here though
  // nobody ever set it.
  expect(await admin.chat(chat.id)).toMatchObject({ my_role: "admin", my_rights: { pin: false, ban: true } })
})

test("a group key changes after somebody left, once, for exactly those who are there", async () => {
  const [owner, admin, member, outsider] = people(4) as [Person, Person, Person, Person]
  // The plain member is listed before the future administrator, so the check below shows that
  // ownership passes by role and not by place in the list.
  const chat = await group(owner, member, admin)
  await owner.call("POST", `/api/groups/${chat.id}/role`, { user_id: admin.id, role: "admin" })
  await owner.call("POST", `/api/chats/${chat.id}/leave`)
  expect(await owner.chat(chat.id)).toBeUndefined()
  expect(await admin.chat(chat.id)).toMatchObject({ rekey: true, my_role: "owner", members_count: 2 })

  const rotate = (by: Person, version: number, ...to: Person[]) =>
    by.call("POST", `/api/groups/${chat.id}/keys`, { key_version: version, keys: by.keyFor(...to) })
  // Four refusals, none of which may use up the version: the one who left no longer finds the
  // chat, version 3 skips 2, one list lacks a member and one has an outsider. The race that
  // follows still starts from version 1.
  await expect(rotate(owner, 2, admin, member)).rejects.toEqual(refused(404))
  await expect(rotate(admin, 3, admin, member)).rejects.toEqual(refused(409))
  await expect(rotate(admin, 2, admin)).rejects.toEqual(refused(409))
  await expect(rotate(admin, 2, admin, member, outsider)).rejects.toEqual(refused(409))
  // While a rekey is due even a plain member may supply the keys. Either of the two may win, so
  // the outcomes are sorted; the loser must not overwrite the key that was accepted.
  const race = await Promise.allSettled([rotate(admin, 2, admin, member), rotate(member, 2, admin, member)])
  expect(race.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"])
  expect(await member.chat(chat.id)).toMatchObject({ rekey: false, key: { key_version: 2 } })
  // Nobody has left since.
  await expect(rotate(member, 3, admin, member)).rejects.toEqual(refused(403))
  // The new owner may change the key without anybody having left, which the plain member was just
  // refused.
  await rotate(admin, 3, admin, member)
})

test("joining by the link: request, keys from an administrator's device, then the chat", async () => {
  const [owner, member, newcomer] = people(3) as [Person, Person, Person]
  const { id } = await group(owner, member)
  const path = `/api/groups/${id}`
  const { invite_code } = (await owner.call("POST", `${path}/invite`, { action: "create" })).chat
  // The link is shown to those who may invite, and a plain member of this group gets null instead.
  expect((await member.chat(id))?.invite_code).toBeNull()
  await expect(newcomer.call("POST", `${path}/join`, { invite: "wrong" })).rejects.toEqual(refused(404))
  // Not automatic means that the request waits for a decision; until then the newcomer has no chat
  // at all.
  expect(await newcomer.call("POST", `${path}/join`, { invite: invite_code })).toEqual({ auto: false })
  expect(await newcomer.chat(id)).toBeUndefined()
  const updates = owner.hears().filter(({ event }) => event === "chat:updated")
  expect(updates.at(-1)?.payload).toMatchObject({ requests: 1 })

  const waiting = await owner.call<{ requests: { user: { id: number } }[] }>("GET", `${path}/requests`)
  // The versions tell the approving device which keys it has to seal for the newcomer; here the
  // group has had one.
  expect(waiting).toMatchObject({ requests: [{ user: { id: newcomer.id } }], key_versions: [1] })
  newcomer.hears()
  const decision = { approve: true, keys: [{ key_version: 1, sealed_key: seal() }] }
  // A refused approval must leave the request waiting, because the owner approves the same one
  // next.
  await expect(member.call("POST", `${path}/requests/${newcomer.id}`, decision)).rejects.toEqual(refused(403))
  await owner.call("POST", `${path}/requests/${newcomer.id}`, decision)
  const [joined] = newcomer.hears()
  expect(joined).toMatchObject({ event: "chat:updated", payload: { id, key: { from_user_id: owner.id } } })
  // The service passes on the sealed key exactly as the owner's device sent it, in the first event
  // the newcomer hears.
  expect((joined!.payload as Chat).key?.sealed_key).toBe(decision.keys[0]!.sealed_key)
})

test("a block stops whatever would reach the other one, on both sides", async () => {
  const [anna, boris, other] = people(3) as [Person, Person, Person]
  const { chat } = await direct(anna, boris)
  // Kept by author, so that each side tries to edit their own message below and the refusal comes
  // from the block, not from somebody else's authorship.
  const said = { [anna.id]: await anna.say(chat), [boris.id]: await boris.say(chat) }
  const track = await anna.say(chat, { live: { minutes: 15 } })
  const poll = await anna.say(chat, { poll: { n: 2 } })
  // The reaction and the live track exist before the block, so there is something to take back
  // after it.
  await anna.call("POST", `/api/messages/${poll.id}/react`, { emoji: "👍" })
  await boris.call("POST", `/api/users/${anna.id}/block`)
  for (const who of [anna, boris]) {
    await expect(who.say(chat)).rejects.toEqual(refused(403))
    for (const [method, path, body] of [
      ["PATCH", `/api/messages/${said[who.id]!.id}`, { content: seal() }],
      ["POST", `/api/messages/${poll.id}/react`, { emoji: "❤️" }],
      ["POST", `/api/messages/${poll.id}/vote`, { options: [0] }],
      ["POST", `/api/chats/${chat.id}/pin`, { message_id: poll.id }],
      ["PATCH", `/api/chats/${chat.id}/ttl`, { ttl: 3600 }],
    ] as const) {
      // The path labels the check, so a failure in the loop names the request that got through.
      await expect(who.call(method, path, body), path).rejects.toEqual(refused(403))
    }
  }
  boris.hears()
  await anna.emit("live:loc", { message_id: track.id, data: seal() })
  expect(boris.hears()).toEqual([])
  // What takes something back still works.
  await anna.call("POST", `/api/messages/${poll.id}/react`, { emoji: null })
  expect(await anna.emit("live:stop", { message_id: track.id })).toEqual({ ok: true })
  // Boris did the blocking, so from Anna's side it shows as blocked_by, while her own blocked
  // stays false.
  expect(await anna.chat(chat.id)).toMatchObject({ blocked: false, blocked_by: true })
  await other.call("POST", `/api/users/${anna.id}/block`)
  // A block also prevents a new chat: these two had none before.
  await expect(direct(anna, other)).rejects.toEqual(refused(403))
  await boris.call("DELETE", `/api/users/${anna.id}/block`)
  await anna.say(chat)
})

test("the log tells administrators for 30 days what was really changed, and by whom", async () => {
  const [owner, admin, member] = people(3) as [Person, Person, Person]
  const chat = await group(owner, admin, member)
  const path = `/api/groups/${chat.id}`
  const log = (who: Person, query = "") => who.call<GroupLogReply>("GET", `${path}/log${query}`)
  const lines = async () => (await log(owner)).entries.map(({ actor, text }) => `${actor?.display_name} ${text}`)
  await owner.call("POST", `${path}/role`, { user_id: admin.id, role: "admin" })
  // The form sends the name too; the second time nothing changes at all.
  for (let i = 0; i < 2; i++) await admin.call("PATCH", path, { name: chat.name, about: "О группе" })
  // Each pass writes a fresh message and deletes it. The member's own deletion leaves no line; the
  // administrator's deletion of somebody else's does.
  for (const by of [member, admin]) await by.call("DELETE", `/api/messages/${(await member.say(chat)).id}`)
  await admin.call("DELETE", `${path}/members/${member.id}`)
  const [a, m] = [admin.user.display_name, member.user.display_name]
  // Newest first. The repeated form added nothing, and neither did the unchanged name it carried.
  expect(await lines()).toEqual([
    `${a} удалил(а) из группы: ${m}`,
    `${a} удалил(а) сообщение участника: ${m}`,
    `${a} изменил(а) описание`,
    `${owner.user.display_name} назначил(а) администратором: ${a}`,
  ])
  await owner.call("POST", `${path}/role`, { user_id: admin.id, role: "member" })
  await expect(log(admin)).rejects.toEqual(refused(403))

  // Topics start switched off, so each of the 50 flips is a real change. With the four lines above
  // and the demotion that makes 55 entries: a page of 50, then 5 more.
  for (let i = 0; i < 50; i++) await owner.call("PATCH", path, { topics: i % 2 === 0 })
  const page = await log(owner)
  expect([page.entries.length, page.more]).toEqual([50, true])
  const rest = await log(owner, `?before=${page.entries.at(-1)!.id}`)
  expect([rest.entries.length, rest.more]).toEqual([5, false])
  // One day past the 30. The clock is shared and stays ahead for the tests that follow.
  service.app.clock.advance(31 * DAY)
  expect(await lines()).toEqual([])
})

test("a topic that is deleted leaves nothing of its messages in the lists", async () => {
  const [owner, reader] = people(2) as [Person, Person]
  const chat = await group(owner, reader)
  await owner.call("PATCH", `/api/groups/${chat.id}`, { topics: true })
  const path = `/api/groups/${chat.id}/topics`
  await owner.call("POST", path, { title: "Дача" })
  const { topics } = await owner.call<TopicsReply>("GET", path)
  await owner.say(chat, { topic_id: topics[0]!.id })
  expect(await reader.chat(chat.id)).toMatchObject({ unread: 1 })
  reader.hears()
  await owner.call("DELETE", `${path}/${topics[0]!.id}`)
  // Takes the last update, since the deletion may send more than one and the final state is what
  // counts.
  const shown = reader.hears().findLast(({ event }) => event === "chat:updated")?.payload
  expect(shown).toMatchObject({ unread: 0, last_message: null })
})

test("a group that was silent for an hour tells of mentions only, as before, and its screens learn of it", async () => {
  const [owner] = people(1) as [Person]
  const chat = await group(owner)
  const mute = (until: unknown) => owner.call("POST", `/api/chats/${chat.id}/mute`, { until })
  await mute("mentions")
  // A timed mute sits on top of the chosen mode and doesn't replace it, so mentions is still there
  // when the hour ends.
  expect((await mute(3600)).chat).toMatchObject({ muted: true, notify_mode: "mentions" })
  owner.hears()
  // Moves exactly to the end of the mute. The end must be later than now to count as muted, so at
  // this very moment it is already over, and one update says so without any request.
  service.app.clock.advance(3600_000)
  const payload = expect.objectContaining({ id: chat.id, muted: false, notify_mode: "mentions" })
  expect(owner.hears()).toEqual([{ event: "chat:updated", payload }])
  // Null clears the mode along with the mute, unlike a mute that simply runs out.
  expect((await mute(null)).chat).toMatchObject({ muted: false, notify_mode: "all" })
})
