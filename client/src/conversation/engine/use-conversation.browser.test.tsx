/*
 * Renders the conversation hooks in a real browser over a hand-made app store, and watches how
 * often two components draw and which event handlers stay registered. `hear` plays the server by
 * calling the handlers that the engine has added through `on`. The counters and the handler map
 * live outside the components, so they outlast a change of chat and the unmount.
 */
import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { StrictMode } from "react"
import { expect, test } from "vitest"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import type { AppContextValue } from "@/core/chats/app-store.ts"
import { AppContext } from "@/core/session/use-app.ts"
import type { Conversation } from "./conversation.ts"
import { useConversation, useConversationState } from "./use-conversation.ts"

const user = { id: 1, username: "anna", display_name: "Анна" }
const bot = (id: number) => ({ id, type: "bot", name: "Бот" }) as Chat
const handlers = new Map<string, Set<(payload: unknown) => void>>()

/** A session without a server: events come from the test. */
const app = createStore<AppContextValue>()(
  (set) =>
    ({
      user,
      chats: [bot(1), bot(2)],
      setChats: (change: (chats: Chat[]) => Chat[]) => set(({ chats }) => ({ chats: change(chats) })),
      on(event: string, handler: (payload: unknown) => void) {
        const set = handlers.get(event) ?? new Set()
        handlers.set(event, set.add(handler))
        // The emptied set stays in the map, so the end of the test looks for sizes of zero and not
        // for an empty map.
        return () => void set.delete(handler)
      },
    }) as unknown as AppContextValue,
)
const hear = (id: number, chat_id: number) => {
  const row = { id, chat_id, sender_id: 2, sender: user, type: "text", content: `№ ${id}`, meta: {}, reads: [] }
  for (const handler of handlers.get("message:new") ?? []) handler(row as unknown as Message)
}

const drawn = { list: 0, composer: 0 }
function List({ conversation }: { conversation: Conversation }) {
  drawn.list++
  return (
    useConversationState(conversation, ({ messages }) => messages.map(({ content }) => content)).join(", ") || "пусто"
  )
}
function Composer({ conversation }: { conversation: Conversation }) {
  // The selector builds a new object on each call; the shallow comparison keeps that from
  // redrawing while both fields are the same.
  useConversationState(conversation, ({ progress, chatKey }) => ({ progress, chatKey }))
  drawn.composer++
  return null
}
function Screen({ chat }: { chat: Chat }) {
  const conversation = useConversation(chat)
  return (
    <>
      <List conversation={conversation} />
      <Composer conversation={conversation} />
    </>
  )
}
const tree = (chat: Chat) => (
  <StrictMode>
    <AppContext value={app}>
      <Screen chat={chat} />
    </AppContext>
  </StrictMode>
)

test("a message redraws the list alone; another chat gets an engine of its own, and nothing stays behind", async () => {
  const screen = await render(tree(bot(1)))
  await expect.element(screen.getByText("пусто")).toBeVisible()
  // A copy, since the counters go on changing. Strict mode draws more than once, so the test
  // compares counts and expects no exact number.
  const before = { ...drawn }
  hear(7, 1)
  // This one is for the chat that isn't open: the engine on screen has to pass it over.
  hear(8, 2)
  await expect.element(screen.getByText("№ 7")).toBeVisible()
  expect(drawn.list).toBeGreaterThan(before.list)
  expect(drawn.composer).toBe(before.composer)

  await screen.rerender(tree(bot(2)))
  await expect.element(screen.getByText("пусто")).toBeVisible()
  // Strict mode starts, stops and starts the engine again, and the first chat had one too: a
  // single handler means that each stop took its own away.
  expect(handlers.get("message:new")?.size).toBe(1)
  hear(9, 2)
  await expect.element(screen.getByText("№ 9")).toBeVisible()
  await screen.unmount()
  expect([...handlers.values()].map(({ size }) => size)).toEqual([...handlers].map(() => 0))
})
