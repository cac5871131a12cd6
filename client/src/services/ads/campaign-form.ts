import type { AdCampaign, AdPlace, AdsConfig } from "@contract/ads.ts"
import type { Chat } from "@contract/chat.ts"

export interface CampaignForm {
  /** One of the person's channels, or anything else. */
  kind: "channel" | "link"
  chatId: number | null
  title: string
  text: string
  /** Where the button leads. */
  url: string
  button: string
  adult: boolean
  /** In the order in which they were chosen. */
  places: AdPlace[]
  categories: string[]
  image: string | null
  speed: number
  budget: string
}

/** Empty: a new one. */
export interface CampaignStart {
  /** One to copy or to correct. */
  from?: AdCampaign
  /** A channel to advertise. */
  chatId?: number
}

export const CAMPAIGN_STEPS = [
  "Что рекламируем",
  "Где показывать",
  "Кому показывать",
  "Сколько потратить",
  "Проверьте",
] as const
export const TITLE_MAX = 64
export const TEXT_MAX = 160
export const BUTTON_MAX = 24
export const MOST_TOPICS = 6
const TITLE_MIN = 2
const TEXT_MIN = 10
const URL = /^(@[a-z]\w{2,31}|https:\/\/\S+)$/i

export const IN_REVIEW = "Канал 18+ ещё на проверке — рекламировать его можно после неё"

export const isInReview = ({ adult, adult_status }: Chat) => adult === true && adult_status !== "approved"
const handleOf = ({ username }: Chat) => (username ? `@${username}` : "")
const titleFor = ({ name }: Chat) => `Канал «${name}»`.slice(0, TITLE_MAX)
const textFor = ({ about }: Chat) => (about ?? "").slice(0, TEXT_MAX)
const topicsOf = ({ category }: Chat) => (category ? [category] : [])

export function startForm({ from, chatId }: CampaignStart, channels: Chat[], { min_budget }: AdsConfig): CampaignForm {
  const channel = from ? undefined : channels.find(({ id }) => id === chatId)
  return {
    kind: channel ? "channel" : "link",
    chatId: channel?.id ?? null,
    title: from?.title ?? (channel ? titleFor(channel) : ""),
    text: from?.text ?? (channel ? textFor(channel) : ""),
    url: from?.url ?? (channel ? handleOf(channel) : ""),
    button: from?.button ?? (channel ? "Подписаться" : "Подробнее"),
    adult: from?.adult ?? channel?.adult ?? false,
    places: from?.places.length ? from.places : ["channels"],
    categories: from?.categories ?? (channel ? topicsOf(channel) : []),
    image: from?.image ?? null,
    speed: 2,
    budget: from && from.budget > 0 ? String(Math.max(min_budget, from.budget)) : "5",
  }
}

export function withChannel(form: CampaignForm, channel: Chat, { plain_places }: AdsConfig): Partial<CampaignForm> {
  const plain = form.places.filter((place) => plain_places.includes(place))
  return {
    kind: "channel",
    chatId: channel.id,
    title: titleFor(channel),
    url: handleOf(channel),
    text: form.text || textFor(channel),
    button: "Подписаться",
    categories: topicsOf(channel),
    adult: channel.adult === true,
    places: channel.adult || plain.length === 0 ? ["channels"] : plain,
  }
}

export function withAdult(adult: boolean, { adult_places, plain_places }: AdsConfig): Partial<CampaignForm> {
  return { adult, places: (adult ? adult_places : plain_places).includes("channels") ? ["channels"] : [] }
}

export interface Subject {
  channel: Chat | undefined
  /** Of the channel, or as the person says. */
  adult: boolean
  url: string
  /** `offered`: the places that can be bought. `places`: the chosen ones of them. */
  offered: AdPlace[]
  places: AdPlace[]
}

/** What the form says at the moment: what can't be chosen any more doesn't count. */
export function subjectOf(form: CampaignForm, channels: Chat[], cfg: AdsConfig): Subject {
  const isChannel = form.kind === "channel"
  const channel = isChannel ? channels.find(({ id }) => id === form.chatId) : undefined
  const adult = channel?.adult === true || form.adult
  const offered = (adult ? cfg.adult_places : cfg.plain_places).filter((place) => cfg.places[place])
  return {
    channel,
    adult,
    // A link typed before must not stand in for a channel that isn't chosen.
    url: isChannel ? (channel ? handleOf(channel) : "") : form.url.trim(),
    offered,
    places: form.places.filter((place) => offered.includes(place)),
  }
}

/** What the first step still lacks; empty when it is complete. */
export function subjectFault({ kind, title, text }: CampaignForm, { channel, url }: Subject): string {
  if (channel && isInReview(channel)) return IN_REVIEW
  if (!URL.test(url)) {
    return kind === "channel"
      ? "Выберите канал с публичной ссылкой @имя — её задают в «Настройках канала»"
      : "Укажите ссылку: @имя канала или бота, или сайт https://…"
  }
  if (title.trim().length < TITLE_MIN) return "Напишите заголовок"
  return text.trim().length < TEXT_MIN ? "Текст — хотя бы 10 символов" : ""
}
