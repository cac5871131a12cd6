/*
 * Puts the settings screen together and owns the state that several sections share. Lock settings,
 * Premium and privacy are each taken from their hook once and handed down, so the sections that
 * get the same object agree with each other. Opening a chat, from the contacts or from support,
 * goes through openChat, which leaves the settings and raises a window event. The sections without
 * props get no state from here.
 */
import { useState } from "react"
import { APP_NAME, CLIENT_VERSION } from "@/core/base/config.ts"
import { safetyNumber } from "@/core/base/crypto.ts"
import { isNative } from "@/core/base/platform.ts"
import { raise } from "@/core/base/window-events.ts"
import { Chevron, Row, Screen, Sheet } from "@/core/ui/kit.ts"
import { myIdentityPub } from "@/core/vault/key-store.ts"
import type { LockConfig } from "@/core/vault/lock-config.ts"
import { ContactsList } from "@/screens.ts"
import { PrivacySection } from "@/social/shared/privacy/privacy-section.tsx"
import { usePrivacy } from "@/social/shared/privacy/use-privacy.ts"
import { AppVersionRow } from "./app-version-row.tsx"
import { ChatLooksSection } from "./chat-looks-section.tsx"
import { CredentialsSection } from "./credentials-section.tsx"
import { DevicesSection } from "./devices-section.tsx"
import { DownloadsSection } from "./downloads-section.tsx"
import { NotificationsSection } from "./notifications-section.tsx"
import { PremiumBanner, PremiumSheet, usePremium } from "./premium.tsx"
import { ProfileHeader } from "./profile-header.tsx"
import { SecuritySection } from "./security-section.tsx"
import css from "./settings.module.css"
import { StorageSection } from "./storage-section.tsx"
import { SupportSection } from "./support-section.tsx"
import { useLockSettings } from "./use-lock-settings.ts"

interface Props {
  /** Given when the settings lie over the chat list. */
  onBack?: () => void
  /**
   * Ends up as a dependency of the load in useLockSettings, so it needs a stable identity between
   * renders.
   */
  onLockConfigChanged: (config: LockConfig) => void
}

export function SettingsScreen({ onBack, onLockConfigChanged }: Props) {
  // One copy for both SecuritySection and StorageSection: after a change of the PIN or of the
  // no-trace mode in one of them, the other sees the same reloaded config.
  const lock = useLockSettings(onLockConfigChanged)
  const premium = usePremium()
  const privacy = usePrivacy()
  // Goes back first where the settings lie over the chat list, then asks for the chat; with no
  // onBack the event alone has to do it.
  const openChat = (chatId: number) => {
    onBack?.()
    raise("vm:open-chat", chatId)
  }

  return (
    <Screen title="Настройки" onBack={onBack} className={onBack ? undefined : "static"} bodyClass="pad nav">
      <ProfileHeader premium={premium.active} />
      <PremiumBanner premium={premium} />
      <ContactsRow onOpenChat={openChat} />
      <ChatLooksSection />
      <PrivacySection privacy={privacy} />
      <SecuritySection lock={lock} premium={premium} />
      <CredentialsSection />
      <StorageSection lock={lock} premium={premium} />
      <EncryptionCard />
      <AppVersionRow />
      {!isNative && <DownloadsSection />}
      <NotificationsSection privacy={privacy} />
      <SupportSection onOpenChat={openChat} />
      <DevicesSection />
      <p className={css.footer}>
        {APP_NAME} v{CLIENT_VERSION}
      </p>
      <PremiumSheet premium={premium} />
    </Screen>
  )
}

function ContactsRow({ onOpenChat }: { onOpenChat: (chatId: number) => void }) {
  const [open, setOpen] = useState(false)
  return (
    <div className="list">
      <Row
        icon="users"
        title="Контакты"
        sub="Кого вы сами добавили · добавить по @имени"
        right={<Chevron />}
        onClick={() => setOpen(true)}
      />
      <Sheet open={open} onClose={() => setOpen(false)} tall title="Контакты">
        <ContactsList
          onOpenChat={(chat) => {
            // Closed before the chat is asked for: without onBack the settings may stay in place,
            // and the sheet would be left open over them.
            setOpen(false)
            onOpenChat(chat.id)
          }}
        />
      </Sheet>
    </div>
  )
}

function EncryptionCard() {
  // Read at render, not held in state. Without a key the output stays empty, because safetyNumber
  // is called only when there is one.
  const key = myIdentityPub()
  return (
    <>
      <h2 className="section-h">Шифрование</h2>
      <div className="card">
        <span className="hint">Отпечаток вашего ключа устройства</span>
        <output className={css.fingerprint}>{key && safetyNumber(key)}</output>
        <p>
          Приватный ключ хранится на устройстве. На сервере — только копия, зашифрованная вашим паролем; при смене
          пароля она перешифровывается новым. Если пароль забыт, историю восстановить невозможно.
        </p>
      </div>
    </>
  )
}
