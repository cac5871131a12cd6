import type { Server } from "node:http"
import type { AddressInfo, Socket } from "node:net"
import { createAdaptorServer } from "@hono/node-server"
import { approvals } from "./approvals.ts"
import { bots } from "./bots.ts"
import { captcha } from "./captcha.ts"
import { chats } from "./chats.ts"
import { contacts } from "./contacts.ts"
import { groups } from "./groups.ts"
import { ice } from "./ice.ts"
import { info } from "./info.ts"
import { invitations } from "./invitations.ts"
import { live } from "./live.ts"
import { marks } from "./marks.ts"
import { me } from "./me.ts"
import { messages } from "./messages.ts"
import { once } from "./once.ts"
import { pins } from "./pins.ts"
import { polls } from "./polls.ts"
import { presence } from "./presence.ts"
import { privacy } from "./privacy.ts"
import { push } from "./push.ts"
import { qr } from "./qr.ts"
import { reactions } from "./reactions.ts"
import { recovery } from "./recovery.ts"
import { seedStaff } from "./seed.ts"
import { createService, type Service, type ServiceOptions } from "./service.ts"
import { sessions } from "./sessions.ts"
import { signIn } from "./sign-in.ts"
import { site } from "./site.ts"
import { testRoutes } from "./test-routes.ts"
import { uploads } from "./uploads.ts"
import { users } from "./users.ts"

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
