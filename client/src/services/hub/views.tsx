import type { Chat } from "@contract/chat.ts"
import type { ProductRecord } from "@contract/products.ts"
import type { WalletRecord } from "@contract/wallet.ts"
import { type Attributes, type ComponentType, createElement, type ReactNode } from "react"
import {
  AdsCabinet,
  AssistantPage,
  BoardRoot,
  CasinoPanelRoot,
  ChannelDiscover,
  DatingRoot,
  EscrowSection,
  GiftsSection,
  PremiumPanel,
} from "@/screens.ts"

/** What the hub has for the products that open in it. */
export interface Hub {
  wallet: WalletRecord | null
  reloadWallet: () => void
  /** The deal that a link or a notice has asked for last. */
  deal: { id: number | null; at: number }
  /** Leaves the hub for the chat. */
  openChat: (chat: Chat) => void
  /** Asks for gender and city. */
  editProfile: (onClosed: () => void) => void
  assistant: ProductRecord | undefined
  /** The person belongs to the team. */
  staff: boolean
}

export interface ProductView {
  title: string
  /** Shown once the wallet is loaded. */
  paying?: boolean
  /** Fills the window and scrolls by itself. */
  whole?: boolean
  draw: (hub: Hub) => ReactNode
}

function view<P extends object>(
  title: string,
  Content: ComponentType<P>,
  propsOf: (hub: Hub) => P & Attributes,
  options?: Pick<ProductView, "paying" | "whole">,
): ProductView {
  return { title, ...options, draw: (hub) => createElement(Content, propsOf(hub)) }
}

/** What opens inside the hub, by the `view` of its product. */
export const VIEWS: Record<string, ProductView | undefined> = {
  escrow: view("Гарант", EscrowSection, ({ deal }) => ({ key: deal.at, initialDeal: deal.id })),
  premium: view("Premium", PremiumPanel, ({ wallet, reloadWallet }) => ({ wallet, onChanged: reloadWallet }), {
    paying: true,
  }),
  channels: view("Каталог каналов", ChannelDiscover, ({ openChat }) => ({ onOpenChat: openChat })),
  ads: view("Реклама", AdsCabinet, () => ({})),
  gifts: view("Подарки", GiftsSection, () => ({})),
  board: view("Доска объявлений", BoardRoot, ({ openChat, staff }) => ({ onOpenChat: openChat, moderation: staff })),
  dating: view(
    "Знакомства",
    DatingRoot,
    ({ openChat, editProfile }) => ({ onOpenChat: openChat, onOpenProfile: editProfile }),
    { whole: true },
  ),
  casino: view("Vellomirk Casino", CasinoPanelRoot, () => ({}), { whole: true }),
  assistant: view("Велломирк для Windows", AssistantPage, ({ assistant }) => ({ product: assistant })),
}

/** What opens elsewhere. */
const OUTSIDE = ["p2p", "exchange-bot", "bots", "business"]

/** A newer service may have products for which this client has no screen: they aren't shown. */
export const isBuilt = ({ view }: ProductRecord) => OUTSIDE.includes(view) || VIEWS[view] !== undefined
