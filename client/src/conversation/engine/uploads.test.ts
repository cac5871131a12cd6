/*
 * Two stores opened one after the other for the same chat id must share one running upload, so its
 * progress and its cancelling outlive the screen that started it.
 */
import { expect, test } from "vitest"
import { createStore } from "zustand/vanilla"
import type { ConversationState } from "./conversation.ts"
import type { OpenChat } from "./open-chat.ts"
import { createUploads } from "./uploads.ts"

test("an upload is seen, and can be called off, when its chat is opened again", async () => {
  const open = () => {
    const store = createStore(() => ({ progress: null }) as ConversationState)
    const uploads = createUploads({ id: 5, store } as OpenChat)
    return { ...uploads, close: uploads.follow(), progress: () => store.getState().progress }
  }
  const first = open()
  const upload = first.track(async ({ stop: { signal }, report }) => {
    report(0.4)
    // The job never resolves: only the abort ends it, so the rejection below proves that the
    // second screen reached it.
    await new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)))
  })
  first.close()
  const again = open()
  expect(again.progress()).toBe(0.4)
  again.cancelUploads()
  await expect(upload).rejects.toThrow("Отправка отменена")
  expect(again.progress()).toBeNull()
})
