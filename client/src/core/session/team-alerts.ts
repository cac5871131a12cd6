import type { SocketActions, TeamAlerts } from "../chats/app-store.ts"
import { api } from "../net/api.ts"

const PERIOD_MS = 120_000
const BURST_MS = 250

/** Asks for the staff counters while the page is seen. An account that isn't staff is asked about once. */
export function pollTeamAlerts(on: SocketActions["on"], show: (alerts: TeamAlerts | null) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let over = false

  function plan(ms: number) {
    clearTimeout(timer)
    if (!over) timer = setTimeout(poll, ms)
  }

  async function poll() {
    clearTimeout(timer)
    timer = undefined
    if (over) return
    if (!document.hidden) {
      try {
        const alerts = await api<TeamAlerts>("/api/team/alerts")
        if (!over) show(alerts)
      } catch (error) {
        const { status } = error as { status?: number }
        if (!over && (status === 403 || status === 404)) {
          stop()
          show(null)
        }
      }
    }
    // What changed while the answer was on its way is asked for sooner.
    if (timer === undefined) plan(PERIOD_MS)
  }

  const onVisible = () => {
    if (!document.hidden) void poll()
  }
  document.addEventListener("visibilitychange", onVisible)
  const stops = ["team:changed", "desk:update", "space:update"].map((event) => on(event, () => plan(BURST_MS)))

  function stop() {
    over = true
    clearTimeout(timer)
    document.removeEventListener("visibilitychange", onVisible)
    for (const off of stops) off()
  }

  void poll()
  return { reload: () => void poll(), stop }
}
