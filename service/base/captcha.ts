import { randomInt } from "node:crypto"
import { readFileSync } from "node:fs"
import type { HumanChallenge } from "../../contract/auth.ts"
import { Failure } from "./failure.ts"
import type { Service } from "./service.ts"

const widget = readFileSync(new URL("./captcha-widget.js", import.meta.url), "utf8")

/** The captcha of the website and the phone shell's game. */
export function captcha({ http, proofs }: Service) {
  http.hono.get("/captcha.js", (context) =>
    context.body(widget, 200, { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-cache" }),
  )
  http.open.post("/api/captcha", () => ({ token: proofs.add() }))

  http.open.post("/api/auth/human", (): HumanChallenge => {
    const place = (from: number, to: number) => randomInt(from * 100, to * 100) / 100
    const [near, far] = [place(0.15, 0.3), place(0.7, 0.85)]
    const flip = randomInt(2) === 1
    return {
      start: { x: place(0.15, 0.85), y: flip ? far : near },
      target: { x: place(0.15, 0.85), y: flip ? near : far },
      challenge: proofs.add(),
    }
  })
}

export const notHuman = () => new Failure(403, "Подтвердите, что вы не робот", "CAPTCHA_REQUIRED")
export const humanExpired = () => new Failure(403, "Проверка устарела — пройдите её ещё раз", "HUMAN_EXPIRED")
