/*
 * Gives the catalogue of products from two fixed lists, and adds for the asking person which
 * entries are locked and what is known of their profile.
 */
import type { ProductCatalog, ProductRecord, ProductSection } from "../../contract/products.ts"
import type { Service } from "../base/service.ts"
import { geoFor } from "./profile.ts"

const SECTIONS: ProductSection[] = [
  { key: "money", title: "Деньги" },
  { key: "people", title: "Люди и каналы" },
  { key: "business", title: "Бизнес" },
  { key: "adult", title: "18+" },
  { key: "pc", title: "Программы для компьютера", sub: "Велломирк — голосовой помощник для Windows", folder: true },
]

/**
 * A tuple keeps each product on one line, so the order of its parts matters; the last part holds
 * only what differs from the defaults.
 */
type Line = [section: string, key: string, title: string, sub: string, icon: string, more?: Partial<ProductRecord>]
/**
 * The first part must be a key from SECTIONS. Its type is a plain string, so the compiler won't
 * notice a wrong one.
 */
const PRODUCTS: Line[] = [
  ["money", "exchange", "Обменник", "Покупка и продажа через бота", "swap", { view: "exchange-bot" }],
  ["money", "p2p", "P2P", "Купить и продать USDT VLM за рубли", "exchange"],
  ["money", "escrow", "Гарант", "Безопасная сделка: деньги ждут, пока довольны обе стороны", "shield"],
  ["money", "premium", "Premium", "Статус, большие файлы, маскировка", "star"],
  ["people", "gifts", "Подарки", "Полученные, отправленные и новые", "gift"],
  ["people", "channels", "Каталог каналов", "По темам", "grid"],
  ["business", "board", "Доска объявлений", "Программы, аккаунты, серверы", "tag"],
  ["business", "ads", "Реклама", "Канала, бота или сайта", "megaphone"],
  ["business", "business", "Мои боты", "Создать и настроить", "bot", { view: "bots" }],
  ["adult", "dating", "Знакомства", "Анкеты рядом с вами", "heart", { adult: true }],
  ["adult", "casino", "Vellomirk Casino", "Игры на USDT VLM", "dice", { adult: true }],
  ["pc", "assistant", "Велломирк для Windows", "Слышит, отвечает и управляет компьютером", "monitor"],
]

const LOCKED = { code: "ADULT_CONFIRM", text: "Подтвердите, что вам есть 18 лет" }

export function products(app: Service) {
  // Defaults come before the spread, so "exchange" opens "exchange-bot" and not a view named after
  // its key. locked comes after it and can't be overridden. Adult products stay in the list for
  // everybody, but carry LOCKED until user.adult is set. For profile_complete only the country
  // counts.
  app.http.get("/api/products", ({ user }): ProductCatalog => {
    const { country, city, gender } = geoFor(app, user.id)
    return {
      sections: SECTIONS,
      products: PRODUCTS.map(([section, key, title, sub, icon, more]) => ({
        key,
        section,
        title,
        sub,
        icon,
        view: key,
        stage: "live",
        ...more,
        locked: more?.adult && !user.adult ? LOCKED : null,
      })),
      profile: { country, city, gender },
      profile_complete: country !== "",
    }
  })
}
