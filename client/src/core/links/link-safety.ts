import { isDesktop, isNative } from "../base/platform.ts"
import { askConfirm } from "../ui/kit.ts"
import { internalRoute, openInternal } from "./routes.ts"

/** True for each of the domains and everything under it. */
function under(...domains: string[]): RegExp {
  return new RegExp(`(^|\\.)(${domains.join("|").replaceAll(".", "\\.")})$`, "i")
}

const SHORTENER_RE = under(
  "bit.ly",
  "tinyurl.com",
  "t.co",
  "goo.gl",
  "is.gd",
  "ow.ly",
  "buff.ly",
  "rebrand.ly",
  "cutt.ly",
  "rb.gy",
  "tiny.cc",
  "shorturl.at",
  "clck.ru",
  "vk.cc",
  "u.to",
  "goo.su",
)

/** Names that swindlers dress up as, each with the domains where the name is genuine. */
const BRAND_DOMAINS: [name: RegExp, official: RegExp][] = [
  [/sber|сбер/i, under("sberbank.ru", "sberbank.com", "sber.ru", "online.sberbank.ru")],
  [/tinkoff|tbank|тинькофф|тбанк/i, under("tinkoff.ru", "tbank.ru")],
  [/vtb|втб/i, under("vtb.ru")],
  [/alfa-?bank|альфа-?банк/i, under("alfabank.ru", "alfa-bank.ru")],
  [/gosuslug|госуслуг/i, under("gosuslugi.ru")],
  [/wildberr|вайлдберр/i, under("wildberries.ru", "wildberries.by", "wildberries.kz", "wb.ru")],
  [/ozon|озон/i, under("ozon.ru", "ozon.by", "ozon.kz")],
  [/avito|авито/i, under("avito.ru")],
  [/pochta|почта/i, under("pochta.ru")],
]

const SITE_NAME = /(?:https?:\/\/|^[^\p{L}\d]*)((?:[\p{L}\d-]+\.)+(?:[a-z]{2,}|рф|рус))(?![\p{L}\d-])/iu
/** No site's name ends like this. */
const FILE_NAME = /\.(pdf|docx?|xlsx?|pptx?|txt|csv|jpe?g|png|gif|mp[34]|html?|js|json|exe|apk)$/i

/** Whether the words of a link name another site than the one where it leads. */
function isDisguised(host: string, label: string): boolean {
  // As it is read: signs that nobody sees would hide the name from us alone.
  const named = SITE_NAME.exec(label.normalize("NFKC").replace(/\p{DI}/gu, ""))?.[1]
  if (!named || FILE_NAME.test(named) || !URL.canParse(`https://${named}`)) return false
  const site = new URL(`https://${named}`).hostname.replace(/^www\./, "")
  return host !== site && !host.endsWith(`.${site}`)
}

/**
 * Why a link may be a trap, as part of a Russian sentence; null when nothing speaks against it. `label`: the words that
 * lead there.
 */
export function linkRisk(link: string, label = link): string | null {
  if (!URL.canParse(link)) return null
  const url = new URL(link)
  // "bit.ly." is the same site as "bit.ly".
  const host = url.hostname.toLowerCase().replace(/\.$/, "")
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return "адрес — одни цифры, без названия сайта"
  if (/(^|\.)xn--/.test(host)) return "в адресе спрятаны похожие буквы другого алфавита"
  if (SHORTENER_RE.test(host)) return "короткая ссылка прячет, куда она ведёт на самом деле"
  if (
    (label !== link && isDisguised(host, label)) ||
    BRAND_DOMAINS.some(([name, official]) => name.test(host) && !official.test(host))
  )
    return "адрес похож на известный сайт, но это не он"
  if (url.username || url.password) return "в адрес вставлены лишние данные — так подменяют сайт"
  return null
}

/** For a link that comes after a wait: Safari opens a window only within a press, so it asks for another one. */
export async function openOnArrival(link: string): Promise<void> {
  const open = () => void window.open(link, "_blank", "noopener")
  // The shells hand it to the system's browser at any time.
  if (isNative || isDesktop) return open()
  // With "noopener" nobody would learn whether it was opened.
  const page = window.open(link, "_blank")
  if (page) page.opener = null
  else if (await askConfirm({ title: "Открыть ссылку?", text: link, confirmLabel: "Открыть", isUnasked: true })) open()
}

/** Opens a link of somebody else's text in a new window; a risky one only after the person insists. */
export async function openOutside(link: string, label?: string): Promise<void> {
  const reason = linkRisk(link, label)
  if (reason) {
    const host = URL.canParse(link) ? new URL(link).hostname : link
    const insists = await askConfirm({
      title: "Открыть ссылку?",
      text: `Ссылка ведёт на ${host}: ${reason}. Не вводите там пароли, коды из СМС и данные карты.`,
      confirmLabel: "Всё равно открыть",
      danger: true,
    }).catch(() => false)
    if (!insists) return
  }
  window.open(link, "_blank", "noopener,noreferrer")
}

/** Follows an address that somebody wrote: into the app when it leads there. `label`: the words that lead there. */
export function openLink(link: string, label?: string): void {
  if (!openInternal(internalRoute(link))) void openOutside(link, label)
}

/** What a link says about where it leads. A card's title and description may name other sites. */
export const labelOf = (anchor: HTMLElement): string => anchor.dataset.site ?? anchor.textContent

/**
 * Takes plain clicks on links before any screen sees them: links into the app open inside it, risky ones in messages,
 * under their photos and in comments ask first. Returns the remover.
 */
export function installLinkInterceptor(): () => void {
  const onClick = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button !== 0) return
    if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return
    const anchor = (event.target as Element | null)?.closest?.<HTMLElement>("a[href]")
    const href = anchor?.getAttribute("href")
    if (!anchor || !href) return

    const route = internalRoute(href)
    const label = labelOf(anchor)
    const isForeign = !route && /^https?:/i.test(href) && anchor.closest(".messages, .comments-list, .lightbox")
    const risky = isForeign && linkRisk(href, label)
    if (!route && !risky) return
    event.preventDefault()
    event.stopPropagation()
    if (!openInternal(route)) void openOutside(href, label)
  }
  document.addEventListener("click", onClick, true)
  return () => document.removeEventListener("click", onClick, true)
}
