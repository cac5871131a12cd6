/*
 * Lets a computer sign in through a phone that is already signed in. The computer starts an offer
 * and polls it with a secret; the phone opens the offer by its code, which ties it to that person,
 * and then approves or denies it. Approval opens the session at once and leaves the answer in the
 * offer for the next poll. Offers live in memory only, so a restart forgets them.
 */
import type { AuthReply, QrPollReply, QrRequestReply, QrStartReply } from "../../contract/auth.ts"
import { hashOf, newSecret } from "../base/accounts.ts"
import { serverTime } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { isSealed } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { randomCode } from "./recovery.ts"
import { type Device, deviceOf, endSession, openSession } from "./sessions.ts"

const OFFER_SECONDS = 180
/**
 * 32 bytes in base64url without padding.
 */
const PUB = /^[A-Za-z0-9_-]{43}$/

/**
 * Goes from waiting to opened, when user_id is set, and then to denied or approved, never both.
 * The taken mark tells the sweep that the computer has fetched its answer.
 */
interface Offer {
  pub: string
  secretHash: string
  device: Device
  at: number
  /** Who opened the request: nobody else may decide any more. */
  user_id?: number
  denied?: boolean
  approval?: { sealed: string; answer: AuthReply; taken?: boolean }
}

/** A computer signs in with the help of a phone. The identity key passes through here sealed for the computer. */
export function qr(app: Service) {
  const { http, clock, accounts } = app
  const offers = new Map<string, Offer>()

  // An unknown code and one older than 180 seconds get the same answer.
  const offerOf = (code: string | undefined): Offer => {
    const offer = offers.get(code ?? "")
    if (offer && offer.at + OFFER_SECONDS * 1000 > clock.now()) return offer
    throw new Failure(410, "Код устарел — обновите его", "EXPIRED")
  }
  clock.everySecond(() => {
    for (const [code, { at, approval }] of offers) {
      // Offers stay for twice their time. One approved at second 179 can still be polled at second
      // 200, though it can no longer be opened or decided; after second 360 it goes.
      if (at + 2 * OFFER_SECONDS * 1000 >= clock.now()) continue
      offers.delete(code)
      // Approval has opened a session already. If the computer never fetched it, nobody holds its
      // tokens, so it is ended instead of staying in the person's list.
      const unused = approval && !approval.taken && accounts.sessions.get(approval.answer.session_id)
      if (unused) endSession(app, unused)
    }
  })

  http.open.post("/api/qr/start", (call): QrStartReply => {
    if (!PUB.test(String(call.body.pub))) throw badInput("Ключ компьютера повреждён")
    const code = randomCode(8)
    const secret = newSecret()
    const device = deviceOf(call)
    offers.set(code, { pub: String(call.body.pub), secretHash: hashOf(secret), device, at: clock.now() })
    return { code, secret, expires_in: OFFER_SECONDS }
  })

  http.open.post("/api/qr/:code/poll", ({ params, body }): QrPollReply => {
    // Approved in its last second, it is still there for the computer.
    const known = offers.get(params.code ?? "")
    const offer = known?.approval ? known : offerOf(params.code)
    // The code is shown to the phone, but only the computer that started the offer got the secret.
    // Knowing the code is not enough to fetch the session.
    if (hashOf(String(body.secret)) !== offer.secretHash) throw forbidden()
    if (offer.denied) return { status: "denied" }
    if (!offer.approval) return { status: "waiting", seen: offer.user_id !== undefined }
    // The person may have ended the new session before the computer asked.
    if (!accounts.sessions.get(offer.approval.answer.session_id)) return { status: "denied" }
    offer.approval.taken = true
    return { status: "approved", sealed: offer.approval.sealed, ...offer.approval.answer }
  })

  http.get("/api/qr/:code", ({ user, params }): QrRequestReply => {
    const offer = offerOf(params.code)
    // The first to open the offer keeps it; the same person may open it again.
    if (offer.user_id !== undefined && offer.user_id !== user.id) throw notFound("Этот запрос открыл другой человек")
    offer.user_id = user.id
    return { pub: offer.pub, device: offer.device.device, created_at: serverTime(offer.at) }
  })

  const decide = (code: string | undefined, userId: number): Offer => {
    const offer = offerOf(code)
    // Also refuses an offer that nobody has opened, as user_id is then undefined.
    if (offer.user_id !== userId) throw forbidden()
    if (offer.denied || offer.approval) throw new Failure(409, "Этот запрос уже решён", "DECIDED")
    return offer
  }

  http.post("/api/qr/:code/approve", ({ user, session, params, body }) => {
    const offer = decide(params.code, user.id)
    // The phone names the key it has sealed for. With another one the computer could not open what
    // it gets.
    if (body.pub !== offer.pub) throw badInput("Ключ компьютера не совпадает — вход небезопасен")
    if (!isSealed(body.sealed)) throw badInput("Ключ повреждён")
    // At once: the phone then counts the new device among the others.
    const answer = openSession(app, accounts.logins.get(user.id)!, offer.device, false, session.id)
    offer.approval = { sealed: body.sealed, answer }
  })

  http.post("/api/qr/:code/deny", ({ user, params }) => {
    decide(params.code, user.id).denied = true
  })
}
