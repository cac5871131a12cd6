import { randomBytes } from "node:crypto"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Socket } from "socket.io"
import type { Chat } from "../../contract/chat.ts"
import type { ApiErrorBody } from "../../contract/common.ts"
import type { Message } from "../../contract/message.ts"
import type { UserRecord } from "../../service/base/accounts.ts"
import { createService, type ServiceOptions } from "../../service/base/service.ts"
import { families, type RunningService, startService } from "../../service/start.ts"

/** Calls a test route of a service that was started with them. */
async function callTestRoute(origin: string, route: string, body: object): Promise<void> {
  const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) }
  const response = await fetch(`${origin}/test/${route}`, request)
  if (!response.ok) throw new Error(`/test/${route} answered ${response.status}`)
}

/** A service of a test's own, on a free port, that can die and come back as it was. */
export async function openService(options: Pick<ServiceOptions, "siteDir" | "maxFileMb"> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "vm-test-"))
  let service: RunningService
  let origin = "http://localhost:0"

  const startAgain = async () => {
    const ports = [Number(new URL(origin).port)]
    service = await startService({ ...options, ports, dataDir: join(folder, "service"), test: true })
    origin = service.origins[0]!
  }
  await startAgain()
  return {
    /** For whatever else the test keeps; it goes with the service. */
    folder,
    origin,
    stop: () => service.close(),
    startAgain,
    tell: (route: string, body: object) => callTestRoute(origin, route, body),
    async close() {
      await service.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export type TestService = Awaited<ReturnType<typeof openService>>

export const seal = (size = 72) => randomBytes(size).toString("base64")

export type Person = Awaited<ReturnType<Awaited<ReturnType<typeof openTestApp>>["person"]>>

/** The whole service without ports: requests go straight to the routes, events into each person's list. */
export async function openTestApp() {
  const app = await createService({ ports: [], test: true })
  const heard = new Map<number, { event: string; payload: unknown }[]>()
  // As on the wire: what changes later must not change what was heard.
  const hear = (id: number, event: string, payload: unknown) =>
    heard.set(id, [...(heard.get(id) ?? []), { event, payload: structuredClone(payload) }])
  app.sockets.sendTo = (users, event, makePayload) => {
    for (const id of typeof users === "number" ? [users] : new Set(users)) hear(id, event, makePayload(id))
  }
  for (const family of families) family(app)

  const person = (name: string, more?: Partial<UserRecord>) => {
    const user = app.accounts.addUser({ username: name, display_name: name, identity_pub: seal(32), ...more })
    const { session } = app.accounts.addSession({ user_id: user.id, device: "test", ip: "" })
    const openSocket = () =>
      ({ data: {}, emit: (event: string, payload: unknown) => hear(user.id, event, payload) }) as unknown as Socket
    const socket = openSocket()
    /** `key`: the same one makes it the same request. */
    const request = async (method: string, path: string, body?: unknown, key?: string): Promise<Response> => {
      const headers: Record<string, string> = { authorization: `Bearer ${app.accounts.accessToken(session)}` }
      if (key) headers["idempotency-key"] = key
      if (body instanceof Uint8Array) headers["content-type"] = "application/octet-stream"
      else if (body !== undefined && !(body instanceof FormData)) headers["content-type"] = "application/json"
      const raw = body instanceof Uint8Array || body instanceof FormData
      const init = {
        method,
        headers,
        body: raw ? (body as BodyInit) : body === undefined ? undefined : JSON.stringify(body),
      }
      return app.http.hono.request(path, init, { incoming: { socket: {} } })
    }
    /** The answer's JSON; a refusal answers its status with the code. */
    const call = async <T = { chat: Chat }>(method: string, path: string, body?: unknown, key?: string): Promise<T> => {
      const response = await request(method, path, body, key)
      const json = await response.json()
      if (!response.ok)
        throw Object.assign(new Error((json as ApiErrorBody).error), { status: response.status, ...json })
      return json as T
    }
    return {
      id: user.id,
      user,
      request,
      call,
      keyFor: (...people: { id: number }[]) => people.map(({ id }) => ({ user_id: id, sealed_key: seal() })),
      say: (chat: { id: number }, more?: object) =>
        call<{ message: Message }>("POST", `/api/chats/${chat.id}/messages`, {
          type: "e2e",
          content: seal(),
          client_id: randomBytes(8).toString("hex"),
          ...more,
        }).then((answer) => answer.message),
      history: (chat: { id: number }, query = "") =>
        call<{ messages: Message[] }>("GET", `/api/chats/${chat.id}/messages${query}`).then(
          (answer) => answer.messages,
        ),
      chat: (id: number) =>
        call<{ chats: Chat[] }>("GET", "/api/chats").then(({ chats }) => chats.find((chat) => chat.id === id)),
      openSocket,
      /** Sends a socket event, from another tab with its own `socket`; returns what the service acknowledges. */
      emit: (event: string, payload: unknown, from = socket) =>
        app.sockets.receive({ user, session, socket: from }, event, payload),
      /** What came on the socket since the last look. */
      hears() {
        const events = heard.get(user.id) ?? []
        heard.delete(user.id)
        return events
      },
    }
  }
  return {
    app,
    person,
    close() {
      app.clock.stop()
      app.state.close()
    },
  }
}
