import type * as Api from "../../client/src/core/net/api.ts"
import type * as Session from "../../client/src/core/net/session.ts"
import type * as StartUp from "../../client/src/core/session/start-up.ts"
import type * as Biometrics from "../../client/src/core/vault/biometrics.ts"
import type * as ChatKeys from "../../client/src/core/vault/chat-keys.ts"
import type * as KeyStore from "../../client/src/core/vault/key-store.ts"
import type * as LocalDb from "../../client/src/core/vault/local-db.ts"
import type * as Lock from "../../client/src/core/vault/lock.ts"
import type * as LockConfig from "../../client/src/core/vault/lock-config.ts"
import type * as MediaBackup from "../../client/src/core/vault/media-backup.ts"
import type * as MediaVault from "../../client/src/core/vault/media-vault.ts"
import type { Person } from "./people.ts"

export type CoreTab = typeof Api &
  typeof Biometrics &
  typeof ChatKeys &
  typeof KeyStore &
  typeof LocalDb &
  typeof Lock &
  typeof LockConfig &
  typeof MediaBackup &
  typeof MediaVault &
  typeof Session &
  typeof StartUp & {
    frame: HTMLIFrameElement
    /** A tab that is closed forgets everything but what is stored: opening the next one is a restart. */
    close(): void
  }

const MODULES = [
  "net/api",
  "vault/biometrics",
  "vault/chat-keys",
  "vault/key-store",
  "vault/local-db",
  "vault/lock",
  "vault/lock-config",
  "vault/media-backup",
  "vault/media-vault",
  "net/session",
  "session/start-up",
]

const PAGE = `<!doctype html><script type="module">
  // Stands in the runner's own page around every import().
  window.__vitest_browser_runner__ = { wrapDynamicImport: (load) => load() }
  window.core = Promise.all(${JSON.stringify(MODULES)}.map((name) => import("CORE/" + name + ".ts"))).then(
    (modules) => Object.assign({}, ...modules),
  )
</script>`

/** Loads the client's core once more, as another tab of the same browser has it. */
export async function openTab(): Promise<CoreTab> {
  const core = new URL("../../client/src/core", import.meta.url).href
  const frame = document.createElement("iframe")
  frame.src = URL.createObjectURL(new Blob([PAGE.replace("CORE", core)], { type: "text/html" }))
  const loaded = new Promise((resolve) => frame.addEventListener("load", resolve, { once: true }))
  document.body.append(frame)
  await loaded
  const modules = await (frame.contentWindow as unknown as { core: Promise<CoreTab> }).core
  return { ...modules, frame, close: () => frame.remove() }
}

/** Signs the person in here, as the sign-in form would. */
export async function signIn(tab: CoreTab, { tokens, identity }: Person): Promise<void> {
  const pub = tokens.user.identity_pub!
  await tab.waitAccountWipe()
  await tab.adoptIdentity(identity.priv, pub)
  tab.saveSession(tokens)
  await tab.openMediaVault(identity.priv, pub)
}

export async function signOut(tab: CoreTab): Promise<void> {
  tab.clearSession()
  await tab.wipeAccountData()
}
