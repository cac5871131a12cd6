import type { SwOpenMessage } from "@contract/push.ts"
import { raise } from "@/core/base/window-events.ts"
import { internalRoute, openInternal } from "@/core/links/links.ts"
import { openDeal } from "@/core/notifications/open-deal.ts"

const OPEN_MS = 600

/** A notification that found no open window starts the app with what it was about. */
function openStartAddress(): (() => void) | undefined {
  const query = new URLSearchParams(location.search)
  const idOf = (key: string) => Number(query.get(key)) || 0
  const [chat, order, dispute] = [idOf("chat"), idOf("p2p"), idOf("p2pcase")]
  if (!chat && !order && !dispute) return undefined
  history.replaceState(history.state, "", location.pathname)
  const timer = setTimeout(() => {
    if (chat) raise("vm:open-chat", chat)
    else openDeal(dispute || order, dispute)
  }, OPEN_MS)
  return () => clearTimeout(timer)
}

/** A notification was tapped while this window was open. */
function onWorkerMessage({ data }: MessageEvent<SwOpenMessage | null>) {
  if (data?.type === "vm:open-chat" && data.chat_id) raise("vm:open-chat", Number(data.chat_id))
  else if (data?.type === "vm:open-p2p" && data.order_id) openDeal(Number(data.order_id))
  else if (data?.type === "vm:open-case" && data.order_id) openDeal(Number(data.order_id), true)
  else if (data?.type === "vm:open-link" && data.url) openInternal(internalRoute(data.url))
}

/** Opens what a browser's notifications were about. Returns the end of that. */
export function openTapped(): () => void {
  const { serviceWorker } = navigator
  const stop = openStartAddress()
  serviceWorker?.addEventListener("message", onWorkerMessage)
  return () => {
    stop?.()
    serviceWorker?.removeEventListener("message", onWorkerMessage)
  }
}
