/*
 * Checks, against a running server and in a real browser, that saving a folder merges this
 * editor's clicks with a newer server copy instead of overwriting it.
 */
import type { Chat } from "@contract/chat.ts"
import type { FoldersReply } from "@contract/folders.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import type { AppStore } from "@/core/chats/app-store.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { saveSession } from "@/core/net/session.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { initFolders } from "../shared/folders.ts"
import { FolderEditor } from "./folder-editor.tsx"

test("saving a folder leaves in it what another device has put there meanwhile", async () => {
  const { tokens, user } = await newPerson(getBase())
  saveSession(tokens)
  initFolders(user.id, () => () => {})
  // Writes the folder directly through the API, standing in for another device that the open
  // editor does not hear from.
  const put = (chats: number[]) =>
    api("/api/folders", { method: "PUT", body: { folders: [{ id: "home", name: "Дом", chats }] } })
  const chats = ["Анна", "Борис", "Вера"].map((name, i) => ({ id: i + 1, type: "group", name }) as Chat)
  const app = createStore(() => ({ user, chats })) as unknown as AppStore
  const onClose = vi.fn()
  await put([1, 2])
  await render(
    <AppContext value={app}>
      <ToastProvider>
        <FolderEditor folder={{ id: "home", name: "Дом", chats: [1, 2] }} onClose={onClose} />
      </ToastProvider>
    </AppContext>,
  )
  // The editor still holds [1, 2], while the server now has a different order and an additional
  // chat, 9, that this store doesn't know.
  await put([2, 1, 9])
  await page.getByRole("button", { name: "Анна" }).click()
  await page.getByRole("button", { name: "Вера" }).click()
  await page.getByRole("button", { name: "Сохранить" }).click()
  await expect.poll(() => onClose.mock.calls).toEqual([[true]])
  // Chats 1 and 3 were clicked. The server's [2, 1, 9] without them is [2, 9], and of the two only
  // 3 is still chosen, so it is added at the end.
  expect((await api<FoldersReply>("/api/folders")).folders[0]?.chats).toEqual([2, 9, 3])
})
