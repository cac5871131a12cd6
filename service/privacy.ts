import type { PrivacyReply } from "../contract/privacy.ts"
import { badInput } from "./failure.ts"
import type { Service } from "./service.ts"

type Check = (value: unknown) => boolean
const isTime: Check = (value) => value === null || /^([01]\d|2[0-3]):[0-5]\d$/.test(String(value))

const FIELDS: Record<keyof PrivacyReply, Check> = {
  notify_text: (value) => value === "show" || value === "hide",
  quiet_from: isTime,
  quiet_to: isTime,
  tz_min: (value) => Number.isInteger(value) && Math.abs(Number(value)) <= 14 * 60,
}

export function privacy({ http, state }: Service) {
  const records = state.table<{ id: number; choices: PrivacyReply }>("privacy")
  const choicesOf = (userId: number) => records.get(userId)?.choices ?? {}

  http.get("/api/privacy", ({ user }): PrivacyReply => choicesOf(user.id))

  http.patch("/api/privacy", ({ user, body }): PrivacyReply => {
    const changed = Object.entries(body)
    for (const [name, value] of changed) {
      if (!Object.hasOwn(FIELDS, name) || !FIELDS[name as keyof PrivacyReply](value))
        throw badInput("Неверная настройка")
    }
    records.put({ id: user.id, choices: { ...choicesOf(user.id), ...body } })
    return Object.fromEntries(changed)
  })
}
