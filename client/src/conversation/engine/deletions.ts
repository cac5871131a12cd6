import { runFew } from "@/core/base/async.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { ApiError, api } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { getAccountId } from "@/core/net/session.ts"
import { NO_CONNECTION } from "@/core/net/transport.ts"
import { keptRequests } from "@/core/vault/kept-requests.ts"

interface Deletion {
  path: string
  method: string
}

/**
 * By message, until the service has answered. The message is gone from the list: whoever looks away, or closes the page,
 * believes that nobody sees it any more.
 */
const wanted = keptRequests<Deletion>("deletions")
askBeforeLoss(() => Object.keys(wanted.read()).length > 0)
const underway = new Set<string>()

/** A page of messages from the service may still hold the message. */
export const isBeingDeleted = wanted.has

/**
 * Of a hundred at once a slow line would answer only the first ones in time. Each press has a line of its own: what went
 * to the wrong chat must not wait behind others.
 */
export const deletionLine = () => runFew(4)
type Line = ReturnType<typeof deletionLine>

async function request(id: string, { path, method }: Deletion, inLine: Line): Promise<void> {
  const account = getAccountId()
  underway.add(id)
  try {
    await inLine(() => {
      // Whoever has signed in since must not delete what the person before wanted to.
      if (account !== getAccountId()) throw new ApiError(NO_CONNECTION)
      return api(path, { method })
    })
    wanted.keep(id, null)
  } catch (error) {
    if (!isAnswered(error as ApiError)) return
    wanted.keep(id, null)
    // Another tab or an earlier try has deleted it.
    if ((error as ApiError).status !== 404) throw error
  } finally {
    underway.delete(id)
  }
}

/** Fails when the service refuses. Without an answer the deletion is tried again until there is one. */
export function deleteOnServer(id: number, deletion: Deletion, inLine: Line): Promise<void> {
  wanted.keep(id, deletion)
  return request(String(id), deletion, inLine)
}

/** Goes on with deletions that got no answer, and with those that a closed page has left. */
export async function finishDeletions(): Promise<void> {
  const inLine = deletionLine()
  const left = Object.entries(wanted.read()).filter(([id]) => !underway.has(id))
  await Promise.allSettled(left.map(([id, deletion]) => request(id, deletion, inLine)))
}
