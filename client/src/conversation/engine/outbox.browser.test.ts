import { beforeEach, expect, test, vi } from "vitest"
import { base64, newKey, publicKeyOf } from "@/core/base/crypto.ts"
import { ApiError } from "@/core/net/api.ts"
import { clearSession, saveSession } from "@/core/net/session.ts"
import { wipeAccountData } from "@/core/vault/key-store.ts"
import { idb } from "@/core/vault/local-db.ts"
import { saveLockConfig } from "@/core/vault/lock-config.ts"
import { openMediaVault } from "@/core/vault/media-vault.ts"
import { closeItem, isOutboxRefusal, outboxForm } from "./outbox.ts"
import {
  hasUnsent,
  type OutboxItem,
  outboxChats,
  outboxFile,
  outboxItem,
  outboxList,
  outboxPatch,
  outboxPut,
  outboxRemove,
} from "./outbox-store.ts"

const text = (client_id: string, at = 1): OutboxItem => ({
  client_id,
  chat_id: 5,
  sender_id: 1,
  at,
  kind: "json",
  body: { content: client_id },
})
const photo = (client_id: string, at = 1): OutboxItem => ({
  ...text(client_id, at),
  kind: "form",
  fields: { content: "x", topic_id: "" },
  file: new Blob(["запечатано"]),
})
const asks = () => !dispatchEvent(new Event("beforeunload", { cancelable: true }))
const onDisk = async () => (await idb.keys("kv")).map(String).filter((key) => key.startsWith("outbox:"))

beforeEach(async () => {
  await saveLockConfig({ noTrace: false })
  await wipeAccountData()
  saveSession({ user: { id: 1, username: "anna", display_name: "Анна" } })
})

test("what was still being sealed at the sign-out stays nowhere", async () => {
  clearSession()
  await outboxPut(photo("a"))
  expect([await outboxList(5), await onDisk()]).toEqual([[], []])
})

test("what waits survives beside each other, and its file lies apart from the list", async () => {
  await Promise.all([outboxPut(text("b", 2)), outboxPut(photo("a", 1)), outboxPut({ ...text("c"), chat_id: 7 })])
  await outboxPatch({ chat_id: 5, client_id: "a" }, { upload_id: "u" })
  expect((await outboxList(5)).map(({ client_id, upload_id }) => [client_id, upload_id])).toEqual([
    ["a", "u"],
    ["b", undefined],
  ])
  expect((await outboxChats()).sort()).toEqual([5, 7])
  expect(await onDisk()).toEqual(["outbox:5", "outbox:7", "outbox:file:a"])
  await outboxRemove({ chat_id: 5, client_id: "a" })
  await outboxRemove({ chat_id: 5, client_id: "b" })
  expect(await onDisk()).toEqual(["outbox:7"])
  expect(await hasUnsent()).toBe(true)
  await outboxRemove({ chat_id: 7, client_id: "c" })
  expect(await hasUnsent()).toBe(false)
})

test("what a page left that went with the press stands before what is written next", async () => {
  await outboxPut(text("b", 2))
  localStorage.setItem("vm_draft_sent_a", JSON.stringify(text("a", 1)))
  expect((await outboxList(5)).map(({ client_id }) => client_id)).toEqual(["a", "b"])
  expect(localStorage.getItem("vm_draft_sent_a")).toBeNull()
})

test("a tab that alone holds an unsent message asks before it closes", async () => {
  await outboxPut(text("a"))
  expect(asks()).toBe(false)
  await saveLockConfig({ noTrace: true })
  await outboxPut(text("b"))
  expect(asks()).toBe(true)
  localStorage.setItem("vm_user", JSON.stringify({ id: 2 }))
  expect(asks()).toBe(false)
})

test("a sent file that a full disk doesn't take is written when the outbox has made room, and not lost unasked", async () => {
  const identity = newKey()
  await openMediaVault(identity, base64.enc(publicKeyOf(identity)))
  const items = ["sent1", "sent2"].map((id) => ({ ...photo(id), plain: new Blob([id], { type: "image/webp" }) }))
  for (const item of items) await outboxPut(item)
  const put = vi.spyOn(IDBObjectStore.prototype, "put")
  const refuse = () => {
    throw new DOMException("full", "QuotaExceededError")
  }
  put.mockImplementationOnce(refuse).mockImplementationOnce(refuse).mockImplementationOnce(refuse)
  await closeItem(items[0]!, { id: 1 })
  expect([asks(), await idb.keys("media")]).toEqual([true, []])
  put.mockReset().mockImplementationOnce(refuse)
  await closeItem(items[1]!, { id: 2 })
  expect([asks(), (await idb.keys("media")).length]).toEqual([false, 4])
  put.mockRestore()
})

test("a tab that was opened signed out sees what the account of another one hasn't sent", async () => {
  await outboxPut(text("a"))
  clearSession()
  expect(await hasUnsent()).toBe(false)
  localStorage.setItem("vm_user", JSON.stringify({ id: 1 }))
  expect(await hasUnsent()).toBe(true)
})

test("when no-trace mode is switched, unsent messages move with it", async () => {
  await outboxPut(photo("a"))
  await saveLockConfig({ noTrace: true })
  await outboxPut(text("b", 2))
  expect((await outboxList(5)).map(({ client_id }) => client_id)).toEqual(["a", "b"])
  expect(await onDisk()).toEqual([])
  const item = (await outboxItem(5, "a"))!
  expect(await (await outboxFile(item))?.text()).toBe("запечатано")

  await saveLockConfig({ noTrace: false })
  // Without a look at them: the page may be closed next.
  await expect.poll(asks).toBe(false)
  expect(await onDisk()).toEqual(["outbox:5", "outbox:file:a"])
  expect(await outboxList(5)).toHaveLength(2)
  await saveLockConfig({ noTrace: true })
  await outboxList(5)
  await wipeAccountData()
  expect(await outboxList(5)).toEqual([])
})

test("only the server's final word is a refusal", () => {
  const refused = (status?: number, code?: string) => isOutboxRefusal(new ApiError("", { status, code }))
  expect([refused(403), refused(404), refused(429, "SLOW_MODE")]).toEqual([true, true, true])
  expect([refused(), refused(0, "OFFLINE"), refused(429), refused(503)]).toEqual([false, false, false, false])
  const fields = (form: FormData) => [...form.keys()]
  expect(fields(outboxForm(photo("a"), new Blob()))).toEqual(["content", "retry", "file"])
  expect(fields(outboxForm(photo("a"), new Blob(), "u"))).toEqual(["content", "retry", "upload_id"])
})
