import type { GiftCatalog, GiftReply } from "../../contract/gifts.ts"
import type { GiftRecord } from "../../contract/message.ts"
import type { User } from "../../contract/user.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { checkMayWrite, openChat, postMessage } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { personOf } from "../chats/chat-views.ts"
import { checkPrice, confirmSum, give, MILLION, readAmount, take } from "../people/balances.ts"
import { receiverOf } from "./receivers.ts"

interface Ware {
  id: number
  emoji: string
  title: string
  /** Whole units. */
  price: number
  /** Of a limited gift: how many copies there will ever be. */
  supply?: number
}

const CATALOG: Ware[] = [
  { id: 1, emoji: "🌹", title: "Роза", price: 1 },
  { id: 2, emoji: "🧸", title: "Мишка", price: 2.5 },
  { id: 3, emoji: "🎂", title: "Торт", price: 3 },
  { id: 4, emoji: "🍾", title: "Шампанское", price: 5 },
  { id: 5, emoji: "💐", title: "Букет", price: 8 },
  { id: 6, emoji: "💎", title: "Алмаз", price: 15 },
  { id: 7, emoji: "🐉", title: "Дракон", price: 25, supply: 100 },
  { id: 8, emoji: "🦄", title: "Единорог", price: 12, supply: 3 },
]
const MOST_ATTACHED = 1000

/** What somebody was given, and by whom. */
export interface GivenGift {
  id: number
  catalog_id: number
  from_id: number
  to_id: number
  anonymous: boolean
  /** Millionths. */
  price: number
  attached: number
  message?: string
  edition_no?: number
  created_at: string
  shown_on_profile: boolean
}

export const givenGifts = shared(({ state }) => {
  const table = state.table<GivenGift>("gifts")
  return {
    table,
    to: table.index(({ to_id }) => to_id),
    from: table.index(({ from_id }) => from_id),
    sold: table.index(({ catalog_id }) => catalog_id),
  }
})

/** On the person's profile. */
export const shownGifts = (app: Service, userId: number) =>
  givenGifts(app)
    .to(userId)
    .filter((gift) => gift.shown_on_profile)
    .map(({ id, catalog_id }) => {
      const { emoji, title } = CATALOG.find((ware) => ware.id === catalog_id)!
      return { id, emoji, title }
    })

/** As its card shows it. */
export function cardOf(app: Service, gift: GivenGift): GiftRecord {
  const { emoji, title, supply } = CATALOG.find(({ id }) => id === gift.catalog_id)!
  const { edition_no, attached, message, anonymous } = gift
  // By now either of them may have deleted their account.
  const nameOf = (userId: number): User => {
    const { id, username, display_name, avatar } = personOf(app, userId, userId)
    return { id, username, display_name, avatar }
  }
  return {
    emoji,
    title,
    supply,
    edition_no,
    message,
    from: anonymous ? null : nameOf(gift.from_id),
    to: nameOf(gift.to_id),
    attached_vlm: attached ? attached / MILLION : undefined,
  }
}

export function gifts(app: Service) {
  const { http, accounts, clock, state } = app
  const { table, sold } = givenGifts(app)

  http.get("/api/gifts/catalog", (): GiftCatalog => {
    const catalog = CATALOG.map(({ id, emoji, title, price: price_vlm, supply }) => {
      const limits = supply ? { supply, left: supply - sold(id).length } : {}
      return { id, emoji, title, price_vlm, kind: supply ? ("limited" as const) : ("regular" as const), ...limits }
    })
    return { catalog, max_attach_vlm: MOST_ATTACHED }
  })

  http.post("/api/gifts/send", async ({ user, body }): Promise<GiftReply> => {
    const ware = CATALOG.find(({ id }) => id === body.catalog_id)
    if (!ware) throw notFound("Такого подарка нет")
    const price = ware.price * MILLION
    const attached = readAmount(body.attach_vlm ?? 0)
    if (!(attached <= MOST_ATTACHED * MILLION)) throw badInput(`Вложить можно до ${MOST_ATTACHED} USDT VLM`)
    const message = textOf(body.message, "подпись", 300, false) || undefined
    checkPrice(price + attached, body.expected_price)
    await confirmSum(app, user.id, price + attached, body.auth_key)

    const to = receiverOf(app, user, accounts.users.get(Number(body.to_id)))
    const entry = body.chat_id === undefined ? null : openChat(app, user.id, body.chat_id)
    if (entry && chatStore(app).between(user.id, to.id) !== entry.chat) throw badInput("Это чат с другим человеком")
    if (entry) checkMayWrite(app, entry)
    const before = sold(ware.id).length
    if (ware.supply && before >= ware.supply) throw new Failure(409, "Этот подарок распродан", "SOLD_OUT")

    const about = { type: "gift", note: `${ware.emoji} ${ware.title}` } as const
    take(app, user.id, { ...about, sum: price + attached, party_id: to.id })
    const anonymous = body.anonymous === true
    const gift = table.put({
      price,
      attached,
      message,
      anonymous,
      catalog_id: ware.id,
      from_id: user.id,
      to_id: to.id,
      id: state.nextId("gifts"),
      edition_no: ware.supply && before + 1,
      created_at: clock.stamp(),
      shown_on_profile: true,
    })
    if (attached > 0) give(app, to.id, { ...about, sum: attached, party_id: anonymous ? undefined : user.id })

    const card = cardOf(app, gift)
    const draft = { type: "system", content: `Подарок: ${about.note}`, meta: { gift: card } } as const
    // The chat of the two would tell whom it comes from.
    if (entry && !anonymous) postMessage(app, entry.chat, user.id, draft)
    else tellPerson(app, to.id, draft.content, draft)
    return { gift: card }
  })
}
