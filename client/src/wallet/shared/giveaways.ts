import type { GiveawayRecord, GiveawayReply, GiveawayRequest } from "@contract/giveaway.ts"
import { keptRequests } from "@/conversation/shared/kept-requests.ts"
import { withLock } from "@/core/base/async.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { type ApiError, api, newSendId as idem } from "@/core/net/api.ts"
import { isSettled } from "@/core/net/one-effect.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { fmtCoin } from "./money.ts"

// The service takes the coins with the request, and the group learns of them from a message that is written after its
// answer. Were that lost for good, nobody could take anything, and the coins would be locked for a day.

const PATH = "/api/vlm/giveaways"
/** Whoever has pressed so long ago is asked again. */
const FRESH_MS = 10 * 60_000
/** Then the service forgets its answers: a repeat would be another giveaway. */
const KEEP_MS = 20 * 3600_000

interface Press {
  idemKey: string
  /** Milliseconds since 1970. */
  at: number
}

const presses = keptRequests<Press>("giveaways")
/** The person has said "not now". */
const declined = new Set<string>()
onAccountWipe(() => declined.clear())

/** One at a time, across all tabs: the other one may be asking for the password. */
const inTurn = <T>(job: () => Promise<T>) => withLock("vm-giveaways", job)

async function ask(asked: string, idemKey: string, proof?: { auth_key: string }): Promise<GiveawayRecord> {
  const body = { ...(JSON.parse(asked) as GiveawayRequest), idempotency_key: idemKey, ...proof }
  try {
    const { giveaway } = await api<GiveawayReply>(PATH, { method: "POST", body, idemKey })
    presses.keep(asked, null)
    return giveaway
  } catch (error) {
    if (isSettled(error as ApiError)) presses.keep(asked, null)
    throw error
  }
}

/** It has no answer yet, and is asked for again by itself. */
export const isGiveawayAwaited = (body: GiveawayRequest) => JSON.stringify(body) in presses.read()

export async function startGiveaway(body: GiveawayRequest): Promise<GiveawayRecord> {
  const asked = JSON.stringify(body)
  const known = presses.read()[asked]
  const press = known ?? { idemKey: idem(), at: Date.now() }
  presses.keep(asked, press)
  try {
    return await inTurn(() => ask(asked, press.idemKey))
  } catch (error) {
    // The service has only asked for the password.
    if (!known && (error as ApiError).code?.startsWith("PASSWORD_")) presses.keep(asked, null)
    throw error
  }
}

async function askAgain(asked: string, { idemKey, at }: Press, group: string): Promise<GiveawayRecord | null> {
  if (Date.now() - at < FRESH_MS) {
    try {
      // Without the proof the password would be asked for out of nowhere.
      return await ask(asked, idemKey, { auth_key: "" })
    } catch (error) {
      if ((error as ApiError).code !== "PASSWORD_REQUIRED") throw error
    }
  }
  const { total } = JSON.parse(asked) as GiveawayRequest
  const isWanted = await askConfirm({
    title: `Раздача на ${fmtCoin(total)}`,
    text: `Связь прервалась, и в группе «${group}» о раздаче ещё не знают. Отправить её?`,
    confirmLabel: "Отправить",
  })
  if (isWanted) return ask(asked, idemKey)
  declined.add(asked)
  return null
}

/** Goes on with those whose answer was lost. `nameOf`: the group's name, as long as the person is in it. */
export async function finishGiveaways(
  nameOf: (chatId: number) => string | undefined,
  onBegun: (giveaway: GiveawayRecord, chatId: number) => void,
): Promise<void> {
  if (Object.keys(presses.read()).length === 0) return
  await inTurn(async () => {
    for (const [asked, press] of Object.entries(presses.read())) {
      const { chat_id, total } = JSON.parse(asked) as GiveawayRequest
      const group = nameOf(chat_id)
      if (Date.now() - press.at > KEEP_MS) presses.keep(asked, null)
      else if (group !== undefined && !declined.has(asked)) {
        try {
          const giveaway = await askAgain(asked, press, group)
          if (giveaway) onBegun(giveaway, chat_id)
        } catch (error) {
          const { code, message } = error as ApiError
          if (code === "PASSWORD_CANCELLED") declined.add(asked)
          if (!isSettled(error as ApiError)) continue
          void askConfirm({ title: `Раздача на ${fmtCoin(total)} не началась`, text: message, alert: true })
        }
      }
    }
  })
}
