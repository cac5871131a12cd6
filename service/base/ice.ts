import type { IceServer } from "../../contract/auth.ts"
import { newSecret } from "./accounts.ts"
import { type Relay, startRelay } from "./relay.ts"
import { type Service, shared } from "./service.ts"

const running = shared((): { relay?: Relay } => ({}))

/** How calls reach each other; nothing while the service has no port. */
export const iceServers = (app: Service): IceServer[] => running(app).relay?.iceServers ?? []

export const pauseRelay = (app: Service, on: boolean) => running(app).relay?.pause(on)

/** Returns what ends it. */
export async function openRelay(app: Service, port: number, host: string): Promise<() => Promise<void>> {
  const credential = app.state.secret("relay", newSecret)
  const relay = await startRelay({ port, host, username: "call", credential })
  running(app).relay = relay
  return relay.close
}

export function ice(app: Service) {
  const { http, sockets } = app
  http.get("/api/me/ice", () => ({ ice_servers: iceServers(app) }))
  sockets.on("ice:get", () => ({ ice_servers: iceServers(app) }))
}
