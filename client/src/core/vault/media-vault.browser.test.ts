/*
 * Tests the encrypted media store, its downloads and its backups in a real browser tab against a
 * live server. Two people are made once and shared by the tests; before each test the media store
 * is emptied and Anna signed in again. Most tests store files, restart the tab as one of the two,
 * and compare what can be read with the raw database entries, which shows what is on the disk and
 * to whom it is visible. The last ones take a backup apart byte by byte and damage it on purpose.
 */
import type { Chat, ChatReply } from "@contract/chat.ts"
import type { Message, MessageReply } from "@contract/message.ts"
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { type CoreTab, openTab, signIn, signOut } from "../../../../tests/harness/tab.ts"
import { base64 } from "../base/crypto.ts"

const base = import.meta.env.VITE_API_BASES.split(",")[0]
const DAY = 86_400_000
let anna: Person
let boris: Person
let tab: CoreTab

beforeAll(async () => {
  tab = await openTab()
  anna = await newPerson(base)
  boris = await newPerson(base)
})
afterAll(() => tab.close())
beforeEach(async () => {
  // The sign-out comes first, so the store is emptied while nobody's vault is in use.
  await signOut(tab)
  await tab.idb.clear("media")
  await signIn(tab, anna)
})
/**
 * Opens a new tab after the sign-out, so what is read afterwards comes from the disk and not from
 * the old tab's memory.
 */
async function restartAs(person: Person) {
  await signOut(tab)
  tab.close()
  tab = await openTab()
  await signIn(tab, person)
}
const file = (text: string, type = "image/webp") => new Blob([text], { type })
const read = async (id: number) => (await tab.getStoredMedia(id))?.text() ?? null
/**
 * sort() compares numbers as text, which gives the right order here because the ids have one
 * digit.
 */
const ids = async () => (await tab.listMedia()).map(({ id }) => id).sort()

test("two accounts keep their own copy of one message's file, sealed", async () => {
  // The result is true only when the file has reached the disk; the test of early files gets
  // false.
  expect(await tab.storeMedia(1, file("Анна"), "image/webp", 5, 1000)).toBe(true)
  await restartAs(boris)
  expect([await read(1), await ids()]).toEqual([null, []])
  await tab.storeMedia(1, file("Борис"), "image/webp", 5)
  // Boris clears his own media, which must not reach Anna's entry for the same message id.
  await tab.clearMedia()

  await restartAs(anna)
  expect(await read(1)).toBe("Анна")
  // Four Cyrillic letters take two bytes each in UTF-8, hence a size of 8.
  expect(await tab.listMedia()).toEqual([{ id: 1, chat: 5, size: 8, at: 1000 }])
  const entries = await Promise.all((await tab.idb.keys("media")).map((key) => tab.idb.get("media", key)))
  expect(entries).toHaveLength(2)
  for (const { bytes } of entries as { bytes?: Uint8Array }[]) {
    // One of the entries may carry no bytes, so only those that do are searched for the plain
    // text.
    if (bytes) expect(new TextDecoder().decode(bytes)).not.toContain("Анна")
  }
})

test("a large file is kept sealed as well", async () => {
  // 200,000 times 8 bytes make 1.6 MB, and an entry of this size holds its bytes as a Blob.
  const text = "Анна".repeat(200_000)
  await tab.storeMedia(1, file(text), "image/webp")
  await restartAs(anna)
  // Compared to a boolean, so that a failure doesn't print 800,000 characters.
  expect((await read(1)) === text).toBe(true)
  const kept = await tab.idb.get<{ bytes: Blob }>("media", [anna.user.identity_pub!, 1])
  expect((await kept!.bytes.text()).includes("Анна")).toBe(false)
})

test("older entries are read, listed for whom they belong to, and sealed on the way", async () => {
  const plain = { bytes: new TextEncoder().encode("old"), mime: "image/png", at: 5, chat: 2, size: 3 }
  // An older entry lies under the bare message id, with neither owner nor IV; the next one names
  // Boris as its owner.
  await tab.idb.set("media", 1, plain)
  await tab.idb.set("media", 2, { ...plain, owner: boris.user.identity_pub, iv: new Uint8Array(12) })
  expect([await ids(), await ids()]).toEqual([[1], [1]])
  expect([await read(1), await read(2)]).toEqual(["old", null])
  // Reading moves the entry to its new key, but the read doesn't wait for that, hence the poll.
  await expect.poll(() => tab.idb.get("media", 1)).toBeUndefined()
  // The sealed entry keeps the chat, the size and the time of the old one.
  expect([await read(1), await tab.listMedia()]).toEqual(["old", [{ id: 1, chat: 2, size: 3, at: 5 }]])
  await tab.clearMedia()
  // Clearing takes Anna's entry and leaves the one that belongs to Boris.
  expect([await ids(), await tab.idb.get("media", 2)]).toEqual([[], expect.anything()])
})

test("media are counted, cleared and pruned", async () => {
  const now = Date.now()
  await tab.storeMedia(1, file("1"), "image/webp", 5, now - 31 * DAY)
  await tab.storeMedia(2, file("22"), "image/webp", 5, 0)
  await tab.storeMedia(3, file("3333"), "image/webp", null, now - 29 * DAY)
  // The sizes are 1, 2 and 4 bytes: 3 for chat 5 and 4 for the files without a chat, which are
  // expected first.
  expect(await tab.mediaStats()).toEqual({
    count: 3,
    bytes: 7,
    chats: [
      { chat: null, count: 1, bytes: 4 },
      { chat: 5, count: 2, bytes: 3 },
    ],
  })
  // Without a limit nothing goes by age. With 30 days only the file of 31 days goes; a time of 0
  // doesn't count as very old.
  expect([await tab.pruneMedia(), await tab.pruneMedia(30), await ids()]).toEqual([0, 1, [2, 3]])
  // Passing null means the files without a chat, while a call without an argument clears all of
  // the account's media.
  expect([await tab.clearMedia(null), await ids()]).toEqual([1, [2]])
})

test("the file of an id that the service has given out again isn't shown for the new message", async () => {
  // Both messages have the same id and chat, so only the creation time tells them apart.
  const [old, now] = ["2026-01-01 10:00:00", "2026-02-01 10:00:00"].map((created_at) => ({ created_at, chat_id: 5 }))
  await tab.storeMedia(1, file("старое"), "image/webp", 5, Date.now(), old)
  const found = (message: object) => tab.getStoredMedia(1, message).then((blob) => blob?.text())
  // The last one has no creation time, so the other chat alone is enough to refuse the file.
  expect([await found(old!), await found(now!), await found({ chat_id: 6 })]).toEqual(["старое", undefined, undefined])
})

test("files go with their messages; a page that tells nothing of them costs none", async () => {
  const [before, now] = [Date.now() - 1000, Date.now()]
  // File 3 belongs to another chat, although its id lies between those of chat 5.
  for (const id of [1, 2, 3, 4]) await tab.storeMedia(id, file("фото"), "image/webp", id === 3 ? 6 : 5, before)
  const page = (...ids: number[]) => ids.map((id) => ({ id }))
  // An empty page says nothing, and pages that begin at 3 say nothing about the older files 1 and
  // 2.
  for (const answer of [[], page(3), page(3, 4)]) await tab.dropDeletedMedia(5, answer, now)
  // The page was asked for at the very time the files were stored, so it can't prove that file 2
  // is gone.
  await tab.dropDeletedMedia(5, page(1, 4), before)
  expect(await ids()).toEqual([1, 2, 3, 4])
  // Now file 2 is older than the page and missing between 1 and 4, so it goes. File 3 is missing
  // too, but is of chat 6.
  await tab.dropDeletedMedia(5, page(1, 4), now)
  expect(await ids()).toEqual([1, 3, 4])

  const inTime = (ms: number) => new Date(now + ms).toISOString()
  await tab.storeMedia(5, file("фото"), "image/webp", 5, before, { expires_at: inTime(-1) })
  await tab.storeMedia(6, file("фото"), "image/webp", 5, before, { expires_at: inTime(DAY) })
  // File 5 expired a millisecond ago and is no longer listed, yet the count of pruned files stays
  // 0.
  expect([await tab.pruneMedia(), await ids()]).toEqual([0, [1, 3, 4, 6]])
  // File 6 still has an end time, so the backup holds only 1, 3 and 4.
  expect((await backup()).done.count).toBe(3)
})

test("what arrives before the vault opens waits in memory and is then written", async () => {
  tab.resetMediaVault()
  expect(await tab.storeMedia(1, file("early"), "image/webp")).toBe(false)
  // The file can be read while the store on the disk is still empty.
  expect([await read(1), await tab.idb.keys("media")]).toEqual(["early", []])
  await tab.openMediaVault(anna.identity.priv, anna.user.identity_pub!)
  // One file makes two entries in the store. Opening the vault doesn't wait for them, hence the
  // poll.
  await expect.poll(() => tab.idb.keys("media")).toHaveLength(2)
  await restartAs(anna)
  expect(await read(1)).toBe("early")
})

test("in no-trace mode nothing of the account is on the disk; another one's files are left alone", async () => {
  await restartAs(boris)
  await tab.storeMedia(1, file("Борис"), "image/webp")
  await restartAs(anna)
  // Taken before Anna stores anything, so it is the exact list that has to remain.
  const others = await tab.idb.keys("media")
  await tab.storeMedia(1, file("before"), "image/webp")
  await tab.idb.set("messages", 5, [])
  await tab.setNoTrace(true)
  // The file stored before is gone from memory too, not just from the disk.
  expect([await tab.idb.keys("media"), await tab.idb.keys("messages"), await read(1)]).toEqual([others, [], null])
  await tab.storeMedia(2, file("memory"), "image/webp")
  expect([await read(2), await tab.idb.keys("media")]).toEqual(["memory", others])
  // The choice is also kept on the server, and the following tests use the same Anna.
  await tab.setNoTrace(false)
})

test("no-trace mode chosen on another device empties the messages here, not the only copies of files", async () => {
  await tab.storeMedia(1, file("Анна"), "image/webp")
  await tab.idb.set("messages", 5, [])
  // Tells only the server, so this device learns of the choice at its next start.
  const choose = (on: boolean) => tab.api("/api/me/keep-media", { method: "POST", body: { on } })
  await choose(true)
  const nothing = () => {}
  const steps = { takeMe: nothing, loadLists: async () => {}, onFailed: nothing, end: nothing }
  // Only onReady settles the promise: a start that fails would let the test run into its time
  // limit.
  await new Promise<void>((onReady) => tab.runStartUp({ cached: false, ...steps, onReady }))
  expect([tab.noTrace(), await tab.idb.keys("messages"), await ids()]).toEqual([true, [], [1]])
  await choose(false)
})

/**
 * Sends an encrypted file from Anna to a new group with Boris and keeps her own copy, as a sending
 * device would. The extra fields go into the form last and may replace the default ones.
 */
async function sendFile(text: string, meta: Record<string, string>) {
  const key = tab.newChatKey()
  const keys = tab.sealKeyToMembers(key, [anna.user, boris.user])
  const body = { name: "Фото", member_ids: [boris.user.id], keys }
  const { chat } = await tab.api<ChatReply>("/api/chats/group", { method: "POST", body })
  const formData = new FormData()
  const fields = { type: "e2e", content: tab.encryptPayload(key, { t: "image" }), client_id: String(Math.random()) }
  for (const [name, value] of Object.entries({ ...fields, ...meta })) formData.set(name, value)
  formData.set("file", new Blob([tab.encryptFile(key, new TextEncoder().encode(text))]), "blob.bin")
  const path = `/api/chats/${chat.id}/messages`
  const { message } = await tab.api<MessageReply>(path, { method: "POST", formData })
  await tab.storeMedia(message.id, file(text), "image/webp", chat.id, undefined, message)
  return { chat, message }
}
/**
 * Without the browser's cache, so that the status is the server's present answer.
 */
const onServer = async (message: Message) => (await fetch(`${base}${message.file_url}`, { cache: "no-store" })).status

test("the server's only copy goes after this device has stored it, and is fetched once", async () => {
  const { chat, message } = await sendFile("Снимок", { ephemeral: "1" })
  await restartAs(boris)
  const key = (await tab.fetchChatKey(chat as Chat))!
  const payload = { mime: "image/jpeg" }
  // Both calls begin before either has the file, and they have to share one download: the server's
  // copy goes once it is stored.
  const [first, second] = await Promise.all([
    tab.loadMessageMedia(message, key, payload),
    tab.mediaObjectUrl(message, key, payload),
  ])
  expect([first.type, await first.text(), await (await fetch(second)).text()]).toEqual([
    "image/jpeg",
    "Снимок",
    "Снимок",
  ])
  expect(await tab.mediaObjectUrl(message, key, payload)).toBe(second)
  await expect.poll(() => onServer(message)).toBe(404)
  await restartAs(boris)
  // No chat key is passed: the stored copy is opened by the vault alone.
  expect(await (await tab.loadMessageMedia(message, null, payload)).text()).toBe("Снимок")

  // Id 0 has no stored copy, so the file would have to come from the server.
  const missing = { ...message, id: 0, file_url: "/uploads/missing" }
  await expect(tab.loadMessageMedia(missing, key, payload)).rejects.toThrow(
    "Файл недоступен (возможно, удалён с сервера)",
  )
  const gone = { ...missing, file_url: null }
  await expect(tab.loadMessageMedia(gone, key, payload)).rejects.toThrow("Файл больше не хранится на сервере")
})

test("a download that breaks off goes on where it did, from any mirror", async () => {
  const text = "Анна".repeat(50_000)
  const { chat, message } = await sendFile(text, { ephemeral: "1" })
  await restartAs(boris)
  const key = (await tab.fetchChatKey(chat as Chat))!
  const page = tab.frame.contentWindow!
  const { fetch } = page
  const asked: (string | null)[] = []
  page.fetch = async (url, init) => {
    const answer = await fetch(url, init)
    if (!String(url).endsWith(message.file_url!)) return answer
    asked.push(new Headers(init?.headers).get("Range"))
    // From the sixth request on, the server's answer passes through unchanged.
    if (asked.length > 5) return answer
    // Of the third try nothing comes, but meanwhile the connection is back. Of the fourth nothing comes either: it ends there
    // until somebody asks again. The fifth breaks off behind the last byte.
    if (asked.length === 3) page.dispatchEvent(new CustomEvent("vm:socket-connect"))
    // The first two tries give 1000 bytes each, the third and fourth none, and the fifth all that
    // is left.
    const sizes: Record<number, number> = { 3: 0, 4: 0, 5: Number.POSITIVE_INFINITY }
    const part = new Uint8Array(await answer.arrayBuffer()).slice(0, sizes[asked.length] ?? 1000)
    const parts = part.length > 0 ? [part] : []
    // The part is handed out on one pull and the error follows on the next. An error raised at
    // once would discard the part still in the queue.
    const pull = (stream: ReadableStreamDefaultController) => {
      const part = parts.pop()
      if (part) stream.enqueue(part)
      else stream.error(new TypeError("broken"))
    }
    return new Response(new ReadableStream({ pull }, { highWaterMark: 0 }), answer)
  }
  // The first call gives up after the fourth try, but the 2000 bytes that it has are kept for the
  // next call.
  await expect(tab.loadMessageMedia(message, key, {})).rejects.toThrow("Нет соединения с сервером")
  expect((await (await tab.loadMessageMedia(message, key, {})).text()) === text).toBe(true)
  // The size of the encrypted file, which the length of the text doesn't tell. This uses the
  // original fetch, so it isn't recorded.
  const size = Number((await fetch(base + message.file_url, { method: "HEAD" })).headers.get("Content-Length"))
  // The last request starts behind the final byte: the fifth ended in an error, so the loader
  // couldn't know that it had everything.
  expect(asked).toEqual([null, "bytes=1000-", "bytes=2000-", "bytes=2000-", "bytes=2000-", `bytes=${size}-`])
})

test("a file that can't be stored is shown but not confirmed to the server", async () => {
  const { chat, message } = await sendFile("Снимок", { ephemeral: "1" })
  await restartAs(boris)
  const key = (await tab.fetchChatKey(chat as Chat))!
  // With the vault closed the file can be shown but not written, so the server must keep its copy.
  tab.resetMediaVault()
  expect(await (await tab.loadMessageMedia(message, key, {})).text()).toBe("Снимок")
  expect(await onServer(message)).toBe(200)
  // Opening the vault writes the waiting file, and only then is the server told that it may go.
  await tab.openMediaVault(boris.identity.priv, boris.user.identity_pub!)
  await expect.poll(() => onServer(message)).toBe(404)
  expect(await read(message.id)).toBe("Снимок")
})

async function backup() {
  const parts: Uint8Array<ArrayBuffer>[] = []
  const progress: number[] = []
  const done = await tab.writeMediaBackup({ write: async (bytes) => parts.push(bytes) }, (part) => progress.push(part))
  return { done, progress, copy: new Blob(parts) }
}

test("a backup brings the media to another device of the account, once", async () => {
  await tab.storeMedia(1, file("Фото"), "image/webp", 5, 1000)
  await tab.storeMedia(2, file("Голос", "audio/webm"), "audio/webm", null, 2000)
  const { done, progress, copy } = await backup()
  // 8 bytes for the first word and 10 for the second make 18; progress is reported after each of
  // the two files.
  expect([done, progress]).toEqual([{ count: 2, bytes: 18 }, [0.5, 1]])

  // Removes both the files and the vault's own record, so the tab starts like a device that never
  // had them.
  await tab.idb.clear("media")
  await tab.idb.del("kv", "media_vaults")
  await restartAs(anna)
  // A stored entry that can't be read is no reason to skip the copy.
  await tab.idb.set("media", [anna.user.identity_pub!, 1], {
    owner: "",
    iv: new Uint8Array(12),
    bytes: new Uint8Array(16),
  })
  expect(await tab.readMediaBackup(copy)).toEqual({ restored: 2, skipped: 0 })
  // The second run finds both ids readable in the store and writes nothing.
  expect(await tab.readMediaBackup(copy)).toEqual({ restored: 0, skipped: 2 })
  expect([await read(1), (await tab.getStoredMedia(2))?.type]).toEqual(["Фото", "audio/webm"])
  // As old as they are, they were stored today: nothing that deletes old files takes them.
  expect(await tab.pruneMedia(1)).toBe(0)
  expect(await tab.listMedia()).toEqual([
    { id: 1, chat: 5, size: 8, at: expect.any(Number) },
    { id: 2, chat: null, size: 10, at: expect.any(Number) },
  ])
  await restartAs(boris)
  await expect(tab.readMediaBackup(copy)).rejects.toThrow(
    "Эта копия сделана в другом аккаунте — войдите в него, чтобы её восстановить",
  )
})

test("a backup that a sign-out cuts short is none", async () => {
  for (const id of [1, 2]) await tab.storeMedia(id, file("Фото"), "image/webp")
  // The vault closes after the first file, at a progress of 0.5. The second lookup then finds
  // nothing, and without the repeated check the copy would end early and look complete.
  const written = tab.writeMediaBackup({ write: async () => {} }, () => tab.resetMediaVault())
  await expect(written).rejects.toThrow("Ключ аккаунта недоступен — войдите заново")
})

test("the backup file has the form that every version reads", async () => {
  await tab.storeMedia(7, file("Фото"), "image/webp", 5, 1000)
  const bytes = new Uint8Array(await (await backup()).copy.arrayBuffer())
  const view = new DataView(bytes.buffer)
  const text = (from: number, to: number) => new TextDecoder().decode(bytes.subarray(from, to))
  // 6 bytes of magic text and 4 of header length put the header at 10; the first record follows
  // it.
  const sealedAt = 10 + view.getUint32(6, true)
  const hash = await crypto.subtle.digest("SHA-256", base64.dec(anna.user.identity_pub!))
  expect(text(0, 6)).toBe("VMBK1\n")
  expect(JSON.parse(text(10, sealedAt))).toEqual({
    v: 1,
    owner: base64.enc(new Uint8Array(hash)).slice(0, 22),
    created: expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:]{8}\.\d{3}Z$/),
    count: 1,
  })
  // There is only one record, so its length covers all that comes after its own 4 bytes.
  expect(view.getUint32(sealedAt, true)).toBe(bytes.length - sealedAt - 4)

  // Derives the key anew instead of asking the vault: a change to the salt, the info text or the
  // hash fails here, before it makes existing copies unreadable.
  const secret = await crypto.subtle.importKey("raw", anna.identity.priv, "HKDF", false, ["deriveBits"])
  const [salt, info] = ["dizerevuz/vault-crypts", "vellomirk/backup-v1"].map((part) => new TextEncoder().encode(part))
  const raw = await crypto.subtle.deriveBits({ name: "HKDF", hash: "SHA-256", salt: salt!, info: info! }, secret, 256)
  const key = await crypto.subtle.importKey("raw", raw, "AES-GCM", false, ["decrypt"])
  // The 4-byte length is followed by 12 bytes of IV, so the sealed part begins 16 bytes into the
  // record.
  const iv = bytes.slice(sealedAt + 4, sealedAt + 16)
  const plain = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key, bytes.slice(sealedAt + 16))
  const meta = '{"id":7,"chat":5,"mime":"image/webp","at":1000}'
  // The metadata is ASCII only, so its 47 characters are also 47 bytes.
  expect(new DataView(plain).getUint32(0, true)).toBe(meta.length)
  expect(new TextDecoder().decode(plain.slice(4))).toBe(`${meta}Фото`)
})

test("a damaged copy is refused with its own text, and what was read before stays", async () => {
  await tab.storeMedia(1, file("Фото"), "image/webp")
  await tab.storeMedia(2, file("Ещё одно"), "image/webp")
  const { copy } = await backup()
  const bytes = new Uint8Array(await copy.arrayBuffer())
  const view = new DataView(bytes.buffer)
  const first = 10 + view.getUint32(6, true)
  // Works on a fresh copy of the bytes each time, so that each case has just one defect.
  const changed = (change: (view: DataView) => void) => {
    const next = bytes.slice()
    change(new DataView(next.buffer))
    return new Blob([next])
  }
  const damaged = "Файл копии повреждён"
  // The numbers lie just past a limit: 65,537 is one more than a header may have, 31 one less than
  // a record needs. Byte 30 of the record is in its sealed part, where a single changed bit makes
  // decryption fail.
  const cases: [Blob, string][] = [
    [new Blob(["VMBK1"]), "Это не резервная копия медиа"],
    [changed((next) => next.setUint8(0, 0)), "Это не резервная копия медиа"],
    [changed((next) => next.setUint32(6, 65_537, true)), damaged],
    [changed((next) => next.setUint32(first, 31, true)), damaged],
    [changed((next) => next.setUint32(first, 4_000_000_000, true)), damaged],
    [changed((next) => next.setUint8(first + 30, next.getUint8(first + 30) ^ 1)), damaged],
    [copy.slice(0, copy.size - 1), damaged],
  ]
  await tab.clearMedia()
  for (const [broken, text] of cases) await expect(tab.readMediaBackup(broken)).rejects.toThrow(text)
  // Only the copy that lacks its last byte has an intact first record, so that file is restored
  // before the second one fails.
  expect(await ids()).toEqual([1])
  tab.resetMediaVault()
  await expect(tab.readMediaBackup(copy)).rejects.toThrow("Ключ аккаунта недоступен — войдите заново")
})
