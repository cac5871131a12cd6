import type { SocketEvents } from "@contract/events.ts"
import { createStore, type StoreApi } from "zustand/vanilla"
import { raise } from "@/core/base/window-events.ts"

export type AppTab = "chats" | "calls" | "wallet" | "services" | "settings"

/** Requests carry the time they were made: asking for the same thing again opens it again. */
interface HiddenRequest {
  at: number
  focus: string | null
}
export interface ProductRequest {
  at: number
  key: string
  deal: number | null
}
export interface ManageRequest {
  at: number
  target: string
}
interface WalletRequest {
  at: number
  p2p: string
  deal: number | null
}

export interface DealPrefill {
  seller: string
  amount: string
  title: string
}

type JoinQuery = { invite: string } | { username: string } | { id: number }

/** Where the signed-in person is, and what they were sent to. */
export interface Place {
  tab: AppTab
  chatId: number | null
  /** How often a chat was opened: a notification may lead to the one that is open already. */
  chatsOpened: number
  /** The settings over the chat list. */
  settingsOpen: boolean
  /** Pressing a tab again starts its screen anew. */
  resets: Record<AppTab, number>
  wallet: WalletRequest | null
  product: ProductRequest | null
  manage: ManageRequest | null
  hidden: HiddenRequest | null
  rules: { section: string | null } | null
  caseId: number | null
  join: JoinQuery | null
  qr: { code: string; pub: string } | null
  deal: DealPrefill | null
  shop: string | null
  listing: number | null
  /** What a payment lacked, and its price. */
  needFunds: { need?: number; amount?: number } | null
  newSession: SocketEvents["session:new"] | null
  passwordChange: boolean
  /** For the staff. */
  identityCheck: { id: number } | null
}

export interface Navigation extends StoreApi<Place> {
  openTab(tab: AppTab): void
  openChat(id: number): void
  closeChat(): void
  /** A tab of the bar was pressed. */
  pressTab(tab: AppTab): void
  openWallet(request: { p2p?: string; deal?: number | null }): void
  openProduct(key: string, deal: number | null): void
  openManage(request: { target?: string; focus?: string }): void
  openHidden(focus: string | null): void
}

/** `has`: tabs without content can't be opened. */
export function createNavigation(has: (tab: AppTab) => boolean): Navigation {
  const store = createStore<Place>(() => ({
    tab: "chats",
    chatId: null,
    chatsOpened: 0,
    settingsOpen: false,
    resets: { chats: 0, calls: 0, wallet: 0, services: 0, settings: 0 },
    wallet: null,
    product: null,
    manage: null,
    hidden: null,
    rules: null,
    caseId: null,
    join: null,
    qr: null,
    deal: null,
    shop: null,
    listing: null,
    needFunds: null,
    newSession: null,
    passwordChange: false,
    identityCheck: null,
  }))
  const { getState, setState } = store

  const goTo = (tab: AppTab, more: Partial<Place> = {}) => {
    if (!has(tab)) return
    raise("vm:elsewhere")
    // The settings may lie over the chat list as well: there a second copy of them would wait.
    const alone = tab === "settings" && { settingsOpen: false }
    setState({ tab, ...(tab === "wallet" ? null : { wallet: null }), ...alone, ...more })
  }

  return {
    ...store,
    openTab: goTo,
    openChat: (chatId) => goTo("chats", { chatId, chatsOpened: getState().chatsOpened + 1 }),
    closeChat: () => setState({ chatId: null }),
    pressTab(tab) {
      const { tab: current, resets } = getState()
      if (tab === "wallet") setState({ wallet: null })
      if (tab !== current) goTo(tab)
      else if (tab === "chats") setState({ chatId: null, settingsOpen: false })
      else setState({ resets: { ...resets, [tab]: resets[tab] + 1 } })
    },
    openWallet: ({ p2p, deal }) =>
      goTo("wallet", { wallet: { p2p: p2p || "buy", deal: Number(deal) || null, at: Date.now() } }),
    openProduct: (key, deal) => goTo("services", { product: { key, deal, at: Date.now() } }),
    openManage({ target = "staff", focus }) {
      const whole = focus && target !== "staff" ? `${target}|${focus}` : target
      goTo("services", { manage: { target: whole, at: Date.now() } })
    },
    openHidden: (focus) => goTo("chats", { chatId: null, settingsOpen: false, hidden: { focus, at: Date.now() } }),
  }
}
