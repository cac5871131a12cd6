import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { ServiceOptions } from "../service/base/service.ts"
import { type RunningService, startService } from "../service/start.ts"
import { callTestRoute } from "./test-route.ts"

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
