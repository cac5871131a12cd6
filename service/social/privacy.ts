/*
 * Reads and changes a person's privacy settings, along with the two lists of exceptions to them.
 * Settings are patched by name against a table of rules, while exceptions are set one person at a
 * time. Both write the same record, so each starts from privacyOf and spreads its changes over it.
 */
import type { PrivacyReply } from "../../contract/privacy.ts"
import { badInput, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { personFor } from "../people/people.ts"
import { CALLERS, type PrivacyRecord, privacyOf, privacyTable } from "../people/person-records.ts"
import { announcePresence } from "./presence.ts"

const oneOf =
  (...values: string[]) =>
  (value: unknown) =>
    values.includes(String(value))
/**
 * null passes as "no time set"; 23:59 passes and 24:00 doesn't.
 */
const isClock = (value: unknown) => value === null || /^([01]\d|2[0-3]):[0-5]\d$/.test(String(value))
const RULES: Record<string, (value: unknown) => boolean> = {
  last_seen: oneOf("all", "nobody"),
  calls_audio: oneOf(...CALLERS),
  calls_video: oneOf(...CALLERS),
  notify_text: oneOf("show", "hide"),
  quiet_from: isClock,
  quiet_to: isClock,
  // Whole numbers from -840 to 840.
  tz_min: (value) => Number.isInteger(value) && Math.abs(Number(value)) <= 14 * 60,
}

export function privacy(app: Service) {
  const { http, accounts } = app
  const table = privacyTable(app)

  http.get("/api/privacy", ({ user }): PrivacyReply => {
    const { id, always, never, ...settings } = privacyOf(app, user.id)
    // Ids whose account is gone are dropped from the reply.
    const people = (ids: number[]) =>
      ids.flatMap((userId) => accounts.users.get(userId) ?? []).map((person) => personFor(app, id, person))
    return { ...settings, always: people(always), never: people(never) }
  })

  http.patch("/api/privacy", ({ user, body }): PrivacyReply => {
    // Unknown names are ignored rather than refused. Object.hasOwn keeps inherited names such as
    // "constructor" from counting as rules.
    const changes = Object.fromEntries(Object.entries(body).filter(([name]) => Object.hasOwn(RULES, name)))
    for (const [name, value] of Object.entries(changes))
      if (!RULES[name]!(value)) throw badInput("Неизвестная настройка")
    const record: PrivacyRecord = { ...privacyOf(app, user.id), ...changes }
    // Video is never freer than sound.
    if (CALLERS.indexOf(record.calls_video) < CALLERS.indexOf(record.calls_audio)) {
      // A place nearer the start of CALLERS than the sound setting is moved up to it. The reply is
      // built from changes, so it needs the same correction.
      record.calls_video = record.calls_audio
      changes.calls_video = record.calls_audio
    }
    table.put(record)
    if (changes.last_seen) announcePresence(app, user.id)
    return changes
  })

  http.put("/api/privacy/exceptions/:id{[0-9]+}", ({ user, params, body }) => {
    const id = Number(params.id)
    if (!accounts.users.get(id)) throw notFound("Пользователь не найден")
    const { mode } = body
    if (mode !== null && mode !== "always" && mode !== "never") throw badInput("Неизвестная настройка")
    const record = privacyOf(app, user.id)
    const without = (ids: number[]) => ids.filter((other) => other !== id)
    // The person leaves both lists before joining one, so an id is never in both or there twice.
    // With always [4, 7], mode "never" for 7 leaves [4] and puts 7 first in the other; null just
    // removes.
    const lists = { always: without(record.always), never: without(record.never) }
    if (mode) lists[mode].unshift(id)
    table.put({ ...record, ...lists })
  })
}
