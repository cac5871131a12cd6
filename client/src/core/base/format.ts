const grouped = new Intl.NumberFormat("ru-RU", { maximumFractionDigits: 0 })
const short = new Intl.NumberFormat("ru-RU", { maximumFractionDigits: 1 })

export const fmtInt = (value: number | null | undefined) => grouped.format(value ?? 0)

/** For a badge, which has no room for more. */
export const countText = (count: number) => (count > 99 ? "99+" : String(count))

/** "@anna" and "anna" name the same person. */
export const plainName = (typed: string) => typed.trim().replace(/^@/, "")

/** "1 файл", "3 файла", "12 файлов". */
export function pluralRu(n: number, one: string, few: string, many: string): string {
  const tens = n % 100
  const ones = n % 10
  const teens = tens > 10 && tens < 15
  if (ones === 1 && !teens) return `${n} ${one}`
  return `${n} ${ones > 1 && ones < 5 && !teens ? few : many}`
}

/** "640 Б", "12,5 МБ". */
export function formatSize(bytes: number | null | undefined): string {
  let size = bytes ?? 0
  let unit = 0
  // By what will be shown: 1023.96 КБ would else read "1 024 КБ".
  while (size >= 1023.95 && unit < 3) {
    size /= 1024
    unit++
  }
  return `${(size < 100 ? short : grouped).format(size)}\u00a0${["Б", "КБ", "МБ", "ГБ"][unit]}`
}

export const digitsOnly = (text: string) => text.replace(/\D/g, "")
export const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
/** "07" */
export const twoDigits = (value: number) => String(value).padStart(2, "0")

/** Whole seconds as "0:07", "12:30". */
export const formatDuration = (seconds: number): string => `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`

/** What a person can read of a failure: browsers and libraries explain theirs in English. */
export function reasonOf(error: unknown, otherwise = "Не получилось"): string {
  const { message = "" } = error as { message?: string }
  return /[а-яё]/i.test(message) ? message : otherwise
}
