/*
 * Draws the casino's ways around: the parts of the side column, the drawer that repeats them on
 * narrow windows, the bottom bar and the footer. The components hold no state of their own; the
 * user, the turnover, the offers and the actions come from `useCasino`, while the active page and
 * the P2P count are handed down as props. Links change the address's hash, and buttons call an
 * action of the context or of the parent. The drawer stacks the same three side components, so a
 * change to one of them shows in both places.
 */
import { type ComponentProps, type ReactNode, useRef } from "react"
import { Backdrop } from "@/core/ui/backdrop.tsx"
import { cls } from "@/core/ui/cls.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon, IconBtn, Modal } from "@/core/ui/kit.ts"
import { useLeave } from "@/core/ui/leave.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { CasinoLogo } from "../catalog/casino-logo.tsx"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { newsCount } from "../catalog/news-count.tsx"
import { CasinoLink, fmtCasinoVlm, useCasino } from "../context.tsx"
import { CASINO_CATEGORIES } from "../games.ts"
import { LEGAL_IDS } from "../legal/documents.ts"
import { statusOf } from "../status/levels.ts"
import { Bar, StatusEmblem } from "../status/status.tsx"
import { GuestButtons } from "./header.tsx"
import css from "./navigation.module.css"
import { isPressed } from "./popup.tsx"

/**
 * A signed-in user gets the cashier button; a guest gets the buttons of the header in the same
 * place.
 */
export function SideActions() {
  const { user, cashier } = useCasino()
  return (
    <div className={css.actions}>
      {user ? (
        <button type="button" className="btn amber block" onClick={cashier}>
          <Icon name="plus" size={18} /> Пополнить
        </button>
      ) : (
        <GuestButtons />
      )}
    </div>
  )
}

/**
 * The drawer takes these too and passes them on to `SideNav` untouched, so a new field here
 * reaches both places.
 */
interface NavProps {
  /** The page that is shown. */
  active: string
  /** Deals with something new. */
  p2pNew: number
}

interface ItemProps {
  icon: IconName
  href: string
  isOn: boolean
  tone?: string
  children: ReactNode
}

/**
 * Off the active page `aria-current` is undefined rather than false, so React leaves the attribute
 * out. The same goes for `style` when no tone is given.
 */
const Item = ({ icon, href, isOn, tone, children }: ItemProps) => (
  <CasinoLink href={href} aria-current={isOn ? "page" : undefined} style={tone ? toneStyle(tone) : undefined}>
    <Icon name={icon} size={20} />
    {children}
  </CasinoLink>
)

/**
 * An entry lights up when `active` equals its page's name, so the ids of CASINO_CATEGORIES have to
 * match the names that `readRoute` returns. The wallet has no entry of its own, which is why the
 * profile lights up for it as well. Profile, bonuses and referral appear for a signed-in user
 * only, whereas the cashier and support buttons are there for guests too.
 */
export function SideNav({ active, p2pNew }: NavProps) {
  const { user, cashier, support } = useCasino()
  return (
    <nav className={css.nav} aria-label="Казино">
      <Item icon="home" href="#/" isOn={active === "home"}>
        Главная
      </Item>
      {CASINO_CATEGORIES.map(({ id, label, href, icon, tone }) => (
        <Item key={id} icon={icon} href={href} isOn={active === id} tone={tone}>
          {label}
        </Item>
      ))}
      <hr />
      <Item icon="megaphone" href="#/promo" isOn={active === "promo"}>
        Акции
      </Item>
      <Item icon="crown" href="#/vip" isOn={active === "vip"}>
        Статусы
      </Item>
      <Item icon="exchange" href="#/p2p" isOn={active === "p2p"}>
        P2P-обмен
        {newsCount(p2pNew)}
      </Item>
      {user && (
        <>
          <Item icon="user" href="#/profile" isOn={active === "profile" || active === "wallet"}>
            Профиль
          </Item>
          <Item icon="gift" href="#/bonuses" isOn={active === "bonuses"}>
            Мои бонусы
          </Item>
          <Item icon="users" href="#/referral" isOn={active === "referral"}>
            Пригласить друга
          </Item>
        </>
      )}
      <button type="button" onClick={cashier}>
        <Icon name="wallet" size={20} />
        Касса
      </button>
      <button type="button" onClick={support}>
        <Icon name="headphones" size={20} />
        Поддержка
      </button>
    </nav>
  )
}

interface CardProps {
  kicker: string
  title: string
  children: ReactNode
}

/**
 * Built of inline elements because it sits inside a link or a button, where HTML allows no block
 * content. Children should keep to that, as `Bar` does with its spans.
 */
const CardText = ({ kicker, title, children }: CardProps) => (
  <span>
    <small>{kicker}</small>
    <b>{title}</b>
    {children}
  </span>
)

/**
 * With a user the card is a link to the statuses; without one it is a button that opens
 * registration.
 */
export function SideCard() {
  const { user, turnover, offers, auth } = useCasino()
  if (user) {
    // A turnover of 250 gives the level from 100 and the next from 1000: share is 150 / 900, about
    // 0.17, and left is 750. What is left is rounded up below, so 0.4 still to go reads as 1 and
    // not as 0. At the top level `next` is null and the text changes.
    const { current, next, share, left } = statusOf(turnover)
    return (
      <CasinoLink href="#/vip" className={css.card} style={toneStyle(current.color)}>
        <StatusEmblem level={current} />
        <CardText kicker="Ваш статус" title={current.name}>
          <Bar share={share} />
          <small>{next ? `до «${next.name}» — ${fmtCasinoVlm(Math.ceil(left))} в этом месяце` : "Высший статус"}</small>
        </CardText>
      </CasinoLink>
    )
  }
  // Offers may not be there yet, hence the empty object. The welcome offer decides which card is
  // drawn; a deposit offer only changes the small line below its title, so without a welcome offer
  // it isn't shown.
  const { welcome, deposit } = offers ?? {}
  return (
    <button type="button" className={css.card} onClick={() => auth("register")}>
      {welcome ? (
        <CardText kicker="За регистрацию" title={`${welcome.spins} фриспинов`}>
          <small>
            {deposit ? `и +${deposit.pct}% к депозиту` : `по ${fmtCasinoVlm(welcome.spin_value)} в любом слоте`}
          </small>
        </CardText>
      ) : (
        <CardText kicker="Один аккаунт" title="Казино и P2P">
          <small>и мессенджер Vellomirk — с тем же логином</small>
        </CardText>
      )}
    </button>
  )
}

/** The side column for windows that have no room for it. */
export function NavDrawer({ open, onClose, ...nav }: NavProps & { open: boolean; onClose: () => void }) {
  // The content is a component of its own so that it mounts on each opening and unmounts on
  // closing. Its ref and its `useLeave` call therefore exist only while the drawer is open.
  return open && <OpenDrawer onClose={onClose} {...nav} />
}

/**
 * A click on a link or button inside bubbles up to the modal, which then closes the drawer after
 * the item's own handler has run. `isPressed` looks for the nearest link or button above the
 * target, so a press on an icon within one counts, and a press on bare space leaves the drawer
 * open.
 */
function OpenDrawer({ onClose, ...nav }: NavProps & { onClose: () => void }) {
  const box = useRef<HTMLDivElement>(null)
  // The shift is a percentage of the box's own width, so it moves out to the left by exactly that
  // width.
  useLeave(box, { transform: "translateX(-100%)" })
  return (
    <Backdrop className={css.shade} onPress={onClose}>
      <Modal
        ref={box}
        label="Меню"
        level={LEVELS.sheet}
        className={cls("floating", css.drawer)}
        onClose={onClose}
        onClick={(event) => isPressed(event) && onClose()}
      >
        <header>
          <CasinoLogo />
          <IconBtn name="close" size={20} title="Закрыть меню" wayBack />
        </header>
        <SideActions />
        <SideNav {...nav} />
        <SideCard />
      </Modal>
    </Backdrop>
  )
}

/**
 * For entries that act instead of leading to a page. The rest of the props is spread after `type`,
 * so a `type` from the caller would win over "button".
 */
const Tab = ({ icon, label, ...rest }: { icon: IconName; label: string } & ComponentProps<"button">) => (
  <button type="button" {...rest}>
    <Icon name={icon} size={22} />
    {label}
  </button>
)

/**
 * Has room for five entries, so the other pages are reached through the menu button, whose handler
 * the parent supplies.
 */
export function BottomNav({ active, onMenu }: { active: string; onMenu: () => void }) {
  const { cashier } = useCasino()
  return (
    <nav className={css.bottom} aria-label="Разделы казино">
      <Item icon="home" href="#/" isOn={active === "home"}>
        Главная
      </Item>
      <Item icon="slots" href="#/slots" isOn={active === "slots"}>
        Слоты
      </Item>
      <Tab icon="wallet" label="Касса" className={css.cashier} onClick={cashier} />
      <Item icon="trophy" href="#/tournaments" isOn={active === "tournaments"}>
        Турниры
      </Item>
      <Tab icon="menu" label="Меню" onClick={onMenu} />
    </nav>
  )
}

/**
 * Each legal link has the form `#/legal/<id>`, which `readRoute` splits into the page "legal" and
 * the document's id.
 */
export function CasinoFooter() {
  const { rules, support } = useCasino()
  return (
    <footer className={css.footer}>
      <CasinoLogo />
      <p>
        Vellomirk — казино с собственными слотами на USDT VLM. Баланс и аккаунт общие с мессенджером Vellomirk. Азартные
        игры — это развлечение, а не способ заработка: ставьте только то, что готовы потратить.
      </p>
      <div>
        {LEGAL_IDS.map(({ id, title }) => (
          <CasinoLink key={id} href={`#/legal/${id}`}>
            {title}
          </CasinoLink>
        ))}
        <button type="button" onClick={rules}>
          Правила сервиса
        </button>
      </div>
      <div>
        <b className="chip red">18+</b>
        <span>Играйте ответственно</span>
        <button type="button" onClick={support}>
          Поддержка и вопросы
        </button>
        <a href="/">Мессенджер</a>
      </div>
    </footer>
  )
}
