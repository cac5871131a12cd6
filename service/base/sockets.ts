import type { Server as HttpServer } from "node:http"
import { Server, type Socket } from "socket.io"
import type { SocketEvents } from "../../contract/events.ts"
import type { Accounts, SessionRecord, UserRecord } from "./accounts.ts"
import { Failure, notFound } from "./failure.ts"
import type { State } from "./state.ts"

export interface SocketCall {
  user: UserRecord
  session: SessionRecord
  /** Fields of the payload; empty when it is no object. */
  data: Record<string, unknown>
  /** The payload as it came. */
  payload: unknown
  socket: Socket
}

type Who = Omit<SocketCall, "data" | "payload">

export interface SendOptions {
  /** Leaves out the device that made the change. */
  exceptSession?: string
  onlySession?: string
  /** Of the tabs of one browser, which share a session. */
  exceptTab?: string
  onlyTab?: string
}

/** The open page behind a socket; it keeps its name over lost connections. */
export const tabOf = (socket: Socket): string => socket.data.tab ?? socket.id ?? ""

export interface Sockets {
  attach(server: HttpServer): void
  /** What the handler returns is the acknowledgement, when the sender waits for one. */
  on(event: string, handler: (call: SocketCall) => unknown): void
  /** Does what the sent event asks for; returns the acknowledgement, or the refusal. */
  receive(who: Who, event: string, payload: unknown): Promise<unknown>
  /** Runs on a user's every new connection, and when one has gone. */
  onConnect(handler: (who: Who) => void): void
  onDisconnect(handler: (who: Who) => void): void
  /** Sends each of these users an event made for them; nothing is made for people without a socket. */
  sendTo<Name extends keyof SocketEvents>(
    users: number | Iterable<number>,
    event: Name,
    makePayload: (userId: number) => SocketEvents[Name],
    options?: SendOptions,
  ): void
  /**
   * The same event to each of these connections. It goes out once the changes behind it are kept: a sender whose message
   * comes back gives up its own copy.
   */
  send<Name extends keyof SocketEvents>(sockets: Iterable<Socket>, event: Name, payload: SocketEvents[Name]): void
  /** Any event, unchecked: for tests. */
  emitRaw(userId: number, event: string, payload: unknown): void
  socketsOf(userId: number): Socket[]
  isOnline(userId: number): boolean
  /** Closes the connections of one session, of one user, or all. */
  drop(who?: { userId?: number; sessionId?: string }): void
}

/** One that fails must neither keep the others from running nor end the service. */
function runAll(handlers: ((who: Who) => void)[], who: Who) {
  for (const handler of handlers) {
    try {
      handler(who)
    } catch (error) {
      console.error("[socket]", error)
    }
  }
}

const acknowledge = (args: unknown[]) => {
  const last = args.at(-1)
  return typeof last === "function" ? (last as (answer: unknown) => void) : null
}

export function createSockets(state: State, accounts: Accounts): Sockets {
  const handlers = new Map<string, (call: SocketCall) => unknown>()
  const connectHandlers: ((who: Who) => void)[] = []
  const disconnectHandlers: ((who: Who) => void)[] = []
  const byUser = new Map<number, Set<Socket>>()

  const socketsOf = (userId: number) => [...(byUser.get(userId) ?? [])]
  const sessionOf = (socket: Socket) => socket.data.session as SessionRecord

  const send = (sockets: Iterable<Socket>, event: string, payload: unknown) => {
    const receivers = [...sockets]
    state.whenKept(() => {
      for (const socket of receivers) socket.emit(event, payload)
    })
  }

  const receive = async (who: Who, event: string, payload: unknown): Promise<unknown> => {
    const handler = handlers.get(event)
    if (!handler) return notFound().body
    try {
      const data = typeof payload === "object" && payload !== null ? (payload as Record<string, unknown>) : {}
      const result = await handler({ ...who, data, payload })
      state.flush()
      return result ?? { ok: true }
    } catch (error) {
      if (error instanceof Failure) return error.body
      console.error("[socket]", event, error)
      return { error: "Ошибка сервера — попробуйте ещё раз" }
    }
  }

  const connected = (socket: Socket) => {
    const session = sessionOf(socket)
    const user = accounts.users.get(session.user_id)
    if (!user) return void socket.disconnect(true)
    const who = { user, session, socket }
    const mine = byUser.get(user.id) ?? new Set()
    byUser.set(user.id, mine.add(socket))

    socket.onAny(async (event: string, ...args: unknown[]) => {
      const answer = acknowledge(args)
      const payload = args[0] === answer ? undefined : args[0]
      const result = await receive(who, event, payload)
      answer?.(result)
    })
    socket.on("disconnect", () => {
      mine.delete(socket)
      if (mine.size === 0) byUser.delete(user.id)
      runAll(disconnectHandlers, who)
    })
    runAll(connectHandlers, who)
  }

  return {
    attach(server) {
      const io = new Server(server, { cors: { origin: "*" }, serveClient: false, maxHttpBufferSize: 1024 * 1024 })
      io.use((socket, next) => {
        try {
          const { token, tab } = socket.handshake.auth
          socket.data.session = accounts.openToken(String(token ?? ""))
          if (typeof tab === "string" && tab) socket.data.tab = tab
          next()
        } catch {
          next(new Error("unauthorized"))
        }
      })
      io.on("connection", connected)
    },
    on(event, handler) {
      if (handlers.has(event)) throw new Error(`Two handlers for the socket event ${event}`)
      handlers.set(event, handler)
    },
    receive,
    onConnect: (handler) => void connectHandlers.push(handler),
    onDisconnect: (handler) => void disconnectHandlers.push(handler),
    sendTo(users, event, makePayload, { exceptSession, onlySession, exceptTab, onlyTab } = {}) {
      const isMeant = (socket: Socket) => {
        const { id } = sessionOf(socket)
        const tab = tabOf(socket)
        if (id === exceptSession || tab === exceptTab) return false
        return (!onlySession || id === onlySession) && (!onlyTab || tab === onlyTab)
      }
      for (const userId of typeof users === "number" ? [users] : new Set(users)) {
        const receivers = socketsOf(userId).filter(isMeant)
        if (receivers.length === 0) continue
        // As it is now: the rows in it may change before it goes out.
        send(receivers, event, structuredClone(makePayload(userId)))
      }
    },
    send,
    emitRaw: (userId, event, payload) => send(socketsOf(userId), event, payload),
    socketsOf,
    isOnline: (userId) => byUser.has(userId),
    drop({ userId, sessionId } = {}) {
      const all = userId === undefined ? [...byUser.values()].flatMap((mine) => [...mine]) : socketsOf(userId)
      const meant = all.filter((socket) => !sessionId || sessionOf(socket).id === sessionId)
      // After what was sent to them before.
      state.whenKept(() => {
        for (const socket of meant) socket.disconnect(true)
      })
    },
  }
}
