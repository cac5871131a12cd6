/**
 * Rates a password from 0 to 3 with a tip. Common passwords and plain runs get 0 at once; the
 * others earn points for length and for the kinds of characters they mix.
 */
const WEAK_PASSWORDS = [
  ...["123456", "1234567", "12345678", "123456789", "1234567890", "111111", "000000", "654321"],
  ...["qwerty", "qwerty123", "qwertyuiop", "asdfgh", "zxcvbn", "1q2w3e4r", "password", "password1"],
  ...["admin", "letmein", "iloveyou", "welcome"],
  ...["йцукен", "пароль", "vellomirk"],
]
const CLASSES = [/[a-zа-яё]/, /[A-ZА-ЯЁ]/, /[0-9]/, /[^a-zа-яёA-ZА-ЯЁ0-9]/]

export const STRENGTH_LABELS = ["Слабый", "Средний", "Хороший", "Надёжный"] as const

interface Strength {
  score: 0 | 1 | 2 | 3
  tip: string
}

/** Advises while a password is typed; null for an empty one. */
export function passwordStrength(value: unknown): Strength | null {
  const password = String(value ?? "")
  const lower = password.toLowerCase()
  const { length } = password
  if (!length) return null
  // Up to two characters added to a weak password don't help: "Qwerty12" has 8, fewer than 6 + 3.
  // "qwerty777" has 9 and goes on to the points.
  if (WEAK_PASSWORDS.some((weak) => lower.startsWith(weak) && length < weak.length + 3))
    return { score: 0, tip: "такой пароль подбирают первым — придумайте свой" }
  const repeats = length > 1 && password === password[0]!.repeat(length)
  // Only ascending runs are caught: "9876543210" goes on and gets 1 for its length.
  if (repeats || "0123456789".includes(password) || "abcdefghijklmnopqrstuvwxyz".includes(lower))
    return { score: 0, tip: "одинаковые или идущие подряд символы подбираются сразу" }

  const classes = CLASSES.filter((kind) => kind.test(password)).length
  let points = length >= 14 ? 2 : length >= 10 ? 1 : 0
  if (classes >= 3) points++
  if (length >= 12 && classes >= 2) points++
  // The points can reach 4, as with 14 characters of three kinds: 2 + 1 + 1.
  const score = Math.min(points, 3) as Strength["score"]
  if (score === 3) return { score, tip: "можно использовать" }
  if (length < 10) return { score, tip: "длиннее — надёжнее: лучше от 10 символов" }
  if (classes < 3) return { score, tip: "добавьте цифры, заглавные буквы или знаки" }
  // Left for 10 or 11 characters of three kinds, with 2 points; at 12 the third is earned.
  return { score, tip: "ещё пара символов — и будет надёжный" }
}
