import type { BoardCategory, BoardFees, CategoryField } from "../../contract/board.ts"
import { RULES } from "../base/rules.ts"

export const BOARD_FEES = {
  fee_bps: RULES.board.fee_pct * 100,
  // The rules name one least fee for both.
  min_fee_vlm: RULES.escrow.min_fee,
  free_listings: 3,
  listing_vlm_month: 5,
  bump_vlm: 2,
  highlight_vlm: 3,
  shop_vlm_month: 10,
} satisfies BoardFees

export const STRIKES_TO_BAN = 3

const text = (key: string, label: string, required = false): CategoryField => ({ key, label, type: "text", required })
const number = (key: string, label: string, required = false): CategoryField => ({
  key,
  label,
  required,
  type: "number",
})
const bool = (key: string, label: string, required = false): CategoryField => ({ key, label, type: "bool", required })
const select = (key: string, label: string, options: string, required = false): CategoryField => ({
  key,
  label,
  required,
  type: "select",
  options: options.split(", "),
})

const child = (key: string, title: string, ...fields: CategoryField[]) => ({ key, title, fields })

const CATEGORIES = [
  {
    key: "software",
    title: "Софт",
    children: [
      child(
        "keys",
        "Ключи и лицензии",
        select("platform", "Платформа", "Windows, macOS, Linux, Android, iOS", true),
        text("term", "Срок лицензии"),
      ),
      child("scripts", "Скрипты и боты", text("language", "Язык программирования"), bool("source", "Исходный код")),
      child("templates", "Шаблоны и дизайн"),
    ],
  },
  {
    key: "accounts",
    title: "Аккаунты",
    children: [
      child(
        "games",
        "Игровые",
        text("game", "Игра", true),
        number("level", "Уровень"),
        bool("own", "Аккаунт принадлежит мне", true),
      ),
      child("subscriptions", "Подписки", select("months", "Срок", "1 месяц, 3 месяца, 6 месяцев, 12 месяцев", true)),
      child("gift", "Подарочные карты", number("value", "Номинал", true), text("emoji", "Эмодзи")),
    ],
  },
  {
    key: "hosting",
    title: "Серверы и хостинг",
    children: [
      child(
        "vps",
        "Виртуальные серверы",
        number("ram", "Память, ГБ", true),
        select("country", "Страна", "Россия, Германия, Нидерланды, Финляндия, Казахстан"),
      ),
      child("domains", "Домены", text("zone", "Зона")),
      child("admin", "Настройка серверов"),
    ],
  },
]

export interface Place {
  parent: { key: string; title: string }
  child: { key: string; title: string; fields: CategoryField[] }
}

const PLACES = new Map<string, Place>(
  CATEGORIES.flatMap((parent) => parent.children.map((child) => [child.key, { parent, child }])),
)

export const placeOf = (category: unknown): Place | undefined => PLACES.get(String(category))

export const isTop = (key: string) => CATEGORIES.some((parent) => parent.key === key)

/** `countIn`: how many listings a child category has. */
export const categoriesWith = (countIn: (key: string) => number): BoardCategory[] =>
  CATEGORIES.map(({ key, title, children }) => {
    const counted = children.map((child) => ({ ...child, count: countIn(child.key) }))
    return { key, title, count: counted.reduce((sum, { count }) => sum + count, 0), children: counted }
  })
