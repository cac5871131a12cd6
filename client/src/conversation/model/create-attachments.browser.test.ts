import type { Chat } from "@contract/chat.ts"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createStore } from "zustand/vanilla"
import { resetAccountMemory } from "@/core/base/wipe.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { ApiError } from "@/core/net/api.ts"
import { clearSession, getAccountId, saveSession } from "@/core/net/session.ts"
import type { Conversation, SendOptions } from "../engine/conversation.ts"
import { hasUnsent } from "../engine/outbox-store.ts"
import { getDraft } from "../shared/drafts.ts"
import type { ChatMessage } from "../shared/message.ts"
import { createOpenScreen } from "./create-open-screen.ts"

const photo = (name: string) => new File([name], name, { type: "image/jpeg" })
const photos = (count: number) => Array.from({ length: count }, (_, i) => photo(`${i + 1}`))
const long = new File([new Uint8Array(17_000_000)], "фильм", { type: "video/mp4" })
const report = new File(["текст"], "отчёт.pdf", { type: "application/pdf" })

const closes: (() => void)[] = []

type Sent = SendOptions & { name: string }

/** `fail`: what becomes of a file. */
function open(record: Partial<Chat>, fail: (name: string) => Error | undefined = () => undefined) {
  const chat = { id: 5, name: "Чат", ...record } as Chat
  const engine = createStore(() => ({ messages: [], loading: false, loadError: false, hasMore: false, gate: null }))
  const sent: Sent[] = []
  const take = async ({ name }: File, options: SendOptions) => {
    sent.push({ name, ...options })
    const error = fail(name)
    if (error) throw error
  }
  const conversation = {
    ...engine,
    chatId: chat.id,
    sendFile: take,
    sendBotFile: (file: File, caption: string, options: SendOptions) => take(file, { ...options, caption }),
  } as unknown as Conversation
  const app = createStore(() => ({ user: { id: 1 }, chats: [chat], emit() {} })) as unknown as AppStore
  const toasts: unknown[] = []
  const toast = (text: unknown) => void toasts.push(text)
  const { attachments, composer } = createOpenScreen({ app, chat, conversation, toast, atBottom: { current: true } })
  closes.push(composer.start())
  const chosen = () => attachments.getState().items.map(({ file }) => file.name)
  return { attachments, composer, sent, toasts, chosen }
}

const offline = () => new ApiError("Нет соединения с сервером")

afterEach(() => {
  for (const close of closes.splice(0)) close()
})
beforeEach(() => {
  localStorage.clear()
  resetAccountMemory()
})

test("the press hands over every file: albums of ten, the words with the first that is surely taken", () => {
  const { attachments, composer, sent, chosen } = open({ type: "direct" })
  attachments.addFiles([long, ...photos(20)])
  composer.changeComposerText(" Отпуск ")
  attachments.submit()
  expect([chosen(), composer.getState().text]).toEqual([[], ""])
  expect(sent.map(({ name }) => name)).toEqual(["фильм", ...photos(20).map(({ name }) => name)])
  const albums = [...new Set(sent.map(({ album }) => album))]
  expect(albums).toEqual([expect.stringMatching(/^[a-z\d]{12}$/), expect.stringMatching(/^[a-z\d]{12}$/), undefined])
  expect(sent.slice(8, 12).map(({ album_i }) => album_i)).toEqual([8, 9, 0, 1])
  expect(sent.map(({ caption }) => caption).filter(Boolean)).toEqual(["Отпуск"])
  expect(sent[1]!.caption).toBe("Отпуск")
})

test("a picture that can't be opened stays out of the album, and is for no single view", () => {
  const { attachments, sent } = open({ type: "direct" })
  const send = () => {
    attachments.takeAsFile(attachments.getState().items[0]!.id)
    attachments.submit()
    return sent.splice(0).map(({ album_i, once }) => [album_i, once])
  }
  attachments.addFiles(photos(3))
  expect(send()).toEqual([[], [0], [1]].map(([place]) => [place, undefined]))
  attachments.addFiles(photos(1))
  attachments.toggleOnce()
  expect(send()).toEqual([[undefined, undefined]])
})

test("what a channel didn't take comes back, also to the next visit, and is posted once", async () => {
  let broken = "1"
  const fail = (name: string) => (name === broken ? offline() : undefined)
  const channel = { type: "channel", adult: true, my_role: "admin" } as const
  const { attachments, composer, sent, chosen, toasts } = open(channel, fail)
  attachments.addFiles(photos(3))
  composer.changeComposerText("Новости")
  composer.setState({ access: { price: "5" } })
  attachments.submit()
  const leave = new Event("beforeunload", { cancelable: true })
  dispatchEvent(leave)
  expect([chosen(), leave.defaultPrevented]).toEqual([[], true])
  await vi.waitFor(() => expect(chosen()).toEqual(["1", "2", "3"]))
  expect(composer.getState()).toMatchObject({ text: "Новости", access: { price: "5" } })
  expect(toasts).toEqual(["Нет соединения с сервером"])

  broken = "2"
  attachments.submit()
  await vi.waitFor(() => expect(chosen()).toEqual(["2", "3"]))
  // The words have arrived with the first.
  expect(composer.getState()).toMatchObject({ text: "", access: { price: "5" } })
  expect(sent.map(({ name, caption }) => [name, caption])).toEqual([
    ["1", "Новости"],
    ["1", "Новости"],
    ["2", ""],
  ])
  expect(sent[1]!.sendId).toBe(sent[0]!.sendId)

  const again = open(channel)
  expect(again.chosen()).toEqual(["2", "3"])
  again.attachments.submit()
  await vi.waitFor(() => expect(again.sent.map(({ name }) => name)).toEqual(["2", "3"]))
  expect(again.sent[0]!.sendId).toBe(sent[2]!.sendId)
  expect(again.sent.map(({ access }) => access)).toEqual([{ price: "5" }, { price: "5" }])
  // Readers buy it as one album.
  const { album } = sent[0]!
  expect([...sent, ...again.sent].map((part) => [part.album, part.album_i])).toEqual(
    [0, 0, 1, 1, 2].map((place) => [album, place]),
  )
})

test("a file for sale that a channel didn't take keeps its price", async () => {
  const { attachments, composer, sent, chosen } = open({ type: "channel", adult: true, my_role: "admin" }, offline)
  composer.setState({ access: { price: "5" } })
  attachments.addFiles([report])
  await vi.waitFor(() => expect(chosen()).toEqual(["отчёт.pdf"]))
  expect([sent[0]!.access, composer.getState().access]).toEqual([{ price: "5" }, { price: "5" }])
  // Whoever signs out is told that it would be lost.
  expect(await hasUnsent()).toBe(true)
})

test("what is being posted when the account changes comes back to nobody", async () => {
  const { attachments, composer, sent, chosen, toasts } = open({ type: "channel" }, () => {
    clearSession()
    resetAccountMemory()
    saveSession({ user: { id: 2, username: "boris", display_name: "Борис" } })
    return offline()
  })
  attachments.addFiles(photos(2))
  composer.changeComposerText("Новости")
  attachments.submit()
  await vi.waitFor(() => expect(getAccountId()).toBe(2))
  await new Promise((done) => setTimeout(done))
  expect([sent.length, chosen(), toasts, getDraft(5)]).toEqual([1, [], [], ""])
  clearSession()
})

test("words that go with a file too large for a channel go with the next one", async () => {
  const tooBig = () => new ApiError("Файл 30 МБ — можно до 25 МБ", { status: 413, code: "FILE_TOO_BIG" })
  const { attachments, composer, sent, toasts, chosen } = open({ type: "channel" }, (name) =>
    name === "фильм" ? tooBig() : undefined,
  )
  attachments.addFiles([long, photo("1")])
  composer.changeComposerText("Новости")
  attachments.submit()
  await vi.waitFor(() => expect(sent.map(({ caption }) => caption)).toEqual(["Новости", "Новости"]))
  expect([toasts, chosen()]).toEqual([["Файл 30 МБ — можно до 25 МБ"], []])
  attachments.addFiles([long])
  composer.changeComposerText("Ещё новости")
  attachments.submit()
  await vi.waitFor(() => expect(composer.getState().text).toBe("Ещё новости"))
})

test("documents that are picked together all answer the same message", () => {
  const { attachments, composer, sent } = open({ type: "direct" })
  const asked = { id: 7, sender_id: 2, sender: { id: 2 }, meta: {}, payload: { t: "text", text: "Где отчёты?" } }
  composer.startReply(asked as unknown as ChatMessage)
  const large = new File([new Uint8Array(17_000_000)], "большой.pdf", { type: "application/pdf" })
  attachments.addFiles([large, report, report])
  expect(sent.map(({ replyToId }) => replyToId)).toEqual([7, 7, 7])
})

test("photos wait for the press, other files don't; one view is for one", () => {
  const { attachments, sent, toasts, chosen } = open({ type: "direct" })
  attachments.addFiles([photo("1"), report])
  expect([chosen(), sent.map(({ name }) => name)]).toEqual([["1"], ["отчёт.pdf"]])
  attachments.toggleOnce()
  attachments.submit()
  expect(sent[1]).toMatchObject({ name: "1", once: "image", ephemeral: true })
  attachments.addFiles([photo("1")])
  attachments.toggleOnce()
  attachments.addFiles(photos(60))
  expect([chosen().length, attachments.getState().once, toasts]).toEqual([50, false, ["Не больше 50 файлов за раз"]])

  const silent = open({ id: 6, type: "group", perms: { media: false } })
  silent.attachments.addFiles([photo("1"), report])
  expect([silent.chosen(), silent.sent]).toEqual([[], []])
  expect(silent.toasts).toEqual(["Фото, видео и файлы в этой группе отправляют только администраторы"])
})
