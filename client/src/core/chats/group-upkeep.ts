import type { Chat, JoinRequestsReply } from "@contract/chat.ts"
import { api } from "../net/api.ts"
import { approveJoinRequest, rekeyGroup } from "../vault/chat-keys.ts"

const PAUSE_MS = 60_000

interface Admission {
  /** How many ask to be let in, as the list told last. */
  requests: number
  /** The number is another one than when the last run began. */
  changed: boolean
  /** When that run began; milliseconds since 1970. */
  at?: number
  busy: boolean
}

/** Renews group keys and lets newcomers in, for the groups whose server record asks this device for it. */
export function createGroupUpkeep(): { check(chats: Chat[]): void; stop(): void } {
  const rekeying = new Set<number>()
  const rekeyFailedAt = new Map<number, number>()
  const admissions = new Map<number, Admission>()
  let groups: Chat[] = []
  let stopped = false

  const paused = (since: number | undefined) => since !== undefined && Date.now() - since < PAUSE_MS

  const changedSince = (chat: Chat) => groups.some((group) => group.id === chat.id && group !== chat)

  async function rekey(chat: Chat) {
    rekeying.add(chat.id)
    const version = await rekeyGroup(chat).catch((error: Error) => {
      console.warn("[rekey]", chat.id, error.message)
      rekeyFailedAt.set(chat.id, Date.now())
    })
    rekeying.delete(chat.id)
    // Refused as out of date. If the list told of the newer members while this ran, nobody would try again.
    if (version === null && changedSince(chat)) check(groups)
  }

  async function admit(chat: Chat, run: Admission) {
    Object.assign(run, { changed: false, at: Date.now(), busy: true })
    try {
      const { requests, key_versions = [1] } = await api<JoinRequestsReply>(`/api/groups/${chat.id}/requests`)
      for (const { user } of requests) {
        if (stopped) return
        if (user.identity_pub) await approveJoinRequest(chat, user, key_versions).catch(() => {})
      }
    } catch {
      // The next change of the list, or the next minute, tries again.
    } finally {
      run.busy = false
      // Who asked while this ran would otherwise wait until something else happens in the list.
      if (run.changed) check(groups)
    }
  }

  function check(chats: Chat[]) {
    if (stopped) return
    groups = chats.filter(({ type }) => type === "group")
    for (const chat of groups) {
      // The copy that this device kept has no members: the key would be sealed for nobody.
      if (chat.rekey && chat.members && !rekeying.has(chat.id) && !paused(rekeyFailedAt.get(chat.id))) void rekey(chat)

      const { requests = 0, my_role } = chat
      if (!chat.auto_join || (my_role !== "owner" && my_role !== "admin")) continue
      const run = admissions.get(chat.id) ?? { requests: 0, changed: false, busy: false }
      admissions.set(chat.id, run)
      run.changed ||= run.requests !== requests
      run.requests = requests
      if (requests > 0 && !run.busy && (run.changed || !paused(run.at))) void admit(chat, run)
    }
  }

  return {
    check,
    stop() {
      stopped = true
    },
  }
}
