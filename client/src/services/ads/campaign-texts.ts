import type { AdCampaign } from "@contract/ads.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"

interface PlaceText {
  title: string
  text: string
}

const AD_PLACES: Record<string, PlaceText> = {
  channels: {
    title: "В каналах",
    text: "Пост с пометкой «Реклама» в конце ленты канала. Владелец канала получает {share}% цены.",
  },
  channels18: {
    title: "В каналах 18+",
    text: "Пост с пометкой «Реклама» в конце ленты канала 18+. Только тем, кто подтвердил 18 лет.",
  },
  board: { title: "На Доске объявлений", text: "Карточка над списком объявлений." },
  popup: {
    title: "Всплывающее окно",
    text: "Окно по центру экрана с картинкой. Одно окно в день на человека, одно и то же — не чаще раза в несколько дней.",
  },
}

export const placeText = (place: string, adult: boolean): PlaceText | undefined =>
  AD_PLACES[place === "channels" && adult ? "channels18" : place]
export const placeName = (place: string, adult: boolean): string => placeText(place, adult)?.title ?? place

/** By what the price is multiplied. */
export const AD_SPEEDS: Record<number, { title: string; hint: string }> = {
  1: { title: "Экономно", hint: "самая низкая цена, показы идут медленнее" },
  2: { title: "Обычно", hint: "цена ×2 — показов больше каждый день" },
  4: { title: "Быстро", hint: "цена ×4 — ваше объявление показывают чаще других" },
}
export const speedTitle = (speed: number) => AD_SPEEDS[speed]?.title ?? `×${speed}`

export interface CampaignStatus {
  chip: string
  colour?: "amber" | "green" | "red"
  line?: string
}

export function campaignStatus({ status, end_reason, review_note, returned }: AdCampaign): CampaignStatus {
  const back = `Вернулось ${fmtCoin(returned)}.`
  switch (status) {
    case "review":
      return {
        chip: "На проверке",
        colour: "amber",
        line: "Деньги заморожены, не списаны. Обычно проверка до 24 часов.",
      }
    case "active":
      return { chip: "Показывается", colour: "green" }
    case "paused":
      return { chip: "На паузе", line: "Показов нет, деньги заморожены." }
    case "rejected":
      return { chip: "Отклонено", colour: "red", line: `${review_note || "Не подходит под правила"}. ${back}` }
  }
  if (end_reason === "stopped") return { chip: "Остановлено", line: `Вы остановили. ${back}` }
  return { chip: "Деньги закончились", line: "Показы остановлены." }
}

export const isLive = ({ status }: AdCampaign) => status === "review" || status === "active" || status === "paused"

/** Percent of the budget that is spent. */
export const progressOf = ({ budget, spent }: AdCampaign) =>
  budget ? Math.min(100, Math.round(((spent || 0) / budget) * 100)) : 0
