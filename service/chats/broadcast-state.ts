import type { Socket } from "socket.io"
import type { LiveKind, LivePrivate } from "../../contract/broadcasts.ts"
import type { UserRecord } from "../base/accounts.ts"
import { Failure, forbidden } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import type { MediaRun } from "./broadcast-run.ts"
import { openChat } from "./chat-ops.ts"
import { isAdmin } from "./chat-rights.ts"

const OVER = "Трансляция завершена"

export interface Private {
  id: number
  status: LivePrivate["status"]
  viewer: UserRecord
  /** Millionths, as all sums here. */
  price: number
  answer_until?: number
  minute_at?: number
  seconds: number
  earned: number
  paid: number
  callOff: () => void
}

export interface Broadcast {
  chat_id: number
  kind: LiveKind
  title: string
  started_at: number
  host: { user_id: number; session_id: string; socket: Socket }
  /** Calls off the end that waits for a lost host. */
  comeBack?: () => void
  /** People whose lost connection has ended a private, by their id: they are told when they come back. */
  missed: Map<number, { talk: Private; reason: string }>
  run: MediaRun
  viewers: Map<Socket, number>
  tips: Map<number, number>
  private: Private | null
}

export const broadcastsOf = shared(() => new Map<number, Broadcast>())

export const viewersOf = ({ viewers }: Broadcast) => new Set(viewers.values())

/** The host's device and everybody who watches. */
export const audience = ({ host, viewers }: Broadcast) => new Set([host.socket, ...viewers.keys()])

export function catchUp(app: Service, { chat_id, run }: Broadcast, socket: Socket) {
  const start = run.start()
  if (start) app.sockets.send([socket], "live:data", { chat_id, ...start })
}

/** What this person may watch. */
export function watched(app: Service, user: UserRecord, chatId: unknown): Broadcast {
  const { chat, me } = openChat(app, user.id, chatId)
  const broadcast = broadcastsOf(app).get(chat.id)
  if (!broadcast) throw new Failure(410, OVER)
  const isPaid = !chat.channel?.closed || isAdmin(me) || (me.sub_until ?? "") > app.clock.stamp()
  if (!isPaid) throw forbidden("Трансляции этого канала смотрят подписчики с оплатой")
  return broadcast
}

/** What the page that asks is watching. */
export function present(app: Service, { data, socket }: SocketCall): Broadcast | undefined {
  const broadcast = broadcastsOf(app).get(Number(data.chat_id))
  return broadcast?.viewers.has(socket) ? broadcast : undefined
}
