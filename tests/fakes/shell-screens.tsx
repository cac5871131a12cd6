/*
 * Replaces the screens around the app's shell with bare ones, so that tests can drive the shell
 * through a few buttons and read from titles and text what it passed down. Session start and the
 * PIN go through the client's real code. Tests also get handles outside React: globals for the
 * store and the lock settings, and a window event that starts and ends a call.
 */
import { type ComponentProps, useEffect, useState } from "react"
import { startSession } from "@/account/shared/session-guard.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Layer, Screen, Sheet } from "@/core/ui/kit.ts"
import { setPin } from "@/core/vault/lock.ts"
import { getLockConfig, saveLockConfig } from "@/core/vault/lock-config.ts"
import type * as firstScreens from "@/first-screens.ts"
import type * as allScreens from "@/screens.ts"
import { newPerson, type Person } from "../harness/people.ts"

// Stand-ins for the areas around the shell: each shows what it was given.

export { LockScreen } from "@/account/shared/pin/lock-screen.tsx"

type Screens = typeof firstScreens & typeof allScreens
type Props<K extends keyof Screens> = ComponentProps<NonNullable<Screens[K]>>

export function WelcomeScreen({ invite, onContinue, onRegister }: Props<"WelcomeScreen">) {
  return (
    <Screen title={`Добро пожаловать ${invite?.name ?? ""}`}>
      <button type="button" onClick={onContinue}>
        Войти
      </button>
      <button type="button" onClick={onRegister}>
        Регистрация
      </button>
    </Screen>
  )
}

/**
 * Signing in takes two presses: the first makes a person and keeps it in state, the second begins
 * the session. The second button exists only while a person is held.
 */
export function AuthScreen({ notice, initialTab, onAuth }: Props<"AuthScreen">) {
  const [person, setPerson] = useState<Person>()

  async function signUp() {
    setPerson(await newPerson(getBase(), { name: "Анна Соколова" }))
  }

  async function enter({ tokens, identity }: Person) {
    // One that is declined ends on the server: a second press has no session to begin.
    setPerson(undefined)
    // The session has to stand before the shell hears of the user.
    await startSession(tokens, identity.priv)
    onAuth(tokens.user)
  }
  return (
    <Screen title={initialTab} bodyClass="pad">
      <p>{notice}</p>
      <button type="button" className="btn primary" onClick={() => void signUp()}>
        Создать аккаунт
      </button>
      {person && (
        <button type="button" onClick={() => void enter(person)}>
          Я сохранил код
        </button>
      )}
    </Screen>
  )
}

declare global {
  // Only var adds a property to the type of globalThis; let or const would not.
  var app: AppStore
  var saveLock: typeof saveLockConfig
}
globalThis.saveLock = saveLockConfig

export function ChatsTab({ activeId, onOpen, onOpenSettings, hiddenRequest }: Props<"ChatsTab">) {
  // Set on each render, so a test can reach the store only once this tab has been drawn.
  globalThis.app = useAppStore()
  const chats = useApp((app) => app.chats)
  return (
    <Screen
      title="Чаты"
      className="static"
      right={
        <button type="button" onClick={onOpenSettings}>
          Профиль
        </button>
      }
    >
      {hiddenRequest && <p>Скрытые: {hiddenRequest.focus}</p>}
      <ul aria-label="Список чатов">
        {chats.map((chat) => (
          <li key={chat.id} style={{ height: 72 }}>
            <button type="button" aria-current={chat.id === activeId} onClick={() => onOpen(chat)}>
              {chat.name}
            </button>
          </li>
        ))}
      </ul>
    </Screen>
  )
}

export function ConversationScreen({ chat, onBack }: Props<"ConversationScreen">) {
  // Thrown while rendering, not in a handler, so that opening a chat with this name fails the way
  // a broken screen does.
  if (chat.name === "Сломанный") throw new Error("сообщение не читается")
  return (
    <Screen title={chat.name} onBack={onBack} className="static" bodyClass="pad">
      <textarea aria-label="Сообщение" />
    </Screen>
  )
}

export function CallsTab() {
  return <Screen title="Звонки" className="static" />
}

/**
 * A value that isn't given leaves an empty place in the title instead of the word "undefined".
 */
export function WalletScreen({ initialP2P, initialDeal }: Props<"WalletScreen">) {
  return <Screen title={`Кошелёк ${initialP2P ?? ""} ${initialDeal ?? ""}`} className="static" />
}

export function ServicesHub({ openRequest, manageRequest, onLock }: Props<"ServicesHub">) {
  return (
    <Screen title={`Продукты ${openRequest?.key ?? ""} ${manageRequest?.target ?? ""}`} className="static">
      <button type="button" onClick={onLock}>
        Заблокировать
      </button>
    </Screen>
  )
}

export function SettingsScreen({ onBack, onLockConfigChanged }: Props<"SettingsScreen">) {
  const [done, setDone] = useState(false)
  // The config is read back after the PIN is set, so the shell receives what was really stored.
  // The line of text appears last, and a test that waits for it knows that the shell has been
  // told.
  async function lock() {
    await setPin("1234")
    onLockConfigChanged(await getLockConfig())
    setDone(true)
  }
  return (
    <Screen title="Настройки" className="static" onBack={onBack}>
      <button type="button" onClick={() => void lock()}>
        Поставить PIN
      </button>
      {done && <p>PIN стоит</p>}
    </Screen>
  )
}

/** A call exists while the window says so. */
export function CallHost({ handle }: Props<"CallHost">) {
  const [on, setOn] = useState(false)
  useEffect(() => {
    const follow = (event: Event) => {
      const { detail } = event as CustomEvent<"none" | "silent" | "shown">
      // "silent" makes the handle busy without overLock, "shown" sets both, and "none" clears
      // both. The layer below is drawn for "silent" as well as for "shown".
      handle.setState({ busy: detail !== "none", overLock: detail === "shown" })
      setOn(detail !== "none")
    }
    // Listens before the mark on the root element is set: a test that waits for the mark can't
    // send its event too early.
    window.addEventListener("test:call", follow)
    // The calls come a moment after the chats.
    document.documentElement.dataset.calls = "ready"
    return () => window.removeEventListener("test:call", follow)
  }, [handle])
  // Nothing is drawn until the first event, since the state starts as false.
  if (!on) return null
  return (
    <Layer overLock>
      <div className="call-overlay">Идёт звонок</div>
    </Layer>
  )
}

export function JoinByLinkSheet({ query, onClose }: Props<"JoinByLinkSheet">) {
  return (
    <Sheet open title="Приглашение" onClose={onClose}>
      {JSON.stringify(query)}
    </Sheet>
  )
}

export function PasswordChangeSheet({ onClose }: Props<"PasswordChangeSheet">) {
  return <Sheet open title="Новый пароль" onClose={onClose} />
}

export const LegalHost = () => null

// Nothing here has to be fetched, so preload resolves at once. It is hung on the component
// functions themselves.
for (const screen of [AuthScreen, ChatsTab, JoinByLinkSheet, LegalHost])
  Object.assign(screen, { preload: async () => {} })
