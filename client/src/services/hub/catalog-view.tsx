/*
 * Draws the catalogue of the hub and the inside of its folders. CatalogView walks the shelves in
 * the order it gets them and picks a form for each: one large card for a folder, a row of large
 * cards for the "top" section, a titled grid of tiles for the rest. FolderView shows the products
 * of a single shelf as large cards. What is open isn't known here: a press goes up through onOpen
 * or onOpenFolder, and the parent decides what follows.
 */
import type { P2POverview } from "@contract/p2p.ts"
import type { ProductRecord } from "@contract/products.ts"
import type { ReactNode } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { iconNamed } from "@/core/ui/icon.tsx"
import { Chevron, Icon, IconBtn, Row, Screen, Waiting } from "@/core/ui/kit.ts"
import { AssistantLogo } from "../shared/assistant-logo.tsx"
import type { Shelf } from "./catalog.ts"
import css from "./hub.module.css"

/**
 * The shelves may be empty while isLoaded is false: the waiting sign then stands alone above the
 * optional lock row.
 */
interface Props {
  shelves: Shelf[]
  isLoaded: boolean
  /**
   * Marks the premium tile with a star and swaps its subtitle; other tiles stay as they are.
   */
  premium: boolean
  onOpen: (product: ProductRecord) => void
  onOpenFolder: (section: string) => void
  /** Left out when no app lock is set. */
  onLock?: () => void
}

export function CatalogView({ shelves, isLoaded, premium, onOpen, onOpenFolder, onLock }: Props) {
  // Asked for once, as the list of dependencies is empty. The catalogue doesn't wait for it:
  // without an answer the P2P tile keeps its plain subtitle.
  const { data: p2p } = useLoad((signal) => api<P2POverview>("/api/p2p", { signal }), [])
  // The subtitle of a tile. With 5 traders online the P2P tile reads "5 продавцов на линии · " and
  // then its own sub; a missing count is shown as 0. The premium text replaces the sub instead of
  // adding to it.
  const subOf = ({ key, sub }: ProductRecord) => {
    if (key === "p2p" && p2p) return `${p2p.stats.traders_online ?? 0} продавцов на линии · ${sub}`
    return key === "premium" && premium ? "Активен: ⭐ статус, файлы до 500 МБ, маскировка" : sub
  }
  return (
    <Screen
      title="Продукты сервиса Vellomirk"
      subtitle="Всё внутри — за USDT VLM"
      className="static"
      bodyClass="pad"
      right={onLock && <IconBtn name="lock" title="Заблокировать" onClick={onLock} />}
    >
      {!isLoaded && <Waiting />}
      {shelves.map(({ section, products }) => {
        const { key, title, sub, cta, folder } = section
        // A folder returns before its products are looked at, so they appear once it is opened,
        // under the section's key.
        if (folder) {
          return (
            <section key={key} className={css.shelf}>
              <Hero
                art={<Icon name={key === "pc" ? "windows" : "grid"} size={44} stroke={1.5} />}
                title={title}
                sub={sub}
                cta={cta}
                onOpen={() => onOpenFolder(key)}
              />
            </section>
          )
        }
        // The "top" section has no heading and no computed subtitles: its cards take sub straight
        // from the product.
        return (
          <section key={key} className={css.shelf}>
            {key === "top" ? (
              <HeroRow products={products} onOpen={onOpen} />
            ) : (
              <>
                {title && <h2 className="section-h">{title}</h2>}
                {key === "adult" && (
                  <p className="hint">Только для совершеннолетних: вход после подтверждения «Мне есть 18».</p>
                )}
                <div className={css.grid}>
                  {products.map((product) => (
                    <Tile
                      key={product.key}
                      product={product}
                      sub={subOf(product)}
                      premium={premium && product.key === "premium"}
                      onOpen={() => onOpen(product)}
                    />
                  ))}
                </div>
              </>
            )}
          </section>
        )
      })}
      {onLock && (
        <section className={css.shelf}>
          <h2 className="section-h">Безопасность</h2>
          <div className="list">
            <Row
              icon="lock"
              title="Заблокировать сейчас"
              sub="Экран блокировки: PIN или биометрия"
              right={<Chevron />}
              onClick={onLock}
            />
          </div>
        </section>
      )}
    </Screen>
  )
}

/**
 * Draws the contents alone: the title and the way back belong to the screen around it.
 */
export function FolderView({ shelf, onOpen }: { shelf: Shelf; onOpen: (product: ProductRecord) => void }) {
  return (
    <>
      {shelf.section.key === "pc" && (
        <p className="hint">Программы Vellomirk для компьютера с Windows. Здесь будут появляться и другие.</p>
      )}
      <HeroRow products={shelf.products} onOpen={onOpen} />
    </>
  )
}

/**
 * Looked up by the product's key, not its view; a product without an entry gets "✨".
 */
const ART: Record<string, ReactNode> = { casino: "🎰", exchange: "₿", assistant: <AssistantLogo size={70} /> }

/**
 * The spread hands title, sub and cta to the card, so texts that come with the product need no
 * mapping here.
 */
function HeroRow({ products, onOpen }: { products: ProductRecord[]; onOpen: (product: ProductRecord) => void }) {
  return (
    <div className={css.heroes}>
      {products.map((product) => (
        <Hero {...product} key={product.key} art={ART[product.key] ?? "✨"} onOpen={() => onOpen(product)} />
      ))}
    </div>
  )
}

/**
 * The title is optional because a folder's section fills this card too, and a section may have
 * none.
 */
interface HeroProps extends Pick<ProductRecord, "sub" | "cta"> {
  title?: string
  art: ReactNode
  onOpen: () => void
}

/**
 * An empty cta counts as missing, so the button falls back to "Открыть". The aria-label adds the
 * title: with several cards in a row, "Открыть" alone wouldn't tell them apart.
 */
function Hero({ title, sub, cta, art, onOpen }: HeroProps) {
  return (
    <article className={css.hero}>
      <div className={css.art} aria-hidden="true">
        {art}
      </div>
      <h3>{title}</h3>
      {sub && <p>{sub}</p>}
      {/* A press anywhere on the tile presses this button. */}
      <button type="button" className="btn primary sm" aria-label={`${cta || "Открыть"}: ${title}`} onClick={onOpen}>
        {cta || "Открыть"}
      </button>
    </article>
  )
}

interface TileProps {
  product: ProductRecord
  /**
   * Comes ready from subOf and may differ from the product's own sub.
   */
  sub?: string
  /** The person has it already. */
  premium: boolean
  onOpen: () => void
}

/**
 * A locked or coming product can still be pressed, since the parent answers the press with a
 * question or a notice. The lock sign takes precedence over the product's icon, and a product
 * without an icon gets the grid. Badges add up: an adult product in beta shows both chips.
 */
function Tile({ product, sub, premium, onOpen }: TileProps) {
  const { title, icon, stage, locked, adult } = product
  return (
    <button type="button" className={cls(css.tile, stage === "soon" && css.soon)} onClick={onOpen}>
      <span className="sign">
        <Icon name={locked ? "lock" : iconNamed(icon ?? "grid")} size={20} />
      </span>
      <b>{title}</b>
      {sub && <span className={css.sub}>{sub}</span>}
      <span className={css.badges}>
        {adult && <span className="chip red">18+</span>}
        {stage === "soon" && <span className="chip">скоро</span>}
        {stage === "beta" && <span className="chip green">бета</span>}
        {premium && <span className="chip amber">⭐</span>}
      </span>
    </button>
  )
}
