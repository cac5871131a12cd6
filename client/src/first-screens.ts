import { loadMoreIcons } from "./core/ui/icon.tsx"
import { lazyScreen } from "./core/ui/lazy-screen.tsx"

// What the start itself may lead to. All other screens stand in `screens.ts`, whose long table comes with the signed-in
// client.

export const WelcomeScreen = lazyScreen(() => import("./account/welcome-screen.tsx").then((m) => m.WelcomeScreen))
export const AuthScreen = lazyScreen(() => import("./account/auth-screen.tsx").then((m) => m.AuthScreen))
export const ChatsTab = lazyScreen(() => import("./social/list/chats-tab.tsx").then((m) => m.ChatsTab))
export const CasinoApp = lazyScreen(async () => {
  const [{ CasinoApp }] = await Promise.all([import("./casino/site/casino-app.tsx"), loadMoreIcons()])
  return CasinoApp
})
