import { linkRisk } from "@/core/links/link-safety.ts"
import { linksIn } from "@/core/links/links.ts"

type ScamCategory = "code" | "bank" | "money" | "invest" | "prize" | "link"

/**
 * Word characters of any script: `\w` knows the Latin ones alone. No ending is longer, and without a limit a stranger's
 * text of nothing but stems would hold up the page.
 */
const W = String.raw`[\p{L}\p{N}_]{0,20}`
const stems = (words: string) => `(?:${words.replaceAll(" ", "|")})${W}`
const pattern = (...parts: string[]) => new RegExp(parts.join("|"), "iu")

const SCAM_PATTERNS: [ScamCategory, RegExp][] = [
  [
    "code",
    pattern(
      String.raw`код${W}\s+(?:из|в|с)\s+(?:смс|sms|сообщени)`,
      String.raw`${stems("назов скаж продикту пришл скин отправ сообщ")}\s+(?:мне\s+)?(?:(?:этот|тот)\s+)?(?:код|пароль|cvv|cvc)`,
      `код${W} подтвержден`,
      "cvv|cvc|три цифры на обороте",
    ),
  ],
  [
    "bank",
    pattern(
      `служб${W} безопасности`,
      `сотрудник${W} (?:банка|цб|полиции|фсб)`,
      "центробанк|цб рф",
      `безопасн${W} (?:счет|счёт)`,
      String.raw`(?:ваша?)\s+(?:счет|счёт|карта)\s+(?:заблокир|взлома)`,
      `подозрительн${W} (?:операци|перевод)`,
      `оформ${W} кредит на вас`,
    ),
  ],
  [
    "money",
    pattern(
      String.raw`${stems("переведи перекинь скинь займи одолжи отправь кинь")}\s+(?:мне\s+)?(?:пожалуйста\s+)?(?:\d|деньг|денег|руб|тыс|косар|₽)`,
      String.raw`срочно\s+нужн${W}\s+(?:деньги|денег|\d)`,
      String.raw`(?:на|по)\s+(?:номер${W}\s+)?(?:карт${W}|сбп|телефон${W})\s+.{0,25}(?:\d{3}|верну|вернё)`,
      String.raw`верну\s+(?:завтра|вечером|через)`,
    ),
  ],
  [
    "invest",
    pattern(
      `${stems("заработ доход прибыл")}.{0,25}(?:в день|в неделю|без вложени|гарантир|пассивн)`,
      String.raw`инвест${W}.{0,30}(?:\d+\s*%|[хx]\d)`,
      String.raw`крипт${W}.{0,30}(?:[хx]\d|удво)`,
      "удвою|приумнож",
    ),
  ],
  [
    "prize",
    pattern(
      String.raw`(?:(?:вы\s+)?(?:выиграли|победили)|ваш\s+(?:приз|выигрыш)|розыгрыш).{0,60}(?:оплат|комисси|доставк|налог|перевед)`,
    ),
  ],
]

const SCAM_ADVICE: Record<ScamCategory, string> = {
  code: "Никому не называйте коды из СМС и пароли — их спрашивают только мошенники.",
  bank: "Банки, полиция и «службы безопасности» не пишут в мессенджеры и не просят перевести деньги на «безопасный счёт».",
  money: "Просят деньги? Сначала позвоните этому человеку по его обычному номеру — аккаунт могли взломать.",
  invest: "Лёгкий заработок и «гарантированный доход» — почти всегда обман.",
  prize: "За настоящий выигрыш не просят заплатить комиссию или доставку.",
  link: "Не открывайте ссылки от незнакомых и не вводите там пароли и данные карты.",
}

const hasRiskyLink = (text: string) => linksIn(text).some((link) => linkRisk(link) !== null)

/** What a text has in common with those of swindlers. */
export function scamCategories(text: string): ScamCategory[] {
  const found = SCAM_PATTERNS.filter(([, words]) => words.test(text)).map(([category]) => category)
  return hasRiskyLink(text) ? [...found, "link"] : found
}

export const scamAdvice = (categories: readonly ScamCategory[]): string[] =>
  [...new Set(categories)].map((category) => SCAM_ADVICE[category])
