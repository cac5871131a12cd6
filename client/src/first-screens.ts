import { lazyScreen } from "./core/ui/lazy-screen.tsx"
import { missing } from "./core/ui/missing.ts"

// What the start itself may lead to. All other screens stand in `screens.ts`, whose long table comes with the signed-in
// client.

export const WelcomeScreen = lazyScreen(() => import("./account/welcome-screen.tsx").then((m) => m.WelcomeScreen))
export const AuthScreen = lazyScreen(() => import("./account/auth-screen.tsx").then((m) => m.AuthScreen))
export const ChatsTab = lazyScreen(() => import("./social/list/chats-tab.tsx").then((m) => m.ChatsTab))
export const CasinoApp = missing()
