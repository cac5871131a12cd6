import { digitsOnly } from "@/core/base/format.ts"

/** The ten digits after the country's, which is "8" or "7" as people write it. */
function nationalPhoneDigits(text: string): string {
  const digits = digitsOnly(text)
  const hasCountry = text.startsWith("+7") || (!text.startsWith("+") && /^[78]/.test(digits))
  return digits.slice(hasCountry ? 1 : 0).slice(0, 10)
}

/** As it is typed: "+7 912 345-67-89". */
export function formatPhone(text: string): string {
  const typed = text.trimStart()
  const [, a, b, c, d] = /^(\d{0,3})(\d{0,3})(\d{0,2})(\d{0,2})/.exec(nationalPhoneDigits(typed))!
  if (a) return `+7 ${a}${b && ` ${b}`}${c && `-${c}`}${d && `-${d}`}`
  return typed.startsWith("+") ? typed.slice(0, 2) : /^[78]/.test(typed) ? "+7 " : ""
}

/** A Russian mobile number. */
export const isPayerPhoneValid = (text: string) => /^\d?9\d{9}$/.test(digitsOnly(text))
