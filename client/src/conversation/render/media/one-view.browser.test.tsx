/*
 * Takes a one-view photo the whole way, from Anna's encrypted upload to Boris closing it, in a
 * browser and against a running server. The steps build on each other: a press without the chat
 * key must fail and leave the card usable, the next one with the key shows the photo, and only
 * closing it puts Boris on the server's list of openers.
 */
import type { ChatReply } from "@contract/chat.ts"
import type { MessageReply, MessagesReply } from "@contract/message.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { saveSession } from "@/core/net/session.ts"
import { ToastContext } from "@/core/ui/toasts.tsx"
import { encryptFile, encryptPayload, toChatKey } from "@/core/vault/chat-keys.ts"
import "@/core/ui/kit.ts"
import { newKey, sealFor } from "@/core/base/crypto.ts"
import { makePhoto, mediaMessage } from "../../../../../tests/harness/media.ts"
import { newPerson, type Person } from "../../../../../tests/harness/people.ts"
import { OneViewMedia } from "./one-view.tsx"

const base = import.meta.env.VITE_API_BASES.split(",")[0]

/**
 * Talks to the server as the given person, with that person's own token and not the saved session.
 * A body makes it a POST, and without one it is a GET.
 */
async function ask<T>({ tokens }: Person, path: string, body?: object): Promise<T> {
  const headers: Record<string, string> = { Authorization: `Bearer ${tokens.access_token}` }
  // A form goes without this header: the browser sets the multipart type itself, together with the
  // boundary that separates the fields.
  if (body && !(body instanceof FormData)) headers["Content-Type"] = "application/json"
  const content = body instanceof FormData ? body : body && JSON.stringify(body)
  const answer = await fetch(base + path, { method: body ? "POST" : "GET", headers, body: content })
  return (await answer.json()) as T
}

test("a photo for one view is seen once, and only what was seen is spent", async () => {
  const [anna, boris] = [await newPerson(base), await newPerson(base)]
  // One key for the chat, sealed separately for each of the two, so the server is handed only
  // sealed copies.
  const key = newKey()
  const keys = [anna, boris].map(({ user }) => ({
    user_id: user.id,
    sealed_key: sealFor(anna.identity.priv, user.identity_pub!, key),
  }))
  const { chat } = await ask<ChatReply>(anna, "/api/chats/direct", { user_id: boris.user.id, keys })
  const form = new FormData()
  const payload = { t: "image", text: "Никому!", once: true } as const
  // `once` is told twice: inside the encrypted payload for the recipient, and as a plain field for
  // the server, which has no key to read the payload with.
  const fields = { type: "e2e", content: encryptPayload(key, payload), client_id: "once-1", once: "image" }
  for (const [name, value] of Object.entries(fields)) form.set(name, value)
  const photo = new Uint8Array(await (await makePhoto()).arrayBuffer())
  form.set("file", new Blob([encryptFile(key, photo)]))
  const { message } = await ask<MessageReply>(anna, `/api/chats/${chat.id}/messages`, form)
  // Asked anew at each call, and as Anna. Her message is the only one sent in this chat, so the
  // first of the list is the right one.
  const openers = async () =>
    (await ask<MessagesReply>(anna, `/api/chats/${chat.id}/messages`)).messages[0]!.once_opened

  // From here on the app's own requests go out as Boris, while `ask` still speaks for Anna.
  saveSession(boris.tokens)
  const toast = vi.fn()
  const msg = mediaMessage(message.id, payload, message)
  const card = (chatKey: ReturnType<typeof toChatKey> | null) => (
    <ToastContext value={toast}>
      <OneViewMedia msg={msg} chatKey={chatKey} mine={false} myId={boris.user.id} />
    </ToastContext>
  )
  // Without a key the press fails before anything is fetched, so the view is still there for the
  // second try.
  const screen = await render(card(null))
  const button = page.getByRole("button", { name: /Один просмотр · нажмите, чтобы открыть/ })
  await button.click()
  await expect.poll(() => toast.mock.calls).toEqual([["Ключ чата недоступен", "error"]])

  await screen.rerender(card(toChatKey(new Map([[1, key]]))))
  await button.click()
  // `naturalWidth` is 0 until a picture has been decoded, so this waits for real pixels and not
  // just for the element.
  await expect.poll(() => document.querySelector<HTMLImageElement>(".lightbox img")?.naturalWidth).toBe(40)
  await expect.element(page.getByText("Никому!")).toBeVisible()
  // The photo is on the screen, yet nobody counts as an opener: fetching it doesn't spend the
  // view.
  expect(await openers()).toEqual([])
  // The phone's way back closes the picture and nothing else.
  expect(window.dispatchEvent(new CustomEvent("app:back", { cancelable: true }))).toBe(false)
  // The card changes by local state as soon as the viewer closes. The server learns of it from a
  // separate request, which is why the next line polls.
  await expect.element(page.getByRole("button", { name: /Открыто/ })).toBeDisabled()
  await expect.poll(openers).toEqual([boris.user.id])
})
