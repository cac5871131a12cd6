import type { GiveawayRecord, GiveawayReply, GiveawayRequest } from "@contract/giveaway.ts"
import { withLock } from "@/core/base/async.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import type { ApiError } from "@/core/net/api.ts"
import { isSettled } from "@/core/net/one-effect.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { fmtCoin } from "./money.ts"
import { isUnanswered, type OpenPayment, openPayments, payOnce } from "./pay.ts"

// The service takes the coins with the request, and the group learns of them from a message that is written after its
// answer. Were that lost for good, nobody could take anything, and the coins would be locked for a day.

const PATH = "/api/vlm/giveaways"
type OpenGiveaway = OpenPayment<GiveawayRequest, GiveawayReply>

/** The person has said "not now". */
const declined = new Set<string>()
onAccountWipe(() => declined.clear())

/** Each is in the hands of one tab at a time: another one may be asking for the password. */
const inTurn = <T>(body: GiveawayRequest, job: () => Promise<T>) => withLock(`vm-giveaway ${JSON.stringify(body)}`, job)

export const startGiveaway = (body: GiveawayRequest) => inTurn(body, () => payOnce<GiveawayReply>(PATH, body))

/** The giveaway's request has no answer yet, and is repeated without the person. */
export const isGiveawayAwaited = (body: GiveawayRequest) => isUnanswered(PATH, body)

async function askAgain(
  { body, idemKey, isFresh, repeat }: OpenGiveaway,
  group: string,
): Promise<GiveawayReply | undefined> {
  if (isFresh) {
    try {
      // Without the proof the password would be asked for out of nowhere.
      return await repeat({ auth_key: "" })
    } catch (error) {
      if ((error as ApiError).code !== "PASSWORD_REQUIRED") throw error
    }
  }
  const isWanted = await askConfirm({
    title: `Раздача на ${fmtCoin(body.total)}`,
    text: `Связь прервалась, и в группе «${group}» о раздаче ещё не знают. Отправить её?`,
    confirmLabel: "Отправить",
    isUnasked: true,
  })
  if (isWanted) return repeat()
  declined.add(idemKey)
}

/** Goes on with those whose answer was lost. `nameOf`: the group's name, as long as the person is in it. */
export async function finishGiveaways(
  nameOf: (chatId: number) => string | undefined,
  onBegun: (giveaway: GiveawayRecord, chatId: number) => void,
): Promise<void> {
  const find = () => openPayments<GiveawayRequest, GiveawayReply>(PATH)
  for (const { body, idemKey } of find()) {
    const { chat_id, total } = body
    await inTurn(body, async () => {
      const open = find().find((other) => other.idemKey === idemKey)
      const group = nameOf(chat_id)
      if (!open || group === undefined || declined.has(idemKey)) return
      try {
        const reply = await askAgain(open, group)
        if (reply) onBegun(reply.giveaway, chat_id)
      } catch (error) {
        const { code, message } = error as ApiError
        if (code === "PASSWORD_CANCELLED") declined.add(idemKey)
        if (!isSettled(error as ApiError)) return
        void askConfirm({ title: `Раздача на ${fmtCoin(total)} не началась`, text: message, alert: true })
      }
    })
  }
}
