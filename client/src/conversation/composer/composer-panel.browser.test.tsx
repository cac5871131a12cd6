/*
 * Runs the composer panel in a real browser, with the real open screen on top of a fake
 * conversation and app store. `open` builds both, renders the panel and returns the handles that
 * the tests use: the field, the log of what was sent, and the stores to push states into. The
 * tests cover keys, the long press on the send button, a recording that waits, and a scheduled
 * message that failed. They check what reaches the conversation and what is visible, not the
 * panel's inner state.
 */
import type { Chat } from "@contract/chat.ts"
import type { ScheduledMessage } from "@contract/scheduled.ts"
import { beforeEach, expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import type { AppStore } from "@/core/chats/app-store.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import type { Conversation, SendOptions } from "../engine/conversation.ts"
import { createOpenScreen } from "../model/create-open-screen.ts"
import { OpenScreenContext } from "../model/open-screen.ts"
import type { ChatMessage } from "../shared/message.ts"
import { ComposerPanel } from "./composer-panel.tsx"

/**
 * Only the fields that these tests need; the cast covers the rest of the type.
 */
const chat = { id: 5, type: "direct", name: "Борис" } as Chat
const question = { id: 7, sender_id: 2, meta: {}, payload: { t: "text", text: "Придёшь?" } } as ChatMessage

async function open() {
  // Each send adds its text and options here, in order, so a test can check both the contents and
  // that nothing was sent twice.
  const sent: [text: string, options: SendOptions][] = []
  const engine = createStore(() => ({
    messages: [question],
    scheduled: [] as ScheduledMessage[],
    loading: false,
    loadError: false,
    gate: null,
  }))
  const sendText = async (text: string, options: SendOptions) => void sent.push([text, options])
  // Logged with empty options, which is how the long-press test tells an edit from a silent send.
  const editMessage = async (_: ChatMessage, text: string) => void sent.push([text, {}])
  const schedPayload = () => question.payload
  // Spreading the store copies its functions, not its state, so a later `engine.setState` still
  // reaches the panel through `conversation`.
  const conversation = { ...engine, chatId: chat.id, sendText, editMessage, schedPayload } as unknown as Conversation
  const state = {
    user: { id: 1 },
    chats: [chat],
    typingMap: { 5: { 1: "Я", 2: "Борис" } },
    emit() {},
    // Subscribing gives back a function that does nothing, for the code that unsubscribes on
    // unmount.
    on: () => () => {},
  }
  const app = createStore(() => state) as unknown as AppStore
  const screen = createOpenScreen({ app, chat, conversation, toast() {}, atBottom: { current: true } })
  const page = await render(
    <AppContext value={app}>
      <ToastProvider>
        <OpenScreenContext value={screen}>
          <div style={{ paddingTop: 200 }}>
            <ComposerPanel />
          </div>
        </OpenScreenContext>
      </ToastProvider>
    </AppContext>,
  )
  const field = page.getByRole("textbox", { name: "Сообщение" })
  return { page, field, sent, engine, composer: screen.composer, rows: screen.rows, recorder: screen.recorder }
}

// Every test opens the chat with id 5, so anything stored for it would carry over into the next
// one.
beforeEach(() => localStorage.clear())

test("Enter sends, but not with Shift, nor while an input method is at work", async () => {
  const { field, sent, page } = await open()
  // User 1 is signed in and is in the typing map too, yet only the other name may appear.
  await expect.element(page.getByText("Борис печатает…")).toBeVisible()
  await userEvent.type(field, "Привет{Shift>}{Enter}{/Shift}всем")
  // Built by hand so that `isComposing` can be set: this is the Enter that accepts an input
  // method's suggestion.
  const composing = { key: "Enter", bubbles: true, cancelable: true, isComposing: true }
  field.element().dispatchEvent(new KeyboardEvent("keydown", composing))
  // Neither Enter has sent by now: the one with Shift became the line break expected below, the
  // composing one was passed over.
  expect(sent).toEqual([])
  await userEvent.keyboard("{Enter}")
  expect(sent.map(([text]) => text)).toEqual(["Привет\nвсем"])
  await expect.element(field).toHaveValue("")
})

test("Escape leaves the answer and the selected words, not the chat", async () => {
  const { page, field, composer, rows } = await open()
  // Listens at the window, which a bubbling key reaches after the field's own handler, and notes
  // whether someone had already claimed it.
  const heard = vi.fn((event: Event) => event.defaultPrevented)
  window.addEventListener("keydown", heard)
  composer.startReply(question)
  await expect.element(page.getByText("Придёшь?")).toBeVisible()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByText("Придёшь?")).not.toBeInTheDocument()
  rows.setState({ textPick: 7 })
  await expect.element(page.getByText("Выделите слова")).toBeVisible()
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByText("Выделите слова")).not.toBeInTheDocument()
  await userEvent.keyboard("{Escape}")
  window.removeEventListener("keydown", heard)
  // The first Escape ends the reply, the second the choice of words. Nobody claims the third, so
  // it is left to whatever lies around the panel.
  expect(heard.mock.results.map(({ value }) => value)).toEqual([true, true, false])
})

test("a long press on the button offers to send without a sound; an edit it saves like any press", async () => {
  const { page, field, sent, composer } = await open()
  await userEvent.type(field, "Тише")
  // The delay holds the button down between press and release, which makes the click a long press.
  await userEvent.click(page.getByRole("button", { name: "Отправить" }), { delay: 3000 })
  await page.getByRole("menuitem", { name: "Отправить без звука" }).click()
  // `toMatchObject` compares the length of arrays too, so this also proves that releasing the
  // button didn't send the text a first time.
  expect(sent).toMatchObject([["Тише", { silent: true }]])
  expect(page.getByRole("menu").query()).toBeNull()

  composer.startEdit(question)
  // While editing the button has no menu, so even a held press must submit the form.
  await userEvent.click(page.getByRole("button", { name: "Сохранить" }), { delay: 600 })
  await expect.poll(() => sent.at(-1)).toEqual(["Придёшь?", {}])
})

test("a recording that waits leaves the field to who writes in it", async () => {
  const { page, field, sent, recorder } = await open()
  // `true` replaces the state. Merged, as zustand does by default, the array would turn into a
  // plain object.
  recorder.kept.setState([{ file: new File(["…"], "voice.webm"), ms: 7000, reply: {} }], true)
  await expect.element(page.getByText("Голосовое 0:07 · не отправлено")).toBeVisible()
  await userEvent.type(field, "Привет{Enter}")
  expect(sent.map(([text]) => text)).toEqual(["Привет"])
  // Sending the text has neither sent nor dropped the recording.
  expect(recorder.kept.getState()).toHaveLength(1)
  recorder.dropKept()
})

test("what could not go out at its time stays in sight, and says why", async () => {
  const { page, engine } = await open()
  const failed = "Писать в этой группе могут только администраторы"
  // The other fields of the engine's state are merged and stay; `failed` is what turns a waiting
  // message into one that reports its reason.
  engine.setState({ scheduled: [{ id: 1, chat_id: 5, send_at: new Date().toISOString(), content: "", failed }] })
  await userEvent.click(page.getByText("1 отложенное сообщение не отправлено"))
  await expect.element(page.getByText(`Не отправлено: ${failed}`)).toBeVisible()
})
