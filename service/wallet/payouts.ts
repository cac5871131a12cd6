import { checkTonAddress } from "../../client/src/wallet/shared/ton-address.ts"
import type { Payout, PayoutsReply } from "../../contract/wallet.ts"
import { badInput } from "../base/failure.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import {
  balanceOf,
  cashableOf,
  checkPrice,
  confirmSum,
  type Held,
  MILLION,
  readAmount,
  settleEntry,
  take,
} from "../people/balances.ts"

/** A payout of this sum plays one that the network refuses: the money comes back. */
const REFUSED = 13 * MILLION
const SENT_MS = 5000
const FEE = RULES.payout.fee * MILLION
const STATUS_TEXTS: Record<Payout["status"], string> = {
  waiting: "В обработке",
  sent: "Отправлено",
  failed: "Не отправлено",
  cancelled: "Отменено",
}

interface PayoutRecord extends Held, Pick<Payout, "address" | "status" | "reason" | "created_at"> {
  /** The person's entry in the ledger. */
  id: number
  user_id: number
  /** Milliseconds. */
  due: number
}

export function payouts(app: Service) {
  const { http, accounts, clock, state } = app
  const table = state.table<PayoutRecord>("payouts")
  const payoutsOf = table.index(({ user_id }) => user_id)

  const payoutFor = ({ id, sum, address, status, reason, created_at }: PayoutRecord): Payout => ({
    id,
    address,
    status,
    reason,
    created_at,
    receive: (sum - FEE) / MILLION,
    status_text: STATUS_TEXTS[status],
    tx_url: status === "sent" ? `https://ton.example/transaction/${id}` : null,
  })
  const listFor = (userId: number): PayoutsReply => ({
    items: payoutsOf(userId).reverse().map(payoutFor),
    withdrawable: cashableOf(app, userId) / MILLION,
  })
  http.get("/api/vlm/payouts", ({ user }) => listFor(user.id))

  http.post(
    "/api/vlm/payouts",
    async ({ user, body }): Promise<PayoutsReply> => {
      const sum = readAmount(body.amount)
      const address = String(body.address ?? "").trim()
      if (!(sum >= RULES.payout.min * MILLION)) throw badInput(`Вывести можно от ${RULES.payout.min} USDT`)
      if (checkTonAddress(address) !== "right") throw badInput("Проверьте адрес: такого в сети TON нет")
      checkPrice(FEE, body.expected_price, "Комиссия сети изменилась:")
      await confirmSum(app, user.id, sum, body.auth_key)
      if (sum <= balanceOf(app, user.id) && sum > cashableOf(app, user.id)) {
        throw badInput("В USDT выводятся только пополнения USDT и выигрыши в казино")
      }
      const note = `${address.slice(0, 6)}…${address.slice(-4)}`
      const payment = { sum, type: "withdraw", status: "pending", fee: FEE / MILLION, note } as const
      const { entry, held } = take(app, user.id, payment, { cashable: true })
      const created_at = entry.at
      const due = clock.now() + SENT_MS
      table.put({ id: entry.id, user_id: user.id, ...held, address, status: "waiting", created_at, due })
      return listFor(user.id)
    },
    { hasEnded: ({ items: [made] }: PayoutsReply) => table.get(made!.id)!.status === "failed" },
  )

  clock.everySecond(() => {
    for (const payout of table.filter(({ status, due }) => status === "waiting" && due <= clock.now())) {
      const { id, user_id, sum } = payout
      const failed = sum === REFUSED
      payout.status = failed ? "failed" : "sent"
      if (failed) payout.reason = "Сеть TON не приняла перевод, деньги вернулись на баланс"
      table.put(payout)
      settleEntry(app, id, failed ? { status: "failed", held: payout } : undefined)
      if (!accounts.users.get(user_id)) continue
      const what = `${((sum - FEE) / MILLION).toLocaleString("ru-RU")} USDT на ${payout.address}`
      tellPerson(app, user_id, failed ? `Вывод не удался: ${what}. ${payout.reason}.` : `Отправили ${what}.`)
    }
  })
}
