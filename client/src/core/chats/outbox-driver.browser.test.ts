import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { expect, test, vi } from "vitest"
import { base64, newKeyPair } from "../base/crypto.ts"
import { listen, raise } from "../base/window-events.ts"
import { encryptFile, newChatKey, saveChatKey } from "../vault/chat-keys.ts"
import { adoptIdentity } from "../vault/key-store.ts"
import { getStoredMedia, openMediaVault } from "../vault/media-vault.ts"
import { type OutboxCallbacks, type QueuedMessage, setConversationLoader } from "./conversation-link.ts"
import { driveOutbox } from "./outbox-driver.ts"

test("what went out late is told to the chat, and its file stays with the sender", async () => {
  const { priv, pub } = newKeyPair()
  await adoptIdentity(priv)
  await openMediaVault(priv, base64.enc(pub))
  const key = newChatKey()
  await saveChatKey(5, key)
  const item = (client_id: string, fields = {}): QueuedMessage => ({
    chat_id: 5,
    client_id,
    kind: "form",
    file: new Blob([encryptFile(key, new TextEncoder().encode("снимок"))]),
    mime: "image/png",
    fields,
  })
  const flushOutbox = vi.fn(async ({ onSent, onRefused }: OutboxCallbacks) => {
    onSent(item("a"), { id: 71 } as Message)
    onSent(item("b", { once: "image" }), { id: 72 } as Message)
    onRefused(item("c"), new Error("Слишком часто"))
  })
  setConversationLoader(async () => ({ flushOutbox }) as never)
  const told: unknown[] = []
  const offs = [
    listen("vm:outbox-sent", ({ client_id }) => told.push(client_id)),
    listen("vm:outbox-refused", ({ client_id, error }) => told.push([client_id, error])),
  ]

  // Its own timers stand still: only what is raised here sends.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval"] })
  const stop = driveOutbox(() => [{ id: 5, type: "direct", name: "" } as Chat])
  vi.useRealTimers()
  raise("vm:socket-connect")
  await expect.poll(async () => (await getStoredMedia(71))?.text()).toBe("снимок")
  expect((await getStoredMedia(71))?.type).toBe("image/png")
  expect(await getStoredMedia(72)).toBeNull()
  expect(told).toEqual(["a", "b", ["c", "Слишком часто"]])

  flushOutbox.mockClear()
  window.dispatchEvent(new Event("online"))
  await expect.poll(() => flushOutbox.mock.calls.length).toBe(1)

  // Signed out while the code of the conversation was still on its way.
  flushOutbox.mockClear()
  raise("vm:socket-connect")
  stop()
  raise("vm:socket-connect")
  window.dispatchEvent(new Event("online"))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(flushOutbox).not.toHaveBeenCalled()
  for (const off of offs) off()
})
