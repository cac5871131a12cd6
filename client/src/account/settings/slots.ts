import type { ComponentType } from "react"
import * as screens from "@/screens.ts"
import type { WalletRecord } from "./neighbours.ts"

interface Closable {
  onClose: () => void
}

/** What the settings show of other rooms and of sections still to come, with what they give it. */
export interface SettingsSlots {
  ChatLooksSection: ComponentType
  PrivacySection: ComponentType
  AppVersionRow: ComponentType
  CallKitRow: ComponentType
  NoiseSuppressionRow: ComponentType
  NotifyTextRow: ComponentType
  QuietHoursRow: ComponentType
  PremiumPanel: ComponentType<{ wallet: WalletRecord | null; onChanged: () => void }>
  MediaStorageSheet: ComponentType<Closable & { open: boolean }>
  QrApproveSheet: ComponentType<Closable>
  UsernameSheet: ComponentType<Closable>
  PasswordChangeSheet: ComponentType<Closable>
  // Opened by a window event; without them nobody hears it.
  DeviceSetupHost: unknown
  RulesSheet: unknown
  LegalHost: unknown
}

/** Those that exist. What is missing has no row and no section. */
export const slots = screens as Partial<SettingsSlots>
