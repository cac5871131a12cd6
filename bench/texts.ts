const WORDS = (
  "привет завтра встреча в семь у входа не забудь билеты я уже выхожу буду через полчаса посмотри фото с дачи " +
  "мама передаёт привет спасибо очень вкусно хорошо договорились"
).split(" ")

/** The same text for the same number: each run measures the same. */
export function textOf(n: number): string {
  const length = 2 + ((n * 7919) % 23)
  return Array.from({ length }, (_, i) => WORDS[(n * 31 + i * 17) % WORDS.length]).join(" ")
}
