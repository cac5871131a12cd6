import { runSerial } from "@/core/base/async.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { keptRequests } from "@/core/vault/kept-requests.ts"

interface Deletion {
  path: string
  method: string
}

/** By message. It is gone from the list: whoever closes the page over it believes that nobody sees it any more. */
const wanted = keptRequests<Deletion>("deletions")
const CLOSED_MS = 1000
const underway = new Set<string>()
askBeforeLoss(() => underway.size > 0)

/** Of a hundred at once a slow line would answer only the first ones in time. */
const inTurn = runSerial()

async function request(id: string, { path, method }: Deletion): Promise<void> {
  underway.add(id)
  try {
    await inTurn(() => api(path, { method }))
  } catch (error) {
    // Another tab or an earlier try has deleted it.
    if ((error as ApiError).status !== 404) throw error
  } finally {
    underway.delete(id)
  }
}

export async function deleteOnServer(id: number, deletion: Deletion): Promise<void> {
  wanted.keep(id, deletion)
  const forget = () => wanted.keep(id, null)
  try {
    await request(String(id), deletion)
    forget()
  } catch (error) {
    // A page that is being closed hears of a failure too, and its deletion has to be gone on with. So what is asked for
    // is forgotten only after a while, which such a page doesn't live to see.
    if (isAnswered(error as ApiError)) forget()
    else setTimeout(forget, CLOSED_MS)
    throw error
  }
}

/** Goes on with what a page was closed over. */
export async function finishDeletions(): Promise<void> {
  for (const [id, deletion] of Object.entries(wanted.read())) {
    if (underway.has(id)) continue
    const error = await request(id, deletion).catch((error: ApiError) => error)
    if (!error || isAnswered(error)) wanted.keep(id, null)
  }
}
