import "@/core/base/old-browsers.ts"
import "@/core/ui/tokens.css"
import "@/core/ui/base.css"
import "@/core/base/one-sound.ts"
import "@/core/native/desktop.ts"
import "@/shell/shared/updates/desktop-update.ts"
import { createRoot } from "react-dom/client"
import { isCasinoSite, isDesktop, isNative } from "@/core/base/platform.ts"
import { setConversationLoader } from "@/core/chats/conversation-loader.ts"
import { applyAppearance, loadSettings } from "@/core/session/appearance.ts"
import { initNative } from "@/core/session/init-native.ts"
import { CasinoApp } from "@/first-screens.ts"
import { AppRoot } from "@/shell/app-root.tsx"
import { registerServiceWorker } from "@/shell/shared/updates/browser-update.ts"

const Root = isCasinoSite ? CasinoApp : AppRoot

applyAppearance(loadSettings())
setConversationLoader(() => import("@/conversation/engine/for-core.ts"))
void initNative()
// Only a built client is kept by a service worker: that of the development server changes with every file that is
// saved.
const keepsItself = import.meta.env.PROD && !isNative && !isDesktop && "serviceWorker" in navigator
// The first screen doesn't wait for it.
if (keepsItself) addEventListener("load", () => setTimeout(registerServiceWorker, 1000))

const viewport = window.visualViewport
if (viewport) {
  // Zoomed in with two fingers, the viewport tells only the part that is seen: the app would shrink to it.
  const follow = () => {
    document.documentElement.style.setProperty("--vvh", `${viewport.height * viewport.scale}px`)
    // An iPhone pushes the page up for its keyboard, although the app makes room for it. Only the casino's site scrolls.
    if (!isCasinoSite && viewport.scale < 1.01 && viewport.pageTop > 0) scrollTo(0, 0)
  }
  follow()
  viewport.addEventListener("resize", follow)
  viewport.addEventListener("scroll", follow)
}

document.getElementById("boot-splash")?.remove()
createRoot(document.getElementById("root")!).render(<Root />)
