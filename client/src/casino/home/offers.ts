/*
 * Decides which banners and promotion cards a player sees, and words them from the casino's
 * current terms. Both builders read the same context value, fill in amounts, spins and
 * percentages, and pass their entries through "present", which drops those that don't apply. The
 * order written here is the order shown. Nothing is stored: a change in the context takes effect
 * when the caller builds the list again.
 */
import { fmtVlm } from "@/wallet/shared/money.ts"
import { type CasinoContextValue, fmtCasinoVlm } from "../context.tsx"
import { TONES } from "../games.ts"
import { ratingSettings } from "../rating/month.ts"
import { TOP_LEVEL } from "../status/levels.ts"

/** Leads to a page of the casino, to the registration, or to the top-up. */
export type PromoStep = { label: string } & (
  | { href: string; to?: undefined }
  | { to: "register" | "cashier"; href?: undefined }
)

type Picture = "welcome" | "tournaments" | "jackpot" | "crypto"

/**
 * What banners and cards have in common. Ids serve as React keys, so they must be unique within
 * one list; the two lists may share one, as "jackpot" does.
 */
interface Offer {
  id: string
  /** A few words above the title. */
  kicker: string
  /**
   * On a banner this goes through glueNumbers, which makes the space after a digit non-breaking
   * when another digit, USDT or FS follows: "12 500 USDT" can't be split at either space.
   */
  title: string
  text: string
  picture: Picture
  accent: string
  action: PromoStep
}

export interface CasinoBanner extends Offer {
  /**
   * Shown to somebody not signed in, in place of action. Cards have no such field:
   * casinoPromotions chooses the guest's step itself.
   */
  guestAction?: PromoStep
  overlay: "freespins" | "trophy" | "jackpot" | "multipliers"
  /**
   * The number in the "freespins" overlay; the other overlays ignore it.
   */
  stamp?: number
}

export interface CasinoPromotion extends Offer {
  /** The player has had it. */
  done?: string
  /**
   * Each line is its own React key, so no two in one card may be the same.
   */
  terms: string[]
}

const REGISTER: PromoStep = { label: "Зарегистрироваться", to: "register" }
/**
 * Used by both lists, so they name the same prizes: [100, 50, 25] reads "100 / 50 / 25".
 */
const prizesOf = ({ rating }: CasinoContextValue) => ratingSettings(rating).prizes.join(" / ")
/**
 * Lets an entry be written as a condition followed by && and the object: whatever comes out false,
 * null, undefined or 0 is dropped, the rest keeps its order, and the type guard leaves a plain
 * T[].
 */
const present = <T>(...items: (T | false | null | undefined | 0)[]) => items.filter((item): item is T => Boolean(item))

export function casinoBanners(casino: CasinoContextValue): CasinoBanner[] {
  const { offers, jackpot, refPct, bonusState } = casino
  // Without offers both are undefined and the welcome banner drops out; the tournaments banner
  // remains in any case.
  const { welcome, deposit } = offers ?? {}
  // This "wheel" belongs to the welcome offer and hides its banner. casinoPromotions reads another
  // one, bonusState.wheel, to decide on the wheel card. Without bonusState both values here are
  // undefined, and the welcome banner shows if there is such an offer.
  const { taken, wheel } = bonusState?.welcome ?? {}
  return present<CasinoBanner>(
    // Nothing is promised that the player has had, or has the wheel for.
    welcome &&
      !taken &&
      !wheel && {
        id: "welcome",
        kicker: "За регистрацию",
        title: `${welcome.spins} фриспинов в подарок`,
        text: deposit
          ? `И +${deposit.pct}% к депозиту — до ${fmtCasinoVlm(deposit.max)}`
          : `По ${fmtCasinoVlm(welcome.spin_value)} в любом слоте`,
        picture: "welcome",
        accent: TONES.green,
        overlay: "freespins",
        stamp: welcome.spins,
        action: { label: "Забрать", href: "#/bonuses" },
        guestAction: REGISTER,
      },
    {
      id: "tournaments",
      kicker: "Каждый месяц",
      title: "Рейтинг месяца",
      text: `Призы ${prizesOf(casino)} USDT VLM — трём лучшим по сумме ставок`,
      picture: "tournaments",
      accent: TONES.bronze,
      overlay: "trophy",
      action: { label: "К рейтингу", href: "#/tournaments" },
    },
    jackpot >= 1 && {
      id: "jackpot",
      kicker: "Джекпот Vellomirk",
      title: fmtCasinoVlm(jackpot),
      text: "Выпадает в слотах при ставке от 0,50 USDT VLM",
      picture: "jackpot",
      accent: TONES.violet,
      overlay: "jackpot",
      action: { label: "Играть", href: "#/slots" },
    },
    refPct > 0 && {
      id: "crypto",
      kicker: "Пригласи друга",
      title: `${refPct}% дохода казино`,
      text: "С каждого приглашённого игрока — каждый месяц на ваш кошелёк",
      picture: "crypto",
      accent: TONES.blue,
      overlay: "multipliers",
      action: { label: "Моя ссылка", href: "#/referral" },
      guestAction: REGISTER,
    },
  )
}

/**
 * Unlike its banner, the welcome card stays once the spins are taken: "done" then replaces the
 * button, and the terms can still be read. Taken spins win over the wheel in that wording.
 */
export function casinoPromotions(casino: CasinoContextValue): CasinoPromotion[] {
  const { user, offers, jackpot, refPct, bonusState, prizeSplit } = casino
  const { welcome, deposit } = offers ?? {}
  // Without bonusState the wheel card shows too; with it, the card needs can or can_promo. When
  // can is set the label offers the spin, otherwise the entry of a promo code.
  const wheel = bonusState?.wheel
  // Steps that need an account, such as the cashier, give way to the registration for a guest. The
  // rating, jackpot and status cards don't use this and keep one action for everybody.
  const forPlayer = (action: PromoStep, guest = REGISTER) => (user ? action : guest)
  // The worked examples in the terms follow the current numbers. With a wager_x of 30, winning 10
  // means staking 300. For a top-up of 100 the bonus equals pct itself, capped by max: 150% with a
  // max of 120 gives 120.
  return present<CasinoPromotion>(
    welcome && {
      id: "welcome-spins",
      kicker: "За регистрацию",
      title: `${welcome.spins} фриспинов`,
      text: `${welcome.spins} бесплатных вращений по ${fmtCasinoVlm(welcome.spin_value)} в любом слоте на ваш выбор — забрать в первые ${welcome.claim_days} дн. после регистрации.`,
      picture: "welcome",
      accent: TONES.green,
      action: forPlayer({ label: "Забрать", href: "#/bonuses" }, { label: "Получить", to: "register" }),
      done: bonusState?.welcome?.taken ? "Получено" : bonusState?.welcome?.wheel ? "Вместо них — колесо" : undefined,
      terms: [
        `Фриспины действуют ${welcome.days} дн., ставка спина — ${fmtCasinoVlm(welcome.spin_value)}.`,
        `Выигрыш копится, пока не сыграны все спины, и затем ждёт в «Бонусах». Максимум — ${fmtCasinoVlm(welcome.win_cap)}.`,
        `Отыгрыш ×${welcome.wager_x} своими деньгами в слотах за ${welcome.days} дн.: выиграли 10 — поставьте ${10 * welcome.wager_x}, и выигрыш (до ${fmtCasinoVlm(welcome.cap)}) придёт на баланс.`,
        "Один раз на человека. С промокодом партнёра вместо фриспинов — приветственное колесо.",
      ],
    },
    deposit && {
      id: "welcome-deposit",
      kicker: "Бонус к пополнению",
      title: `+${deposit.pct}% к депозиту`,
      text: `Поставьте галочку в кассе и пополните от ${fmtCasinoVlm(deposit.min)} — добавим ещё ${deposit.pct}% бонусом, до ${fmtCasinoVlm(deposit.max)}.`,
      picture: "jackpot",
      accent: TONES.violet,
      action: forPlayer({ label: "Пополнить", to: "cashier" }),
      done: bonusState?.deposit?.used ? "Уже активировано" : undefined,
      terms: [
        `Минимальное пополнение — ${fmtCasinoVlm(deposit.min)}, максимум бонуса — ${fmtCasinoVlm(deposit.max)}. Пример: пополнили 100 — бонус ${fmtVlm(Math.min(deposit.pct, deposit.max))}.`,
        `Отыгрыш ×${deposit.wager_x} от бонуса за ${deposit.days} дн., только в слотах, ставка до ${fmtCasinoVlm(deposit.max_bet)}, без покупки бонусов.`,
        "Бонус лежит на отдельном бонусном балансе — ваше пополнение остаётся на основном, выводить его можно как обычно.",
        "После отыгрыша остаток бонусного баланса, но не больше суммы пополнения, переходит на основной.",
        "Бонус берут один раз — галочкой в кассе; можно пополнить и без него. От бонуса можно отказаться.",
      ],
    },
    refPct > 0 && {
      id: "ref",
      kicker: "Партнёрам",
      title: `Пригласи друга — ${refPct}%`,
      text: `Вам ${refPct}% дохода казино с каждого приглашённого: его ставки минус его выигрыши за месяц.`,
      picture: "welcome",
      accent: TONES.blue,
      action: forPlayer({ label: "Моя ссылка", href: "#/referral" }),
      terms: [
        "Считаем за календарный месяц, выплата 1-го числа на кошелёк.",
        "Месяц в минусе не платится, минус переносится на следующие месяцы.",
        "Каналы и блогеры могут стать партнёрами — с повышенной долей.",
      ],
    },
    (!bonusState || wheel?.can || wheel?.can_promo) && {
      id: "wheel",
      kicker: "По промокоду партнёра",
      title: "Колесо с бонусом",
      text: "Новый аккаунт с промокодом партнёра один раз крутит колесо: бонус в USDT VLM или фриспины в слотах.",
      picture: "crypto",
      accent: TONES.teal,
      action: forPlayer({ label: wheel?.can ? "Крутить колесо" : "Ввести промокод", href: "#/bonuses" }),
      terms: [
        "Только для нового аккаунта, до первой ставки.",
        "Бонус — отдельный баланс, им играют только в слотах.",
        "Отыгрыш и перевод на основной баланс — по условиям в карточке бонуса.",
      ],
    },
    {
      id: "rating",
      kicker: "Каждый месяц",
      title: "Рейтинг месяца",
      text: `Призы ${prizesOf(casino)} USDT VLM — трём лучшим по обороту ставок за месяц.`,
      picture: "tournaments",
      accent: TONES.bronze,
      action: { label: "К рейтингу", href: "#/tournaments" },
      terms: [`Призы делятся ${prizeSplit.join(" / ")} %.`, "Игра на бонусном балансе не считается."],
    },
    jackpot >= 1 && {
      id: "jackpot",
      kicker: "Джекпот",
      title: fmtCasinoVlm(jackpot),
      text: "Часть каждой ставки от 0,50 USDT VLM в слотах копится в джекпоте. Сорвать его может любой платный спин.",
      picture: "jackpot",
      accent: TONES.violet,
      action: { label: "Играть", href: "#/slots" },
      terms: ["Сумма на баннере — то, что лежит в резерве джекпота прямо сейчас."],
    },
    {
      id: "status",
      kicker: "Статусы",
      title: `Кэшбэк до ${TOP_LEVEL.cashback}%`,
      text: "Статусы уже растут от оборота ставок. Еженедельный кэшбэк скоро заработает.",
      picture: "welcome",
      accent: TONES.green,
      action: { label: "О статусах", href: "#/vip" },
      terms: ["Статус зависит от оборота ставок за календарный месяц."],
    },
  )
}

/** Keeps an amount and its unit on one line. */
export const glueNumbers = (text: string) => text.replace(/(\d) (?=\d|USDT|FS)/g, "$1\u00a0")
