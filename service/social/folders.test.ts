/*
 * Checks that saving folders tidies them, refuses a bad list as a whole and keeps each person's
 * list separate, all through the HTTP routes.
 */
import { afterAll, expect, test } from "vitest"
import type { FoldersReply } from "../../contract/folders.ts"
import { openTestApp } from "../../tests/harness/service.ts"

const { person, close } = await openTestApp()
afterAll(close)

test("folders belong to the person; what can't be one is refused whole", async () => {
  const ann = person("ann")
  const bob = person("bob")
  // The padded name and the repeated 3 are deliberate: the reply must come back trimmed and
  // without the duplicate.
  const work = { id: "w0rk", name: " Работа ", chats: [3, 3, 5] }
  const saved = await ann.call<FoldersReply>("PUT", "/api/folders", { folders: [work] })
  expect(saved).toEqual({ folders: [{ id: "w0rk", name: "Работа", chats: [3, 5] }] })
  for (const wrong of [
    { ...work, name: "" },
    { ...work, id: "../x" },
    { ...work, chats: ["a"] },
  ]) {
    // A valid folder goes first, so storing folders one at a time would show up in the next read.
    await expect(ann.call("PUT", "/api/folders", { folders: [work, wrong] })).rejects.toMatchObject({ status: 400 })
  }
  expect(await ann.call("GET", "/api/folders")).toEqual(saved)
  expect(await bob.call("GET", "/api/folders")).toEqual({ folders: [] })
})
