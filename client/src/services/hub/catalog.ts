import type { ProductCatalog, ProductRecord, ProductSection } from "@contract/products.ts"
import { api } from "@/core/net/api.ts"

/** The form of the catalogue that this client understands. */
const CATALOG_VERSION = 2

export const fetchCatalog = (signal?: AbortSignal) =>
  api<ProductCatalog>(`/api/products?v=${CATALOG_VERSION}`, { signal })

const product = (key: string, section: string, title: string, sub: string, icon: string, view = key) => ({
  key,
  section,
  title,
  sub,
  icon,
  view,
  stage: "live" as const,
})

/** Until the service has told what there is. */
export const FALLBACK_CATALOG: ProductCatalog = {
  sections: [
    { key: "money", title: "Деньги" },
    { key: "business", title: "Бизнес" },
  ],
  products: [
    product("exchange", "money", "Обменник", "Vellomrk Обмен — покупка и продажа через бота", "swap", "exchange-bot"),
    product("p2p", "money", "P2P", "Купить и продать USDT VLM за рубли", "exchange"),
    product("escrow", "money", "Гарант", "Безопасная сделка", "shield"),
    product("premium", "money", "Premium", "", "star"),
    product("ads", "business", "Реклама", "", "megaphone"),
    product("business", "business", "Мои боты", "", "bot", "bots"),
    product("channels", "business", "Каталог каналов", "", "grid"),
  ],
  profile: null,
  profile_complete: true,
}

export interface Shelf {
  section: ProductSection
  products: ProductRecord[]
}

/** The sections with what each of them shows, in their order; empty ones are left out. */
export const shelvesOf = ({ sections, products }: ProductCatalog): Shelf[] =>
  sections
    .map((section) => ({ section, products: products.filter((product) => product.section === section.key) }))
    .filter((shelf) => shelf.products.length > 0)
