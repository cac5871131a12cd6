import { createHash } from "node:crypto"
import type { HttpBindings } from "@hono/node-server"
import { RESPONSE_ALREADY_SENT } from "@hono/node-server/utils/response"
import { type Context, Hono, type HonoRequest } from "hono"
import { cors } from "hono/cors"
import type { Accounts, SessionRecord, UserRecord } from "./accounts.ts"
import { type Answer, createAnswers } from "./answers.ts"
import type { Clock } from "./clock.ts"
import { badInput, Failure, notFound } from "./failure.ts"
import type { State } from "./state.ts"

/** A request of somebody who may not be signed in. */
export interface OpenCall {
  user?: UserRecord
  session?: SessionRecord
  /** The named parts of the path. */
  params: Record<string, string>
  query: Record<string, string>
  /** Fields of a JSON body; empty without one. */
  body: Record<string, unknown>
  form: FormData | null
  /** A raw body ("application/octet-stream"). */
  bytes: Uint8Array | null
  header(name: string): string | undefined
  ip: string
  /** Origin of the mirror that was asked. */
  origin: string
}

export interface Call extends OpenCall {
  user: UserRecord
  session: SessionRecord
}

interface RouteOptions<C> {
  /** Largest body in bytes; 1 MB unless told. */
  limit?: number
  /** Fields that leave no trace, not even a hash: card numbers and codes are few enough to be tried out. */
  secret?: string[]
  /** Whether what the first answer to a repeated request tells of was called off since, and the money is back. */
  hasEnded?(reply: object, call: C): boolean
}

/** What it returns is the JSON answer; nothing means {ok: true}. A Response goes out as it is. */
type Handler<C> = (call: C) => unknown
type AddRoute<C> = (path: string, handler: Handler<C>, options?: RouteOptions<C>) => void
type Routes<C> = Record<"get" | "post" | "put" | "patch" | "delete", AddRoute<C>>

export interface Http extends Routes<Call> {
  /** Routes that also answer people who are not signed in. */
  open: Routes<OpenCall>
  hono: Hono<{ Bindings: HttpBindings }>
  /** The next answer on this route is handled, then lost on its way. */
  loseNext(method: string, path: string): void
}

const MB = 1024 * 1024
const JSON_TYPE = { "content-type": "application/json; charset=utf-8" }
const PROOFS = ["auth_key", "secret", "refresh_token", "captcha", "human"]
const tooBig = () => new Failure(413, "Слишком большой запрос — сервер его не принял", "TOO_BIG")

async function readBytes(request: Request, limit: number): Promise<Uint8Array<ArrayBuffer>> {
  if (Number(request.headers.get("content-length")) > limit) throw tooBig()
  const parts: Uint8Array[] = []
  let size = 0
  try {
    for await (const part of request.body ?? []) {
      size += part.length
      if (size > limit) throw tooBig()
      parts.push(part)
    }
  } catch (error) {
    throw error instanceof Failure ? error : badInput("Запрос оборвался")
  }
  return Uint8Array.from(Buffer.concat(parts, size))
}

async function readBody(request: Request, limit: number): Promise<Pick<OpenCall, "body" | "form" | "bytes">> {
  const type = request.headers.get("content-type") ?? ""
  const bytes = await readBytes(request, limit)
  if (type.startsWith("application/octet-stream")) return { body: {}, form: null, bytes }
  if (/^(multipart\/form-data|application\/x-www-form-urlencoded)/.test(type)) {
    try {
      const form = await new Response(bytes, { headers: { "content-type": type } }).formData()
      return { body: {}, form, bytes: null }
    } catch {
      throw badInput("Форма повреждена")
    }
  }
  let value: unknown
  try {
    value = bytes.length ? JSON.parse(Buffer.from(bytes).toString("utf8")) : {}
  } catch {
    throw badInput("Запрос повреждён: это не JSON")
  }
  const body = typeof value === "object" && value !== null && !Array.isArray(value) ? value : {}
  return { body: body as Record<string, unknown>, form: null, bytes: null }
}

export function createHttp(state: State, accounts: Accounts, clock: Clock): Http {
  const hono = new Hono<{ Bindings: HttpBindings }>()
  const answerOnce = createAnswers(state, clock)
  const losses: string[] = []
  const taken = new Set<string>()

  hono.use(
    cors({
      origin: "*",
      allowHeaders: [
        "Authorization",
        "Content-Type",
        "Idempotency-Key",
        "Range",
        "X-Device",
        "X-Staff-Pin",
        "X-Staff-Reason",
      ],
      // By it pages reckon how far the device's clock is off.
      exposeHeaders: ["Date"],
      allowMethods: ["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"],
      maxAge: 86400,
    }),
  )

  const failed = (error: unknown): Answer => {
    if (error instanceof Failure) return { status: error.status, body: JSON.stringify(error.body) }
    console.error("[http]", error)
    return { status: 500, body: JSON.stringify({ error: "Ошибка сервера — попробуйте ещё раз", code: "INTERNAL" }) }
  }

  const signedIn = (context: Context): { user: UserRecord; session: SessionRecord } => {
    const session = accounts.openToken((context.req.header("authorization") ?? "").replace(/^Bearer /, ""))
    const user = accounts.users.get(session.user_id)
    if (!user) throw new Failure(401, "Сеанс завершён", "SESSION_TERMINATED")
    return { user, session }
  }

  const readCall = async (context: Context, open: boolean, limit: number): Promise<OpenCall> => ({
    ...(open && !context.req.header("authorization") ? {} : signedIn(context)),
    params: context.req.param(),
    query: context.req.query(),
    ...(context.req.method === "GET" ? { body: {}, form: null, bytes: null } : await readBody(context.req.raw, limit)),
    header: (name) => context.req.header(name),
    ip: context.env.incoming.socket.remoteAddress ?? "",
    origin: new URL(context.req.url).origin,
  })

  /** What makes a repeated request the same one; `askedIn` tells whether it still asks for the same. */
  const requestOf = ({ user, body }: OpenCall, { method, path }: HonoRequest, key: string): string => {
    // Whoever knows the key but not the password must not get the answer to somebody who did.
    const { auth_key = "", secret = "", refresh_token = "" } = body
    return [user?.id ?? "", auth_key, secret, refresh_token, method, path, key].join(" ")
  }

  /**
   * What a request asks for, as a hash. A captcha's proof is left out: a new try brings a new one. Of forms and raw
   * bytes nothing is compared.
   */
  const askedIn = ({ body }: OpenCall, secret: string[]): string => {
    const isLeftOut = (name: string) => PROOFS.includes(name) || secret.includes(name)
    const asked = Object.entries(body).filter(([name]) => !isLeftOut(name))
    return createHash("sha256").update(JSON.stringify(asked)).digest("base64url")
  }

  const add =
    <C extends OpenCall>(method: string, open: boolean): AddRoute<C> =>
    (path, handler, { limit = MB, secret = [], hasEnded = () => false } = {}) => {
      // The second one would never run.
      if (taken.has(`${method} ${path}`)) throw new Error(`Two handlers for ${method} ${path}`)
      taken.add(`${method} ${path}`)

      const run = async (call: OpenCall): Promise<Answer | Response> => {
        try {
          const result = await handler(call as C)
          return result instanceof Response ? result : { status: 200, body: JSON.stringify(result ?? { ok: true }) }
        } catch (error) {
          return failed(error)
        }
      }
      const ask = async (context: Context): Promise<Answer | Response> => {
        const call = await readCall(context, open, limit)
        const key = context.req.header("idempotency-key")
        if (method === "GET" || !key) return run(call)
        return answerOnce(
          requestOf(call, context.req, key),
          askedIn(call, secret),
          () => run(call),
          (reply) => hasEnded(reply, call as C),
        )
      }

      hono.on(method, path, async (context) => {
        const answer = await ask(context).catch(failed)
        // What a request has changed is stored before anybody hears of it.
        state.flush()
        const lost = losses.indexOf(`${method} ${context.req.path}`)
        if (lost >= 0) {
          losses.splice(lost, 1)
          context.env.incoming.socket.destroy()
          return RESPONSE_ALREADY_SENT
        }
        return answer instanceof Response ? answer : context.body(answer.body, answer.status, JSON_TYPE)
      })
    }

  const routes = <C extends OpenCall>(open: boolean): Routes<C> => ({
    get: add("GET", open),
    post: add("POST", open),
    put: add("PUT", open),
    patch: add("PATCH", open),
    delete: add("DELETE", open),
  })

  hono.onError((error, context) => {
    const { status, body } = failed(error)
    return context.body(body, status, JSON_TYPE)
  })
  hono.notFound((context) => context.json(notFound().body, 404))

  return {
    ...routes<Call>(false),
    open: routes<OpenCall>(true),
    hono,
    loseNext: (method, path) => void losses.push(`${method.toUpperCase()} ${path}`),
  }
}
