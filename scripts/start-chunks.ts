import type { Plugin } from "vite"

/**
 * Each is one file with one style sheet: in the many small ones that their modules would lie in, every one costs a phone a
 * request, and every style sheet a look at the whole page. What several need lies in the first of them.
 */
const TOGETHER = {
  // A signed-in client fetches these by itself as soon as the chat list stands.
  hosts: ["/stories-bar.tsx", "/device-setup-host.tsx", "/password-confirm-host.tsx"],
  outbox: ["/engine/for-core.ts"],
  chat: ["/screen/conversation-screen.tsx"],
  soon: [
    ...["/list-windows.tsx", "/chat-actions-sheet.tsx", "/people-picker.tsx", "/contacts-list.tsx"],
    ...["/my-contact-sheet.tsx", "/settings-screen.tsx", "/call-host.tsx", "/legal-host.tsx"],
    ...["/popup-ad-scheduler.tsx", "/login-approvals.tsx"],
  ],
  // With the first press on their tabs.
  wallet: ["/wallet/wallet-screen.tsx"],
  hub: ["/hub/services-hub.tsx"],
}

/**
 * What every start needs is one file; what the signed-in one and the sign-in form need besides are two more. Together
 * modules compress better by a sixth than in the many small files that they would lie in. A guest of the casino needs a
 * little of these two, and would load them whole.
 */
export function startChunks(): Plugin {
  const chunkOf = new Map<string, string>()
  return {
    name: "start-chunks",
    apply: "build",
    buildEnd() {
      const all = [...this.getModuleIds()]
      const reach = (...ends: string[]) => {
        const found = new Set(all.filter((id) => ends.some((end) => id.endsWith(end))))
        for (const id of found) for (const next of this.getModuleInfo(id)?.importedIds ?? []) found.add(next)
        return found
      }
      const home = reach("/shell/signed-in.tsx", "/list/chats-tab.tsx")
      const auth = reach("/account/auth-screen.tsx")
      for (const id of [...home, ...auth]) chunkOf.set(id, home.has(id) ? (auth.has(id) ? "base" : "home") : "auth")
      // Whoever copies a text would load the sign-in form with it.
      for (const id of auth) if (id.includes("/src/core/") && !home.has(id)) chunkOf.set(id, "base")
      for (const id of reach("/site/casino-app.tsx")) if (chunkOf.has(id)) chunkOf.set(id, "base")
      for (const id of reach("/src/main.tsx")) chunkOf.set(id, "base")

      // A guest of the casino has none of them.
      const casino = reach(...all.filter((id) => id.includes("/src/casino/")))
      for (const [name, screens] of Object.entries(TOGETHER)) {
        for (const id of reach(...screens)) if (!chunkOf.has(id) && !casino.has(id)) chunkOf.set(id, name)
      }
    },
    outputOptions: (options) => ({
      ...options,
      codeSplitting: {
        includeDependenciesRecursively: false,
        groups: [{ debugName: "start", name: (id) => chunkOf.get(id) ?? null }],
      },
    }),
  }
}
