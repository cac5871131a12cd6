/*
 * Serves a person's received and sent gifts, and lets the receiver set whether one is shown on the
 * profile.
 */
import type { GiftsReply, KeptGift } from "../../contract/gifts.ts"
import { notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { MILLION } from "../people/balances.ts"
import { cardOf, type GivenGift, givenGifts } from "../wallet/gifts.ts"

/** What a person was given and has given, newest first. */
export function giftsList(app: Service) {
  const { table, to, from } = givenGifts(app)
  const recordOf = (gift: GivenGift): KeptGift => {
    const { id, price, created_at, shown_on_profile } = gift
    return { ...cardOf(app, gift), id, price_vlm: price / MILLION, created_at, shown_on_profile }
  }

  app.http.get("/api/gifts", ({ user }): GiftsReply => {
    const received = to(user.id).reverse().map(recordOf)
    return { received, sent: from(user.id).reverse().map(recordOf), stats: { received: received.length } }
  })
  app.http.patch("/api/gifts/:id{[0-9]+}", ({ user, params, body }) => {
    const gift = table.get(Number(params.id))
    // An unknown id gives undefined, which equals no user's id, so a missing gift and somebody
    // else's get the same answer.
    if (gift?.to_id !== user.id) throw notFound("Такого подарка нет")
    // Only a literal true shows the gift; an absent field or the text "true" hides it.
    table.put({ ...gift, shown_on_profile: body.shown_on_profile === true })
  })
}
