import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net"

/** A mirror that can die or fall silent while the service behind it lives on. */
export interface Mirror {
  origin: string
  /** Refuses connections and cuts those that stand. */
  down(): Promise<void>
  up(): Promise<void>
  /** The realtime connections that stand carry nothing any more, and nobody is told. */
  freeze(): void
  /** The next realtime connection hangs while it opens. */
  freezeNext(): void
}

export async function openMirror(servicePort: number): Promise<Mirror> {
  const links = new Set<Socket>()
  const realtime = new Set<Socket>()
  let server: Server
  let port = 0
  let isNextFrozen = false
  const up = () =>
    new Promise<void>((resolve) => {
      server = createServer((near) => {
        const far = connect(servicePort, "127.0.0.1")
        near.once("data", (bytes) => {
          if (!bytes.includes("/socket.io/")) return
          realtime.add(near).add(far)
          if (isNextFrozen) far.unpipe()
          isNextFrozen = false
        })
        for (const [from, to] of [
          [near, far],
          [far, near],
        ] as const) {
          links.add(from)
          from.pipe(to)
          from.on("error", () => to.destroy())
          from.on("close", () => {
            links.delete(from)
            to.destroy()
          })
        }
      })
      server.listen(port, "127.0.0.1", () => {
        port = (server.address() as AddressInfo).port
        resolve()
      })
    })
  await up()
  return {
    origin: `http://localhost:${port}`,
    up,
    down: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        for (const link of links) link.destroy()
      }),
    freeze() {
      for (const link of realtime) link.unpipe()
    },
    freezeNext() {
      isNextFrozen = true
    },
  }
}
