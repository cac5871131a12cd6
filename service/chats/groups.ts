/*
 * Rotates a group's key, pages through its log and changes its settings. A rotation must bring the
 * next version, sealed for exactly the present members, or it is refused as outdated. A settings
 * change is collected in a separate partial record, compared with the chat to word the log, and
 * only then copied onto it.
 */
import type { GroupLogReply } from "../../contract/chat.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import { keysForExactly, keysOf, textOf } from "../base/input.ts"
import { photoLimit, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { announceChat, keepChat } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { isAdmin, MEMBER_PERMS, may } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { personOf } from "./chat-views.ts"
import { enterGroup, needRight, noteDone, switches } from "./group-access.ts"
import { groupLog } from "./group-log.ts"
import { keepKeys } from "./new-chats.ts"

const SLOW_STEPS = [0, 10, 30, 60, 300, 900, 3600]
const LOG_PAGE = 50

const onOff = (on: boolean | undefined) => (on ? "включил(а)" : "выключил(а)")

/** What a change of the group's settings does, for the log. */
function changesOf(chat: ChatRecord, next: Partial<ChatRecord>): string[] {
  // Texts are built for all these fields, also those the change doesn't contain; only names
  // present in `next` are looked up below.
  const lines: Partial<Record<keyof ChatRecord, string>> = {
    name: `переименовал(а) группу в «${next.name}»`,
    about: "изменил(а) описание",
    avatar: next.avatar ? "сменил(а) фото" : "удалил(а) фото",
    perms: "изменил(а) права участников",
    slow_sec: next.slow_sec ? `включил(а) медленный режим: раз в ${next.slow_sec} с` : "выключил(а) медленный режим",
    topics: `${onOff(next.topics)} темы`,
    auto_join: `${onOff(next.auto_join)} приём заявок без нажатий`,
  }
  const changed = Object.keys(next) as (keyof ChatRecord)[]
  return changed.flatMap((name) => {
    // Unset, empty, 0 and false all count as null, so going from no slow mode to 0 logs nothing.
    // Comparing as JSON judges `perms` by content, not by object.
    const isSame = JSON.stringify(chat[name] || null) === JSON.stringify(next[name] || null)
    return isSame ? [] : (lines[name] ?? [])
  })
}

/** Groups themselves: their keys, settings and log. */
export function groups(app: Service) {
  const { http } = app
  const store = chatStore(app)

  http.post("/api/groups/:id{[0-9]+}/keys", (call) => {
    const { chat, me } = enterGroup(app, call)
    const version = Number(call.body.key_version)
    const keys = keysOf(call.body.keys).map((key) => ({ ...key, key_version: version }))
    const members = store.membersOf(chat.id).map((member) => member.user_id)
    // The sealing device may not have heard yet who rotated, came or left: it starts again from the new record.
    if (version !== chat.key_version + 1 || !keysForExactly(keys, members)) {
      throw new Failure(409, "Ключ группы уже сменился", "KEY_CHANGED")
    }
    // While `rekey` is set, any member may rotate; otherwise it takes an admin.
    if (!chat.rekey && !isAdmin(me)) throw forbidden()
    keepKeys(app, chat, call.user.id, keys)
    // Raising the version settles races: if two devices both send 5 while the group is at 4, the
    // second is refused because 6 is now expected.
    chat.key_version = version
    chat.rekey = false
    store.chats.put(chat)
    announceChat(app, chat)
  })

  http.get("/api/groups/:id{[0-9]+}/log", (call): GroupLogReply => {
    const { chat, me } = enterGroup(app, call)
    if (!isAdmin(me)) throw forbidden()
    const before = Number(call.query.before ?? Infinity)
    // The log runs oldest first, so the page is cut from its end and then reversed to show the
    // newest on top. The smallest id shown is the `before` of the next page.
    const older = groupLog(app, chat.id).filter((entry) => entry.id < before)
    return {
      entries: older
        .slice(-LOG_PAGE)
        .reverse()
        .map(({ id, actor_id, text, created_at }) => ({
          id,
          text,
          created_at,
          actor: personOf(app, call.user.id, actor_id),
        })),
      more: older.length > LOG_PAGE,
    }
  })

  http.patch(
    "/api/groups/:id{[0-9]+}",
    async (call) => {
      // Form values are strings or files, so the fields compared with `true` below can be switched
      // on only from a JSON body.
      const fields: Record<string, unknown> = call.form ? Object.fromEntries(call.form) : call.body
      // The one wait comes before the group is entered. From there on, checks and changes run
      // without a pause, so membership and rights can't go stale in between.
      const photo = fields.avatar instanceof File ? await readPhoto(fields.avatar) : null
      const entry = enterGroup(app, call)
      const { chat, me } = entry
      const has = (...names: string[]) => names.some((name) => fields[name] !== undefined)
      // Name, description and photo are open to whoever may() lets through, while member
      // permissions, slow mode and topics need the admin right.
      if (has("name", "about", "avatar", "remove_avatar") && !may(chat, me, "info")) throw forbidden()
      if (has("perms", "slow_sec", "topics")) needRight(entry, "info")
      if (has("auto_join")) needRight(entry, "invite")

      const next: Partial<ChatRecord> = {}
      if (has("name")) next.name = textOf(fields.name, "название", 64)
      if (has("about")) next.about = textOf(fields.about, "описание", 500, false)
      if (has("perms")) next.perms = { ...chat.perms, ...switches(fields.perms, MEMBER_PERMS) }
      if (has("slow_sec")) next.slow_sec = Number(fields.slow_sec)
      if (has("slow_sec") && !SLOW_STEPS.includes(next.slow_sec!)) throw badInput("Неизвестный срок")
      if (has("topics")) next.topics = fields.topics === true
      if (has("auto_join")) next.auto_join = fields.auto_join === true
      // Comes after the checks that can refuse the request, so a bad field doesn't cost the group
      // its present photo.
      if (photo || fields.remove_avatar === true) {
        dropFile(app.state, chat.avatar)
        // Without a new photo this is null, which clears the address when copied onto the chat.
        next.avatar = photo && fileUrl(keepFile(app.state, photo))
      }
      // Has to run before the assignment below: afterwards old and new would be equal and nothing
      // would be logged.
      for (const line of changesOf(chat, next)) noteDone(app, entry, line)
      Object.assign(chat, next)
      return keepChat(app, entry)
    },
    { limit: photoLimit() },
  )
}
