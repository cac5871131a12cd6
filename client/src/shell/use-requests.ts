/*
 * Brings requests from window events, links, the page's address and phone notifications to the
 * shell. Most end as a call on `place` or a field set in it, which the overlays or tabs then show.
 * Some listeners start at once; the rest, with the address and the notification launch, wait until
 * the app is ready. Timers and listeners of that second group share one lifetime and stop
 * together.
 */
import type { User } from "@contract/user.ts"
import { useEffect } from "react"
import { listen, raise } from "@/core/base/window-events.ts"
import { loadConversation } from "@/core/chats/conversation-loader.ts"
import {
  deliverRoute,
  fromOutside,
  installLinkInterceptor,
  internalRoute,
  openInternal,
  type RouteTarget,
  shellTakesRoutes,
} from "@/core/links/links.ts"
import { notifyBridge } from "@/core/native/native.ts"
import { useApp } from "@/core/session/use-app.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { openByHandle } from "./open-by-handle.ts"
import type { ShellParts } from "./shell-parts.ts"

type After = (ms: number, run: () => void) => void

/** Timers and listeners that end together. */
function lifetime() {
  const ends: (() => void)[] = []
  return {
    // The timer's cancellation joins the list, so a delayed step can't run once the lifetime has
    // ended.
    after: (ms: number, run: () => void) => {
      const timer = setTimeout(run, ms)
      ends.push(() => clearTimeout(timer))
    },
    add: (...more: (() => void)[]) => void ends.push(...more),
    end: () => {
      for (const stop of ends) stop()
    },
  }
}

async function callUser(person: User | undefined, type: string, { app, place, calls, toast }: ShellParts) {
  if (!person?.id) return
  try {
    // The chat must exist before it can be opened, and the call needs it too. If creating it
    // fails, the person stays where they were and sees the error.
    const chat = await app.getState().createDirect(person)
    place.openChat(chat.id)
    calls.withActions(({ start }) => start(chat, type === "video" ? "video" : "audio"))
  } catch (error) {
    toast((error as Error).message, "error")
  }
}

/** The page's address as a route; undefined when it is none of ours. */
function entryRoute(): RouteTarget | null | undefined {
  // Three results: undefined for a foreign address, null for one of ours that `internalRoute`
  // can't read, otherwise the route. `/qr` and `/qr/` match, `/qrx` doesn't.
  const isOurs = /^\/(@|c\/|join\/|p\/|qr\/?$|call\/[\w-]{16,32}\/?$)/.test(location.pathname)
  return isOurs ? internalRoute(location.href) : undefined
}

function openEntry(after: After) {
  const route = entryRoute()
  if (route === undefined) return
  // The address is cleared even when the route is null. It also means that a second run of the
  // effect finds `/` and doesn't open the same thing twice.
  history.replaceState(history.state, "", "/")
  // Products and calls are delivered after a short delay, other routes at once after passing
  // through `fromOutside`.
  if (route?.kind === "product") after(300, () => deliverRoute(route))
  else if (route?.kind === "call") after(500, () => deliverRoute(route))
  else if (route) deliverRoute(fromOutside(route))
}

/** What the person did in a phone notification that started or woke the app. */
async function openLaunch({ app, calls }: ShellParts, after: After) {
  // No bridge, a failed request and an empty answer all end as a null launch.
  const { launch } = (await notifyBridge()
    ?.takeLaunch()
    .catch(() => null)) ?? { launch: null }
  if (!launch) return
  unasked(document.body)
  // A link that opens something wins, and the chat, draft and action are then ignored.
  if (openInternal(launch.link ? internalRoute(launch.link) : null)) return
  // A missing or non-numeric chat becomes 0, which ends the launch here.
  const chatId = Number(launch.chat) || 0
  if (!chatId) return
  // The draft is stored before the chat is asked to open.
  if (launch.draft) {
    const { addToDraft } = await loadConversation()
    addToDraft(chatId, launch.draft)
  }
  raise("vm:open-chat", chatId)
  if (launch.what === "call") {
    after(700, () => {
      // Looked up when the timer fires, not before, so a chat that arrived in the list meanwhile
      // is found. If it is still absent, no call starts.
      const chat = app.getState().chats.find(({ id }) => id === chatId)
      if (chat) calls.withActions(({ start }) => start(chat, launch.call_type === "video" ? "video" : "audio"))
    })
  } else if (launch.what === "reply" || launch.draft) after(600, () => raise("vm:focus-composer"))
}

/** Opens what other areas, links, notifications and the page's address ask for. */
export function useRequests(parts: ShellParts): void {
  const ready = useApp((app) => app.ready && !app.bootError)

  useEffect(() => {
    const { place } = parts
    const stops = [
      listen("vm:open-chat", (id) => Number(id) && place.openChat(Number(id))),
      listen("vm:open-wallet", (request) => place.openWallet(request ?? {})),
      listen("vm:open-product", (request) => {
        // The request is either a bare key or an object with a key and a deal: `"shop"` becomes
        // key `"shop"` with no deal.
        const { key, deal } = typeof request === "object" && request ? request : { key: request, deal: null }
        if (/^[a-z_]{2,24}$/.test(String(key))) place.openProduct(String(key), Number(deal) || null)
      }),
      listen("vm:open-rules", (section) => place.setState({ rules: { section: section ?? null } })),
      listen("vm:open-manage", (request) => place.openManage(request ?? {})),
      listen("vm:open-hidden", (request) => place.openHidden(request?.focus ?? null)),
      listen("vm:need-vlm", (needFunds) => place.setState({ needFunds: needFunds ?? {} })),
      listen("vm:open-case", (id) => Number(id) && place.setState({ caseId: Number(id) })),
      listen("vm:call-user", (request) => void callUser(request?.user as User, request?.type, parts)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [parts])

  // Stands after the effect above because effects run in order: a launch raises `vm:open-chat`,
  // whose listener must already be there.
  useEffect(() => {
    if (!ready) return
    const { place, calls } = parts
    const life = lifetime()
    life.add(
      listen("vm:open-qr", (qr) => qr && place.setState({ qr })),
      listen("vm:open-handle", (handle) => void openByHandle(handle, parts)),
      listen("vm:open-join", (invite) => invite && place.setState({ join: { invite: String(invite) } })),
      listen("vm:open-deal", (deal) => deal?.seller && place.setState({ deal })),
      listen("vm:open-shop", (shop) => shop && place.setState({ shop: String(shop) })),
      listen("vm:open-call", (link) => link && calls.withActions(({ joinLink }) => joinLink(link))),
      installLinkInterceptor(),
      shellTakesRoutes(),
    )
    // Follows the registrations, so a route delivered at once finds them in place.
    openEntry(life.after)
    if (notifyBridge()) {
      const launched = () => void openLaunch(parts, life.after).catch((error) => console.warn("[launch]", error))
      life.add(listen("vm:notify-launch", launched))
      // Asks once right away for a launch that came before the listener; the event covers later
      // ones.
      launched()
    }
    // Losing readiness, new parts or unmounting stops the listeners and any pending timers.
    return life.end
  }, [parts, ready])
}
