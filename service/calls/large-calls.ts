import { createHmac, timingSafeEqual } from "node:crypto"
import type { Server } from "node:http"
import type { SfuTicket } from "../../contract/group-calls.ts"
import { newSecret } from "../base/accounts.ts"
import { forbidden } from "../base/failure.ts"
import { iceServers } from "../base/ice.ts"
import { type Service, shared } from "../base/service.ts"
import { groupCalls } from "./group-records.ts"
import type { Sfu } from "./sfu.ts"

const PATH = "/sfu"
/** Somebody inside gets the next one in time. */
const TICKET_MS = 3 * 60_000

/** The server for large calls, loaded with the first of them: most runs have none. */
export const largeCallServer = shared((app) => {
  const { clock, state } = app
  const { table, all, seatOf } = groupCalls(app)
  const servers: Server[] = []
  let running: Promise<Sfu> | undefined
  let sfu: Sfu | undefined

  const key = state.secret("sfu_tickets", newSecret)
  const sign = (text: string) => createHmac("sha256", key).update(text).digest("base64url")
  const issue = (chatId: number | string, userId: number | string): string => {
    const text = `${chatId}.${userId}.${clock.now() + TICKET_MS}`
    return `${text}.${sign(text)}`
  }
  const seat = (ticket: string) => {
    const [chatId = "", userId = "", until = "", seal = ""] = ticket.split(".")
    const [given, right] = [Buffer.from(seal), Buffer.from(sign(`${chatId}.${userId}.${until}`))]
    if (given.length !== right.length || !timingSafeEqual(given, right) || Number(until) < clock.now()) return undefined
    return seatOf(table.get(Number(chatId)), Number(userId)) && { room: chatId, identity: userId }
  }

  const load = () => {
    running ??= import("./sfu.ts").then(({ createSfu }) => {
      sfu = createSfu(PATH, { seat, renew: issue, iceServers: () => iceServers(app) })
      for (const server of servers) sfu.attach(server)
      return sfu
    })
    return running
  }

  return {
    attach(server: Server) {
      servers.push(server)
      // Whoever was inside when the service stopped comes back without asking for a ticket.
      if (sfu) sfu.attach(server)
      else if (all().some((call) => call.sfu && call.seats.length > 0)) void load()
    },
    async ticket(chatId: number, userId: number): Promise<SfuTicket> {
      await load()
      return { path: PATH, token: issue(chatId, userId) }
    },
    remove: (chatId: number, userId: number) => sfu?.remove(String(chatId), String(userId)),
    close: () => sfu?.close(),
  }
})

/** Tickets for the server of large calls. */
export function largeCalls(app: Service) {
  const { table, seatOf } = groupCalls(app)
  app.http.get("/api/gcall/:chat{-?[0-9]+}/sfu", ({ user, params }): Promise<SfuTicket> => {
    const chatId = Number(params.chat)
    const call = table.get(chatId)
    if (!call?.sfu || !seatOf(call, user.id)) throw forbidden("Вы не в этом звонке")
    return largeCallServer(app).ticket(chatId, user.id)
  })
}
