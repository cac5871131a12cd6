import type { ListingKind, ListingStatus } from "@contract/board.ts"

/** How the goods come to the buyer. */
export const KIND: Record<ListingKind, [label: string, hint: string]> = {
  instant: ["⚡ Мгновенная выдача", "товар передаётся сразу после оплаты"],
  manual: ["💬 Выдача в чате", "продавец передаёт товар в чате"],
  service: ["🛠 Услуга", "этапы через гаранта"],
}
export const KINDS = Object.keys(KIND) as ListingKind[]
export const kindLabel = (kind: ListingKind) => KIND[kind]?.[0] ?? kind

/** The state of a listing, with the colour of its chip. */
export const STATUS: Record<ListingStatus, [label: string, color?: "amber" | "green" | "red"]> = {
  draft: ["Черновик"],
  review: ["На проверке", "amber"],
  active: ["Активно", "green"],
  paused: ["Приостановлено"],
  sold_out: ["Нет в наличии", "amber"],
  removed: ["Снято", "red"],
}

export const SELLER_LEVELS: Record<string, string> = {
  new: "Новичок",
  silver: "Серебро",
  gold: "Золото",
  platinum: "Платина",
}

export const LISTING_REPORT_REASONS = [
  ["scam", "Мошенничество"],
  ["illegal", "Запрещённый товар"],
  ["spam", "Спам / дубликаты"],
  ["fake", "Неверное описание"],
  ["other", "Другое"],
] as const

export const BOARD_SORTS = [
  ["new", "Новые"],
  ["price_asc", "Дешевле"],
  ["price_desc", "Дороже"],
  ["popular", "Популярные"],
  ["rating", "По рейтингу"],
] as const
export type BoardSort = (typeof BOARD_SORTS)[number][0]

/** Why a listing wasn't published. Only goods that come at once are added one by one. */
export const outOfStock = (kind: ListingKind) =>
  `Нет в наличии — ${kind === "instant" ? "сначала добавьте товар" : "укажите количество или включите «Без ограничения»"}`
