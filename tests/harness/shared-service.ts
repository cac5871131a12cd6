import { type RunningService, startService } from "../../service/start.ts"

let service: RunningService | null = null

export async function setup() {
  // Every project of the run calls this; they share one service.
  if (process.env.VM_TEST_SERVICE) return
  process.env.VM_TEST_SERVICE = "1"
  const ports = (process.env.VM_TEST_PORTS ?? "").split(",").map(Number)
  service = await startService({ ports, test: true })
}

export async function teardown() {
  await service?.close()
  service = null
}
