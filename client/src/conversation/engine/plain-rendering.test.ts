import { expect, test } from "vitest"
import type { MessagePayload } from "../shared/message.ts"
import { plainRendering } from "./plain-rendering.ts"

test.each<[MessagePayload, string]>([
  [{ t: "text", text: "Привет" }, "Привет"],
  [{ t: "poll", q: "Куда идём?", options: ["Кино", "Театр"] }, "📊 Куда идём?\n• Кино\n• Театр"],
  [{ t: "vlm", amount: 5, asset: "", note: "за обед" }, "🪙 5 VLM · за обед"],
  [
    { t: "location", lat: 54.2, lon: 37.6 },
    "📍 Геопозиция\nhttps://www.openstreetmap.org/?mlat=54.2&mlon=37.6#map=16/54.2/37.6",
  ],
  [{ t: "location", title: "Тула, Ленина 1" }, "📍 Тула, Ленина 1"],
  [{ t: "contact", name: "Анна", username: "anna", phone: "+7 900" }, "👤 Анна @anna\n+7 900"],
  [{ t: "other", text: "" }, ""],
])("%o is forwarded in words", (payload, text) => expect(plainRendering({ payload })).toBe(text))
