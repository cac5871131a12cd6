/*
 * Turns the limits sent by the server into Russian sentences grouped by section. Small helpers
 * format amounts, spans and plurals, and the say tag gives null instead of a sentence when a value
 * is missing. buildRulesSections collects sentences, nulls and falses in display order and filters
 * out all but the strings at the end. Nothing is kept between calls.
 */
import type { DealStep, Rules } from "@contract/rules.ts"
import { fmtInt, pluralRu } from "@/core/base/format.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"

/**
 * The rules sheet compares key with the section it should unfold and uses each item as a React
 * key, so keys must differ from each other, and so must the items within a section.
 */
export interface RulesSection {
  key: string
  title: string
  items: string[]
}

/**
 * Null and undefined mark a value as missing and cancel the sentence in say; 0 and an empty string
 * count as present.
 */
type Value = string | number | null | undefined

/** A sentence; null when one of its values is missing: half a rule is worse than none. */
const say = (words: TemplateStringsArray, ...values: Value[]): string | null =>
  values.some((value) => value == null) ? null : String.raw({ raw: words }, ...values)

/**
 * A missing value becomes 0 here, not null, so an amount formatted this way never cancels a
 * sentence in say. The same holds for num0 and rub.
 */
const num = (value: number | undefined) => fmtVlm(Number(value) || 0)
const num0 = (value: number | undefined) => fmtInt(Number(value) || 0)
const rub = (value: number | undefined) => `${num0(value)} ₽`
/**
 * The result already contains the number: 21 gives "21 сделка". Callers must not print it again.
 * Null is passed on so that say can drop the sentence.
 */
const plural = (value: number | undefined, one: string, few: string, many: string) =>
  value == null ? null : pluralRu(value, one, few, many)
/**
 * Gives an empty string, not null, for a missing or zero term: only this tail disappears and the
 * sentence around it stays.
 */
const months = (value: number | undefined) => (value ? ` — ${value} мес. после регистрации` : "")

/**
 * Hours are used only when they come out even: 120 gives "2 ч", 90 gives "90 мин", and anything
 * under 60 stays in minutes. A missing span stays null for say.
 */
function duration(minutes: number | undefined): string | null {
  if (minutes == null) return null
  return minutes >= 60 && minutes % 60 === 0 ? `${minutes / 60} ч` : `${minutes} мин`
}

/**
 * The first step describes the newcomer, so its deals and success_pct are ignored. A later step
 * without deals becomes null. The few and many forms are equal because "от" takes the genitive:
 * "от 1 успешной сделки", "от 10 успешных сделок".
 */
function ladderStep({ max_rub, deals, success_pct }: DealStep, index: number): string | null {
  if (index === 0) return `новый — до ${rub(max_rub)}`
  // No percentage, or zero, leaves out just this clause; the step itself remains.
  const success = success_pct ? ` и не меньше ${num0(success_pct)} % сделок без проигранных споров и просрочек` : ""
  return say`от ${plural(deals, "успешной сделки", "успешных сделок", "успешных сделок")}${success} — до ${rub(max_rub)}`
}

/**
 * A ladder with at least one step takes precedence; the new_operator fields are read only when it
 * is missing or empty.
 */
function sellerLimit(p2p: NonNullable<Rules["p2p"]>): string | null {
  const { deal_ladder: ladder, max_deal_rub, new_operator_max_rub, new_operator_deals } = p2p
  if (ladder?.length) {
    const steps = ladder.map(ladderStep)
    // One incomplete step cancels the whole sentence. The explicit null is needed because join
    // would turn a null step into an empty string and leave a stray comma.
    return say`Сколько продавец принимает за одну сделку, зависит от его опыта, и лимит поднимается сам: ${steps.includes(null) ? null : steps.join(", ")}. Больше ${rub(max_deal_rub)} за раз нельзя.`
  }
  return say`Одна сделка — не больше ${rub(max_deal_rub)}. Новый продавец — до ${rub(new_operator_max_rub)} за сделку, пока не наберёт ${plural(new_operator_deals, "сделку", "сделки", "сделок")}.`
}

/** The rules in plain words, with the limits and fees of the moment. */
export function buildRulesSections(rules: Rules): RulesSection[] {
  // Missing groups become empty objects, so their sections still appear with the sentences that
  // need no data. Escrow has no default because its absence leaves out the whole section. The
  // defaults cover undefined, not null.
  const { deposit = {}, payout = {}, p2p = {}, casino = {}, escrow, board = {} } = rules
  // The order here is the order on the screen. A sentence whose raw values may be missing goes
  // through say; plain templates use helpers that return text for a missing value too. The
  // invitations are guarded by a comparison with 0: a missing percentage becomes NaN, which is not
  // greater than 0, so the item is false and is filtered out.
  const sections: { key: string; title: string; items: (string | null | false)[] }[] = [
    {
      key: "wallet",
      title: "Кошелёк и USDT VLM",
      items: [
        "1 USDT VLM = 1 USDT. За каждой монетой лежит настоящий USDT.",
        "Переводы друзьям внутри приложения — мгновенно.",
        "Для входа не нужны номер телефона и почта — только имя и пароль.",
      ],
    },
    {
      key: "deposit",
      title: "Пополнение",
      items: [
        `USDT в сети TON — на наш адрес с вашим личным кодом в комментарии. Зачисляется 1 : 1, от ${num(deposit.ton_min)} USDT.`,
        "Рубли — через P2P: купите USDT VLM у продавца.",
      ],
    },
    {
      key: "withdraw",
      title: "Вывод в USDT",
      items: [
        "В USDT выводятся только пополнения USDT и выигрыши у казино. Выигрыш — это прибыль раунда: поставленные монеты остаются такими, какими были.",
        "Купленное за рубли в P2P, переводы от людей, бонусы, подарки, рефералка выводятся только через P2P — продайте их за рубли.",
        "Когда вы тратите монеты, сначала уходят обычные, а монеты для вывода в USDT остаются.",
        `Сеть — только TON (Tonkeeper, Telegram Wallet, MyTonWallet). Вывод от ${num(payout.min)} USDT, комиссия сети ${num(payout.fee)} USDT удерживается из суммы.`,
        "Деньги сразу снимаются с баланса. USDT отправляем вручную и пишем, когда отправили. Отклонённая заявка возвращается на баланс с причиной.",
        "Проверяйте адрес: перевод на адрес не в сети TON может потеряться.",
      ],
    },
    {
      key: "p2p",
      title: "P2P: покупка и продажа за рубли",
      items: [
        "USDT VLM покупают и продают за рубли напрямую у людей. Мы комиссию не берём — ни с покупателя, ни с продавца.",
        `Продавец сам ставит свой процент — не больше ${num(p2p.max_markup_pct)} %.`,
        sellerLimit(p2p),
        "Условия перевода продавец ставит сам в своём объявлении: с какой карты, из какого банка, с комментарием или без. Покупатель читает их и соглашается перед оплатой. На какие карты и от кого принимать деньги, решает продавец — и отвечает за это тоже он.",
        say`После согласия монеты продавца замораживаются, покупатель видит реквизиты. На перевод — ${duration(p2p.pay_window_min)}, потом нажмите «Я оплатил». Не нажали вовремя — сделка отменится, монеты вернутся в объявление продавца. Это единственный случай, когда сделка закрывается сама.`,
        say`Продавец подтверждает, только когда деньги видны в приложении банка, — у него ${duration(p2p.confirm_window_min)}. Не подтвердил — покупатель может открыть спор, а через ${duration(p2p.auto_dispute_min)} после отметки об оплате спор откроется сам. ${plural(p2p.overdue_strikes, "сделка", "сделки", "сделок")} подряд без подтверждения — продавец снимается с линии.`,
        "Не договорились в чате сделки — «Пригласить модератора». С этого момента сделка ждёт его решения: время не идёт, монеты заморожены.",
        "Спор решает модератор — по условиям продавца, чеку перевода и выписке поступлений. Если такой же чек уже прикладывали в другой сделке, модератор это увидит. Сами стороны могут закрыть спор только в пользу другой: покупатель — «Я не платил», продавец — «Деньги получены».",
        say`Перевели после срока — в течение ${p2p.late_hours} ч откройте в сделке спор.`,
        "За обман модератор может отключить продавца или закрыть покупателю P2P.",
        Number(p2p.ref_pct) > 0 &&
          `«Пригласи трейдера»: с каждой продажи приглашённого трейдера — ${num(p2p.ref_pct)} % от суммы${months(p2p.ref_months)}. Платим мы, трейдер ничего не теряет. Выплата раз в сутки, в 12:00 по Москве, за продажи старше суток. Сделки между своими не считаются: с самим пригласившим, с его приглашёнными и между аккаунтами одного человека (одно устройство, одни реквизиты или адрес вывода).`,
      ],
    },
    {
      key: "casino",
      title: "Vellomirk Casino",
      items: [
        `Только с ${casino.min_age || 18} лет — при входе подтвердите возраст.`,
        "Ставки и выигрыши — в USDT VLM на вашем кошельке.",
        "Выигрыш у казино, джекпот слотов тоже, можно вывести в USDT.",
        Number(casino.ref_pct) > 0 &&
          `«Пригласите друга»: ${num(casino.ref_pct)} % дохода казино с игры друга (его ставки минус его выигрыши)${months(casino.ref_months)}. Считаем за календарный месяц, выплата 1-го числа на кошелёк из дохода казино; если его пока не хватает — по мере поступления. Месяц, в котором друг выиграл больше, чем проиграл, ничего не приносит, и этот минус сначала покрывается следующими месяцами — у вас ничего не списывается.`,
      ],
    },
  ]
  // Pushed after the casino and before the ads, so the section lands between them when there is
  // one.
  if (escrow) {
    // min_fee serves two sentences, the guarantor's fee and the board's; only the board's
    // percentage comes from its own group.
    const { fee_pct, min_fee, premium_discount_pct: discount } = escrow
    // A discount of 50 adds ", с Premium — на 50 % меньше". Without a discount the text is empty
    // and the fee sentence ends after the minimum.
    const premium = Number(discount) > 0 ? `, с Premium — на ${num0(discount)} % меньше` : ""
    sections.push({
      key: "escrow",
      title: "Гарант и Доска объявлений",
      items: [
        `Гарант держит деньги покупателя, пока сделка не завершится. Комиссия гаранта — ${num(fee_pct)} % от суммы, не меньше ${num(min_fee)} USDT VLM${premium}. Её платит покупатель вместе с суммой.`,
        say`Продавец принимает сделку в течение ${escrow.accept_hours} ч. Не принял, отклонил или покупатель отменил сделку до принятия — деньги возвращаются покупателю вместе с комиссией.`,
        say`Продавец отметил «Выполнено» — у покупателя ${escrow.auto_release_hours} ч, чтобы подтвердить получение или открыть спор. Потом деньги уйдут продавцу сами.`,
        say`Цифровой товар — ключ, логин, ссылку — продавец может передать через гаранта: покупатель открывает его в карточке сделки, на проверку и спор — ${escrow.secret_dispute_hours} ч.`,
        "Спор решает арбитр Гаранта — по условиям сделки и обсуждению в её карточке, туда же прикладывайте скриншоты и PDF. Решение: выдать продавцу, вернуть покупателю (вместе с комиссией) или разделить сумму.",
        `Покупки на Доске объявлений проходят через Гарант. Вместо комиссии гаранта — комиссия Доски: ${num(board.fee_pct)} %, не меньше ${num(min_fee)} USDT VLM, её тоже платит покупатель поверх цены.`,
      ],
    })
  }
  // Added after the optional section, so that it closes the list in either case.
  sections.push({
    key: "ads",
    title: "Реклама, Premium и новости",
    items: [
      "Всплывающее окно с рекламой — не чаще одного раза в день. С Premium рекламы нет.",
      "Платную рекламу проверяет модератор. Пожаловаться — в окне «О рекламе».",
      "Канал «Новости Vellomirk» приходит всем. Звук можно выключить, канал — удалить из списка: со следующей новостью он вернётся.",
    ],
  })
  // Drops the nulls of say and the falses of the guards. Without late_hours, for example, the P2P
  // section just loses its sentence about late transfers.
  return sections.map((section) => ({ ...section, items: section.items.filter((item) => typeof item === "string") }))
}
