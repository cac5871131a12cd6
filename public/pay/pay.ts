/*
 * Starts the page: draws it first, so a spinner shows while the order loads, then resends
 * interrupted messages. Later it reloads when the tab becomes visible or the connection returns.
 */
import "../../client/src/core/ui/second-press.ts"
import { isEmbedded } from "./dialogs.tsx"
import { load, sendUnsent, state } from "./order.ts"
import { showPage } from "./page.tsx"

document.documentElement.classList.toggle("embedded", isEmbedded)
showPage(document.getElementById("page")!)
void load()
sendUnsent()

// Back from the bank's app, nobody should wait for the next look.
const look = () => {
  if (document.visibilityState === "visible" && !state.picked) void load()
}
document.addEventListener("visibilitychange", look)
addEventListener("online", look)

addEventListener("beforeunload", (event) => {
  // Unsent files aren't stored, so leaving would lose them; unsent text is kept.
  if (state.outgoing.some(({ file }) => file)) event.preventDefault()
})
