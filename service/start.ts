import type { Server } from "node:http"
import type { AddressInfo, Socket } from "node:net"
import { createAdaptorServer } from "@hono/node-server"
import { approvals } from "./account/approvals.ts"
import { invitations } from "./account/invitations.ts"
import { me } from "./account/me.ts"
import { push } from "./account/push.ts"
import { qr } from "./account/qr.ts"
import { recovery } from "./account/recovery.ts"
import { seedStaff } from "./account/seed.ts"
import { sessions } from "./account/sessions.ts"
import { signIn } from "./account/sign-in.ts"
import { captcha } from "./base/captcha.ts"
import { ice } from "./base/ice.ts"
import { createService, type Service, type ServiceOptions } from "./base/service.ts"
import { bots } from "./chats/bots.ts"
import { chats } from "./chats/chats.ts"
import { groups } from "./chats/groups.ts"
import { live } from "./chats/live.ts"
import { marks } from "./chats/marks.ts"
import { messages } from "./chats/messages.ts"
import { once } from "./chats/once.ts"
import { pins } from "./chats/pins.ts"
import { polls } from "./chats/polls.ts"
import { reactions } from "./chats/reactions.ts"
import { uploads } from "./chats/uploads.ts"
import { info } from "./info.ts"
import { site } from "./site.ts"
import { contacts } from "./social/contacts.ts"
import { presence } from "./social/presence.ts"
import { privacy } from "./social/privacy.ts"
import { users } from "./social/users.ts"
import { testRoutes } from "./test-routes.ts"

export const families: ((app: Service) => void)[] = [
  info,
  ice,
  signIn,
  approvals,
  recovery,
  qr,
  captcha,
  sessions,
  me,
  privacy,
  contacts,
  users,
  presence,
  invitations,
  push,
  bots,
  chats,
  groups,
  live,
  marks,
  messages,
  once,
  pins,
  polls,
  reactions,
  uploads,
  // Takes every address that nobody before it did.
  site,
]

export interface RunningService {
  origins: string[]
  close(): Promise<void>
}

/** Port 0 takes a free one. */
export async function startService(options: ServiceOptions): Promise<RunningService> {
  const app = await createService({ ...options, ports: [] })
  for (const family of families) family(app)
  if (options.test) testRoutes(app)
  await seedStaff(app)

  const host = options.host ?? "127.0.0.1"
  const servers: Server[] = []
  const connections = new Set<Socket>()
  const close = async () => {
    app.clock.stop()
    const closed = servers.map((server) => new Promise((done) => server.close(done)))
    // As a crash looks from outside: a client that was told goodbye would not come back by itself.
    for (const connection of connections) connection.destroy()
    await Promise.all(closed)
    app.state.close()
  }
  try {
    for (const port of options.ports) {
      const server = createAdaptorServer({ fetch: app.http.hono.fetch }) as Server
      app.sockets.attach(server)
      server.on("connection", (connection: Socket) => {
        connections.add(connection)
        connection.once("close", () => connections.delete(connection))
      })
      await new Promise<void>((done, fail) => {
        server.once("error", fail)
        server.listen(port, host, done)
      })
      servers.push(server)
      app.options.ports.push((server.address() as AddressInfo).port)
    }
  } catch (error) {
    await close()
    throw error
  }
  const name = host === "127.0.0.1" || host === "0.0.0.0" || host === "::" ? "localhost" : host
  return { origins: app.options.ports.map((port) => `http://${name}:${port}`), close }
}
