import type { BotsFoundReply, User, UsersReply } from "@contract/user.ts"
import { sleep } from "@/core/base/async.ts"
import { plainName } from "@/core/base/format.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"

const PAUSE_MS = 250
const SHORTEST = 2

type FoundBot = BotsFoundReply["bots"][number]

const NOBODY: { users: User[]; bots: FoundBot[] } = { users: [], bots: [] }

/** What the server finds for the text as it is typed; asked once the person pauses. */
export function useFoundPeople(text: string, { people, bots }: { people: boolean; bots: boolean }) {
  const typed = text.trim()
  const name = plainName(text)
  const { data = NOBODY, ...state } = useLoad(
    async (signal) => {
      const wanted = { people: people && name.length >= SHORTEST, bots: bots && typed.length >= SHORTEST }
      if (!wanted.people && !wanted.bots) return NOBODY
      await sleep(PAUSE_MS, signal)
      const ask = <T>(path: string, query: string) => api<T>(`${path}?q=${encodeURIComponent(query)}`, { signal })
      const [foundPeople, foundBots] = await Promise.all([
        wanted.people ? ask<UsersReply>("/api/users", name) : NOBODY,
        // People are what is looked for: without the bots the search is still worth showing.
        wanted.bots ? ask<BotsFoundReply>("/api/bots/find", typed).catch(() => NOBODY) : NOBODY,
      ])
      return { users: foundPeople.users, bots: foundBots.bots }
    },
    [typed, name, people, bots],
  )
  // What an earlier text found would pass for the answer to this one.
  return { ...(state.error ? NOBODY : data), ...state, tooShort: typed.length < SHORTEST }
}
