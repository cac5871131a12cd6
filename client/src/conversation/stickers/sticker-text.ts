import { mediaUrl } from "@/core/net/mirrors.ts"
import { STICKER_PREFIX } from "../shared/copy-text.ts"

/** In the order of the panel; the site serves the picture of each as "/stickers/<id>.webp". */
export const BUILTIN_STICKERS = [
  { id: "hi", label: "Привет" },
  { id: "smile", label: "Улыбка" },
  { id: "wink", label: "Подмигиваю" },
  { id: "laugh", label: "Смеюсь" },
  { id: "cool", label: "Крутой" },
  { id: "love", label: "Любовь" },
  { id: "angry", label: "Злюсь" },
  { id: "cry", label: "Плачу" },
  { id: "shock", label: "Шок" },
  { id: "sleep", label: "Сплю" },
  { id: "think", label: "Думаю" },
  { id: "money", label: "Деньги" },
  { id: "coin", label: "VLM" },
  { id: "fire", label: "Огонь" },
  { id: "ok", label: "Да" },
  { id: "no", label: "Нет" },
  { id: "thumbsup", label: "Класс" },
  { id: "party", label: "Праздник" },
  { id: "facepalm", label: "Ну…" },
  { id: "shh", label: "Тихо" },
  { id: "deal", label: "Сделка" },
  { id: "rocket", label: "В космос" },
  { id: "wait", label: "Жду" },
  { id: "thanks", label: "Спасибо" },
] as const satisfies { id: string; label: string }[]

const LABELS = new Map<string, string>(BUILTIN_STICKERS.map(({ id, label }) => [id, label]))

/** The number of a sticker from somebody's pack ("u42"); null for a built-in one. */
export function userStickerId(id: string): number | null {
  const number = /^u(\d{1,12})$/.exec(id)?.[1]
  return number === undefined ? null : Number(number)
}

/** A sticker travels as a text of nothing but the prefix and its id. Null: the text is to be read as it is. */
export function parseStickerText(text: unknown): string | null {
  const words = String(text ?? "").trim()
  if (!words.startsWith(STICKER_PREFIX)) return null
  const id = words.slice(STICKER_PREFIX.length)
  return LABELS.has(id) || userStickerId(id) !== null ? id : null
}

export function stickerImageUrl(id: string): string {
  const number = userStickerId(id)
  return number === null ? `/stickers/${id}.webp` : mediaUrl(`/api/stickers/img/${number}`)!
}

export const stickerLabel = (id: string): string => LABELS.get(id) ?? "Стикер"
