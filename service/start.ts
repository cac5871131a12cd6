import type { Server } from "node:http"
import type { AddressInfo, Socket } from "node:net"
import { createAdaptorServer } from "@hono/node-server"
import * as account from "./account/routes.ts"
import { seedStaff } from "./account/staff.ts"
import { openRelay } from "./base/ice.ts"
import * as base from "./base/routes.ts"
import { createService, type Family, type ServiceOptions } from "./base/service.ts"
import { largeCallServer } from "./calls/large-calls.ts"
import * as calls from "./calls/routes.ts"
import * as casino from "./casino/routes.ts"
import * as chats from "./chats/routes.ts"
import * as exchange from "./exchange/routes.ts"
import * as market from "./market/routes.ts"
import * as people from "./people/routes.ts"
import { site } from "./site.ts"
import * as social from "./social/routes.ts"
import { testRoutes } from "./test-routes.ts"
import * as wallet from "./wallet/routes.ts"

export const families: Family[] = [
  ...[base, people, chats, social, account, calls, wallet, exchange, market, casino].flatMap((folder) =>
    Object.values<Family>(folder),
  ),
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
  let closeRelay = async () => {}
  const close = async () => {
    app.clock.stop()
    largeCallServer(app).close()
    const closed = servers.map((server) => new Promise((done) => server.close(done)))
    // As a crash looks from outside: a client that was told goodbye would not come back by itself.
    for (const connection of connections) connection.destroy()
    await Promise.all([...closed, closeRelay()])
    app.state.close()
  }
  try {
    for (const port of options.ports) {
      const server = createAdaptorServer({ fetch: app.http.hono.fetch }) as Server
      app.sockets.attach(server)
      largeCallServer(app).attach(server)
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
    // Mostly its number is free for UDP too.
    closeRelay = await openRelay(app, app.options.ports[0]!, host).catch(() => openRelay(app, 0, host))
  } catch (error) {
    await close()
    throw error
  }
  const name = host === "127.0.0.1" || host === "0.0.0.0" || host === "::" ? "localhost" : host
  return { origins: app.options.ports.map((port) => `http://${name}:${port}`), close }
}
