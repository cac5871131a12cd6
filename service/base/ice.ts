import type { IceServer } from "../../contract/auth.ts"
import type { Service } from "./service.ts"

/** None: on one machine peers reach each other directly. */
export const iceServers: IceServer[] = []

export function ice({ http, sockets }: Service) {
  http.get("/api/me/ice", () => ({ ice_servers: iceServers }))
  sockets.on("ice:get", () => ({ ice_servers: iceServers }))
}
