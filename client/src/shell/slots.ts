import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import type { ComponentType } from "react"
import type { Invite } from "@/account/shared/invite.ts"
import type { LazyScreen } from "@/core/ui/lazy-screen.tsx"
import type { LockConfig, PinResult } from "@/core/vault/lock.ts"
import * as screens from "@/screens.ts"
import type { CallLink, StartCall } from "./call-link.ts"

/** Requests carry the time they were made: asking for the same thing again opens it again. */
export interface HiddenRequest {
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

export interface DealPrefill {
  seller: string
  amount: string
  title: string
}

export type JoinQuery = { invite: string } | { username: string }

interface Closable {
  onClose: () => void
}

/** What the app root and the shell mount from the rooms, with what they give it. */
export interface Slots {
  CasinoApp: ComponentType

  LockScreen: ComponentType<{ config: LockConfig; onResult: (result: Exclude<PinResult, "bad">) => void }>
  WelcomeScreen: ComponentType<{ invite: Invite | null; onContinue: () => void; onRegister?: () => void }>
  AuthScreen: ComponentType<{
    notice?: string
    initialTab?: "login" | "register"
    onAuth: (user: User) => void
    onGetApp?: () => void
  }>

  DeviceSetupHost: ComponentType
  PasswordConfirmHost: ComponentType

  ChatsTab: ComponentType<{
    activeId: number | null
    onOpen: (chat: Chat) => void
    /** Missing while there are no settings: the button is missing with it. */
    onOpenSettings?: () => void
    hiddenRequest: HiddenRequest | null
    onHiddenHandled: () => void
  }>
  ConversationScreen: ComponentType<{
    chat: Chat
    onBack: () => void
    /** Missing while this client can't call: the buttons are missing with it. */
    onCall?: StartCall
    /** The group call engine's value. */
    groupCall: unknown
  }>
  CallsTab: ComponentType
  WalletScreen: ComponentType<{ initialP2P: string | null; initialDeal: number | null; p2pNew: number }>
  ServicesHub: ComponentType<{
    resetTick: number
    onOpenChat: (chat: Chat) => void
    lockEnabled: boolean
    onLock: () => void
    openRequest: ProductRequest | null
    manageRequest: ManageRequest | null
    onRequestHandled: () => void
    onManageHandled: () => void
  }>
  SettingsScreen: ComponentType<{ onBack?: () => void; onLockConfigChanged: (config: LockConfig) => void }>

  /** Runs the call engines, draws the call screens and keeps the link up to date. */
  CallHost: ComponentType<{ link: CallLink; me: User }>
  OnboardingTour: ComponentType<{ onDone: () => void }>
  RulesSheet: ComponentType<Closable & { open: boolean; section: string | null }>
  LegalHost: ComponentType<{ onSupport: () => void }>
  PopupAdScheduler: ComponentType<{ review: boolean; blocked: boolean; resting: boolean }>
  JoinByLinkSheet: ComponentType<Closable & { query: JoinQuery; onJoined: (chat: Chat) => void }>
  QrApproveSheet: ComponentType<Closable & { initial: { code: string; pub: string } }>
  DealCreateSheet: ComponentType<Closable & { open: boolean; prefill: DealPrefill }>
  SellerSheet: ComponentType<
    Closable & {
      open: boolean
      username: string
      onOpenListing: (listing: { id: number }) => void
      onOpenChat: (chat: Chat) => void
    }
  >
  ListingSheet: ComponentType<Closable & { open: boolean; id: number }>
  NeedFundsHost: ComponentType
  P2PCaseScreen: ComponentType<{ id: number; onBack: () => void; asScreen: boolean }>
  StickerPacksHost: ComponentType
  PasswordChangeSheet: ComponentType<Closable>
  LoginApprovals: ComponentType
}

/** Those that exist. What is missing shows nothing: no tab, no row, no button. */
export const slots: Partial<Slots> = screens

/** Fetches a lazy screen that will be needed soon. */
export function preload(...screens: unknown[]): void {
  for (const screen of screens) (screen as Partial<LazyScreen<object>> | undefined)?.preload?.().catch(() => {})
}
