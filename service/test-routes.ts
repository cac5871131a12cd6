import { DAY } from "./base/clock.ts"
import { pauseRelay } from "./base/ice.ts"
import type { Service } from "./base/service.ts"
import { appoint } from "./casino/partners.ts"
import { changeHouse } from "./casino/players.ts"
import { announceChat } from "./chats/chat-ops.ts"
import { chatStore } from "./chats/chat-store.ts"

export function testRoutes(app: Service) {
  const { http, sockets, clock, accounts } = app
  http.open.post("/test/clock", ({ body }) => clock.advance(Number(body.advance_ms) || 0))
  http.open.post("/test/emit", ({ body }) => sockets.emitRaw(Number(body.user_id), String(body.event), body.payload))
  http.open.post("/test/lose-next", ({ body }) => http.loseNext(String(body.method), String(body.path)))
  http.open.post("/test/premium", ({ body }) => {
    const user = accounts.users.get(Number(body.user_id))
    if (!user) return
    user.premium_until = body.on ? clock.stamp(30 * DAY) : null
    accounts.users.put(user)
  })
  http.open.post("/test/wallet-phrase", ({ body }) => {
    const login = accounts.logins.get(Number(body.user_id))
    if (login) accounts.logins.put({ ...login, enc_mnemonic: String(body.enc_mnemonic) })
  })
  http.open.post("/test/drop-sockets", ({ body }) =>
    sockets.drop({ userId: body.user_id === undefined ? undefined : Number(body.user_id) }),
  )
  // Calls then carry neither sound nor picture, as without a network.
  http.open.post("/test/relay", ({ body }) => pauseRelay(app, body.paused === true))
  // Events then come after the answer to the request that caused them; 0 sends them at once again.
  const { sendTo } = sockets
  http.open.post("/test/late-events", ({ body }) => {
    const wait = Number(body.ms) || 0
    sockets.sendTo = wait
      ? (users, event, makePayload, options) => {
          const payloads = new Map(
            (typeof users === "number" ? [users] : [...users]).map((id) => [id, makePayload(id)]),
          )
          setTimeout(() => sendTo(payloads.keys(), event, (id) => payloads.get(id)!, options), wait)
        }
      : sendTo
  })
  // Pauses its games, or gives its rules a newer edition.
  http.open.post("/test/casino", ({ body }) => void changeHouse(app, body))
  // Makes somebody a partner or an agent of the casino.
  http.open.post("/test/partner", ({ body }) => appoint(app, body))
  // What only the service's own staff can do to a chat, such as `banned`.
  http.open.post("/test/chat", ({ body }) => {
    const { chat_id, ...fields } = body
    const chat = chatStore(app).chats.get(Number(chat_id))
    if (!chat) return
    chatStore(app).chats.put(Object.assign(chat, fields))
    announceChat(app, chat)
  })
}
