import { createStore } from "zustand/vanilla"
import { onAccountWipe } from "@/core/base/wipe.ts"

/** What lies over the chat list. Outlives the tab: whoever comes back finds it as they left it. */
export const listView = createStore(() => ({ archive: false, p2p: false }))

onAccountWipe(() => listView.setState(listView.getInitialState()))
