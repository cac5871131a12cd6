/*
 * Checks in a browser that a contact card asks before it opens a chat with somebody whose username
 * isn't the one on the card. The store already holds the direct chat with that person, so the card
 * needs neither the server nor createDirect.
 */
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { ContactCard } from "./contact-card.tsx"

test("a card that bears another person's name says whose chat it opens", async () => {
  const peer = { id: 5, username: "mallory", display_name: "Мэллори" }
  const chats = [{ id: 9, type: "direct", peer } as Chat]
  const app = createStore(() => ({ user: { id: 1, username: "boris" }, chats })) as unknown as AppStore
  const opened: number[] = []
  const stop = listen("vm:open-chat", (id) => void opened.push(id))
  const card = (username: string) => (
    <AppContext value={app}>
      <ToastProvider>
        <ContactCard payload={{ t: "contact", user_id: 5, name: "Анна", username }} />
      </ToastProvider>
    </AppContext>
  )
  const { rerender } = await render(card("anna"))
  await page.getByRole("button", { name: "Написать" }).click()
  await expect.element(page.getByText("На карточке @anna, а откроется чат с @mallory.")).toBeVisible()
  await page.getByRole("button", { name: "Отмена" }).click()
  // Differs from the peer's username in case alone, which must not bring up the question.
  await rerender(card("Mallory"))
  await page.getByRole("button", { name: "Написать" }).click()
  // Polled, as the press is handled asynchronously. Had the cancelled press opened the chat too,
  // the list would be [9, 9].
  await expect.poll(() => opened).toEqual([9])
  stop()
})
