import type { Chat } from "@contract/chat.ts"
import { plainName } from "@/core/base/format.ts"
import { readSum } from "@/wallet/shared/money.ts"

/** The settings as they stand in the form. */
export interface ChannelForm {
  name: string
  about: string
  username: string
  category: string
  ads_enabled: boolean
  signatures: boolean
  comments: boolean
  is_public: boolean
  adult: boolean
  sub_price: string
  closed: boolean
  private_price: string
}

const priceText = (price: number | undefined) => (price ? String(price) : "")

export const formOf = (chat: Chat): ChannelForm => ({
  name: chat.name,
  about: chat.about ?? "",
  username: chat.username ?? "",
  category: chat.category ?? "",
  ads_enabled: Boolean(chat.ads_enabled),
  signatures: Boolean(chat.signatures),
  comments: Boolean(chat.comments),
  is_public: Boolean(chat.is_public),
  adult: Boolean(chat.adult),
  sub_price: priceText(chat.sub_price),
  closed: Boolean(chat.closed),
  private_price: priceText(chat.private_price),
})

/** "12,5" is 12.5, nothing is 0. Fails for what is no number: left out, it would pass for saved. */
function priceOf(text: string, what: string): number {
  const price = readSum(text)
  if (price === null) throw new Error(`Не понимаю цену: ${what}`)
  return price
}

/** What differs from the channel, and what every save sends. */
function changesOf(chat: Chat, form: ChannelForm, isOwner: boolean): [name: string, value: string][] {
  const { name, about, category, ads_enabled, signatures, comments, is_public, adult, closed } = form
  const username = plainName(form.username)
  const fields: [string, string | boolean][] = [
    ["name", name.trim()],
    ["about", about.trim()],
    ["category", category],
    ["ads_enabled", ads_enabled],
    ["signatures", signatures],
    ["comments", comments],
    ["is_public", is_public || username !== ""],
  ]
  if (form.username !== (chat.username ?? "")) fields.push(["username", username])
  if (isOwner && adult !== Boolean(chat.adult)) fields.push(["adult", adult])
  if (isOwner && chat.adult) {
    const subPrice = priceOf(form.sub_price, "подписка")
    const privatePrice = priceOf(form.private_price, "приват")
    if (subPrice !== (chat.sub_price ?? 0)) fields.push(["sub_price", String(subPrice)])
    if (closed !== Boolean(chat.closed)) fields.push(["closed", closed])
    if (privatePrice !== (chat.private_price ?? 0)) fields.push(["private_price", String(privatePrice)])
  }
  return fields.map(([key, value]) => [key, String(value)])
}

/**
 * What a save sends, in its order. Link, 18+ mark and prices go out only when they were changed here: since the form
 * showed the channel as it was at the `start`, another device may have given it other ones.
 */
export function changesSince(start: Chat, chat: Chat, form: ChannelForm, isOwner: boolean): [string, string][] {
  const changed = new Set(changesOf(start, form, isOwner).map(([name]) => name))
  return changesOf(chat, form, isOwner).filter(([name]) => changed.has(name))
}
