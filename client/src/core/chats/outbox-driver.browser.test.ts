import type { Chat } from "@contract/chat.ts"
import { expect, test, vi } from "vitest"
import { createStore } from "zustand/vanilla"
import { raise } from "../base/window-events.ts"
import type { AppContextValue } from "./app-store.ts"
import { setConversationLoader } from "./conversation-loader.ts"
import { driveOutbox } from "./outbox-driver.ts"

test("what waits goes out when the network is back, and goes with its chat", async () => {
  const flushOutbox = vi.fn(async () => {})
  const forgetSends = vi.fn(async () => {})
  setConversationLoader(async () => ({ flushOutbox, forgetSends, sendLateMoney: async () => {} }) as never)
  const chat = (id: number) => ({ id, type: "direct", name: "" }) as Chat
  const app = createStore(() => ({ chats: [chat(5), chat(7)] }) as AppContextValue)
  // Its own timers stand still: only what is raised here sends.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval"] })
  const stop = driveOutbox(app)
  vi.useRealTimers()
  raise("vm:socket-connect")
  window.dispatchEvent(new Event("online"))
  await expect.poll(() => flushOutbox.mock.calls.length).toBe(2)
  app.setState({ chats: [chat(7), chat(8)] })
  await expect.poll(() => forgetSends.mock.calls).toEqual([[5]])

  // Signed out while the code of the conversation was still on its way.
  flushOutbox.mockClear()
  raise("vm:socket-connect")
  stop()
  raise("vm:socket-connect")
  window.dispatchEvent(new Event("online"))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(flushOutbox).not.toHaveBeenCalled()
})
