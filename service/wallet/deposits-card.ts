import type { CardLiveState, RubDepositReply } from "../../contract/deposits.ts"
import { badInput, Failure } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import type { Service } from "../base/service.ts"
import { depositTable, depositView, ownDeposit, stageOf, type Verdict } from "./deposits-store.ts"

/** The codes that the bank knows; any other is wrong. */
const CODES: Record<string, Verdict> = { 1234: "right", 5555: "late", 9999: "declined" }

const digitsOf = (value: unknown) => (typeof value === "string" && /^\d+$/.test(value) ? value : "")
const notNow = (text: string) => new Failure(409, text, "NOT_NOW")

/** Plays the bank's page. What is typed into it is looked at and forgotten. */
export function cardDeposits(app: Service) {
  const { http, clock } = app
  const table = depositTable(app)
  const path = "/api/vlm/deposit/rub/:id"

  const takeCard = ({ user, params, body, origin }: Call): RubDepositReply => {
    const deposit = ownDeposit(app, user.id, params.id)
    if (deposit.end || deposit.step !== "card") throw notNow("По этой заявке карта уже передана")
    const [pan, exp, cvc] = [digitsOf(body.pan), digitsOf(body.exp), digitsOf(body.cvc)]
    if (pan.length < 16 || exp.length !== 4 || cvc.length < 3) throw badInput("Проверьте данные карты")
    return { deposit: depositView(app, table.put({ ...deposit, step: "queued", step_at: clock.now() }), origin) }
  }
  http.post(`${path}/card`, takeCard, { secret: ["pan", "exp", "cvc"] })

  http.get(`${path}/card-live`, ({ user, params }): CardLiveState => {
    const deposit = ownDeposit(app, user.id, params.id)
    const { step, end, codes, code_error, reason } = deposit
    const isTyped = step === "typing" || step === "checking"
    return {
      stage: stageOf(deposit),
      ready: !end && (step === "code" || isTyped),
      checking: !end && (isTyped || step === "confirmed"),
      typing: step === "typing",
      bank_step:
        step === "opening" ? "loading" : step === "checking" ? "processing" : step === "confirmed" ? "ok" : null,
      code_error: step === "code" ? code_error : null,
      codes_entered: codes,
      done: step === "sent",
      failed: end === "failed",
      declined: end === "failed",
      reason_text: reason,
    }
  })

  const waiting = (userId: number, id: string | undefined) => {
    const deposit = ownDeposit(app, userId, id)
    if (deposit.end || deposit.step !== "code") throw notNow("Банк сейчас не ждёт код")
    return deposit
  }
  const takeCode = ({ user, params, body }: Call) => {
    const deposit = waiting(user.id, params.id)
    const code = digitsOf(body.code)
    if (!code) throw badInput("Введите код")
    const verdict = CODES[code] ?? "wrong"
    table.put({ ...deposit, verdict, codes: deposit.codes + 1, step: "typing", step_at: clock.now() })
  }
  http.post(`${path}/card-code`, takeCode, { secret: ["code"] })
  http.post(`${path}/card-resend`, ({ user, params }) => {
    table.put({ ...waiting(user.id, params.id), code_error: undefined })
  })
}
