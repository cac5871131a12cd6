import { serverTime } from "./clock.ts"
import type { Service } from "./service.ts"

export function testRoutes({ http, sockets, clock, accounts }: Service) {
  http.open.post("/test/clock", ({ body }) => clock.advance(Number(body.advance_ms) || 0))
  http.open.post("/test/emit", ({ body }) => sockets.emitRaw(Number(body.user_id), String(body.event), body.payload))
  http.open.post("/test/lose-next", ({ body }) => http.loseNext(String(body.method), String(body.path)))
  http.open.post("/test/premium", ({ body }) => {
    const user = accounts.users.get(Number(body.user_id))
    if (!user) return
    user.premium_until = body.on ? serverTime(clock.now() + 30 * 24 * 3600 * 1000) : null
    accounts.users.put(user)
  })
  http.open.post("/test/drop-sockets", ({ body }) =>
    sockets.drop({ userId: body.user_id === undefined ? undefined : Number(body.user_id) }),
  )
}
