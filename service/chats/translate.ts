import type { TranslateReply } from "../../contract/message.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"

/** Nothing is sent anywhere: whatever has no Russian letter counts as English, with the same translation. */
export function translate({ http }: Service) {
  http.post("/api/translate", ({ body }): TranslateReply => {
    const text = textOf(body.text, "текст", 20_000)
    return /[а-яё]/i.test(text) ? { text, from: "ru" } : { text: `Здесь стоял бы перевод: «${text}»`, from: "en" }
  })
}
