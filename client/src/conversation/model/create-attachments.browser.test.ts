/*
 * Drives the attachments and the composer of an open screen against a conversation that only notes
 * what it is given. `open` builds a new app store, engine and screen on each call, and returns the
 * lists of sent files and toasts next to the parts under test. What is kept by chat id is cleared
 * before each test, and the composers are stopped after it.
 */
import type { Chat } from "@contract/chat.ts"
import { afterEach, beforeEach, expect, test } from "vitest"
import { createStore } from "zustand/vanilla"
import { resetAccountMemory } from "@/core/base/wipe.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import type { Conversation, SendOptions } from "../engine/conversation.ts"
import type { ChatMessage } from "../shared/message.ts"
import { createOpenScreen } from "./create-open-screen.ts"

const photo = (name: string) => new File([name], name, { type: "image/jpeg" })
const photos = (count: number) => Array.from({ length: count }, (_, i) => photo(`${i + 1}`))
const long = new File([new Uint8Array(17_000_000)], "фильм", { type: "video/mp4" })
const report = new File(["текст"], "отчёт.pdf", { type: "application/pdf" })

const closes: (() => void)[] = []

type Sent = SendOptions & { name: string }

function open(record: Partial<Chat>) {
  const chat = { id: 5, name: "Чат", ...record } as Chat
  const engine = createStore(() => ({ messages: [], loading: false, loadError: false, hasMore: false, gate: null }))
  const sent: Sent[] = []
  // The push happens during the call itself, before any waiting, so the tests can read `sent`
  // right after `submit`.
  const take = async ({ name }: File, options: SendOptions) => void sent.push({ name, ...options })
  const conversation = {
    ...engine,
    chatId: chat.id,
    sendFile: take,
    // The caption comes as an argument of its own here; folding it into the options gives both
    // ways of sending one shape.
    sendBotFile: (file: File, caption: string, options: SendOptions) => take(file, { ...options, caption }),
  } as unknown as Conversation
  const app = createStore(() => ({ user: { id: 1 }, chats: [chat], emit() {} })) as unknown as AppStore
  const toasts: unknown[] = []
  const toast = (text: unknown) => void toasts.push(text)
  const { attachments, composer } = createOpenScreen({ app, chat, conversation, toast, atBottom: { current: true } })
  // Kept for the end of the test, so that a failed expectation doesn't leave the composer running.
  closes.push(composer.start())
  const chosen = () => attachments.getState().items.map(({ file }) => file.name)
  return { attachments, composer, sent, toasts, chosen }
}

afterEach(() => {
  // `splice` empties the list as it hands it over, so no composer is stopped twice.
  for (const close of closes.splice(0)) close()
})
beforeEach(() => {
  // Most tests open chat 5: without this, a draft or chosen files of one could turn up in the
  // next.
  localStorage.clear()
  resetAccountMemory()
})

test("the press hands over every file: albums of ten, the words with the first that is surely taken", () => {
  const { attachments, composer, sent, chosen } = open({ type: "direct" })
  attachments.addFiles([long, ...photos(20)])
  composer.changeComposerText(" Отпуск ")
  attachments.submit()
  expect([chosen(), composer.getState().text]).toEqual([[], ""])
  // The order of choosing is kept, with the large film first.
  expect(sent.map(({ name }) => name)).toEqual(["фильм", ...photos(20).map(({ name }) => name)])
  const albums = [...new Set(sent.map(({ album }) => album))]
  // 21 files make two albums of ten, the film with photos 1 to 9 and then photos 10 to 19; photo
  // 20 is left alone and gets no album.
  expect(albums).toEqual([expect.stringMatching(/^[a-z\d]{12}$/), expect.stringMatching(/^[a-z\d]{12}$/), undefined])
  // Places count from 0 within each album, so the eleventh file starts again at 0.
  expect(sent.slice(8, 12).map(({ album_i }) => album_i)).toEqual([8, 9, 0, 1])
  expect(sent.map(({ caption }) => caption).filter(Boolean)).toEqual(["Отпуск"])
  // The words skip the film, though it goes first, and stand with the first photo, trimmed.
  expect(sent[1]!.caption).toBe("Отпуск")
})

test("a picture that can't be opened stays out of the album, and is for no single view", () => {
  const { attachments, sent } = open({ type: "direct" })
  const send = () => {
    // Stands for a picture that failed to open: the first item is marked to go as a file.
    attachments.takeAsFile(attachments.getState().items[0]!.id)
    attachments.submit()
    // Taking the entries out of `sent` lets the next call report only its own files.
    return sent.splice(0).map(({ album_i, once }) => [album_i, once])
  }
  attachments.addFiles(photos(3))
  // The marked photo has no place, and the other two count 0 and 1 as if it weren't there.
  expect(send()).toEqual([[], [0], [1]].map(([place]) => [place, undefined]))
  attachments.addFiles(photos(1))
  attachments.toggleOnce()
  // The single view was switched on before the photo was marked, and is still dropped on sending.
  expect(send()).toEqual([[undefined, undefined]])
})

test("a channel gets its photos as one album, each part at the price of the whole", () => {
  const { attachments, composer, sent } = open({ type: "channel", adult: true, my_role: "admin" })
  attachments.addFiles(photos(2))
  composer.changeComposerText("Новости")
  composer.setState({ access: { price: "5" } })
  attachments.submit()
  // Both parts are compared with the album of the first, since its id isn't known beforehand.
  const { album } = sent[0]!
  expect(sent).toMatchObject([
    { name: "1", caption: "Новости", access: { price: "5" }, album, album_i: 0 },
    { name: "2", access: { price: "5" }, album, album_i: 1 },
  ])
  // The service would delete the file once the first reader has it.
  expect(sent.map(({ ephemeral }) => ephemeral)).toEqual([undefined, undefined])
  // Handing over clears the price along with the text, so the next post doesn't inherit it.
  expect(composer.getState()).toMatchObject({ text: "", access: null })
})

test("documents that are picked together all answer the same message", () => {
  const { attachments, composer, sent } = open({ type: "direct" })
  const asked = { id: 7, sender_id: 2, sender: { id: 2 }, meta: {}, payload: { t: "text", text: "Где отчёты?" } }
  composer.startReply(asked as unknown as ChatMessage)
  const large = new File([new Uint8Array(17_000_000)], "большой.pdf", { type: "application/pdf" })
  // Documents leave at once, without `submit`. The reply has to hold for the whole pick: if the
  // first file used it up, the other two would answer nothing.
  attachments.addFiles([large, report, report])
  expect(sent.map(({ replyToId }) => replyToId)).toEqual([7, 7, 7])
})

test("photos wait for the press, other files don't; one view is for one", () => {
  const { attachments, sent, toasts, chosen } = open({ type: "direct" })
  attachments.addFiles([photo("1"), report])
  // From one pick the document has already gone, while the photo is still among the chosen; that
  // is why the photo is `sent[1]` below.
  expect([chosen(), sent.map(({ name }) => name)]).toEqual([["1"], ["отчёт.pdf"]])
  attachments.toggleOnce()
  attachments.submit()
  expect(sent[1]).toMatchObject({ name: "1", once: "image", ephemeral: true })
  attachments.addFiles([photo("1")])
  attachments.toggleOnce()
  attachments.addFiles(photos(60))
  // One photo and 60 more are cut to 50 with a single toast, and the single view is switched off
  // because there is no longer just one file.
  expect([chosen().length, attachments.getState().once, toasts]).toEqual([50, false, ["Не больше 50 файлов за раз"]])

  // Another id, so that nothing kept for chat 5 shows here. Without the right to media both kinds
  // are turned away, and one toast answers for the two files.
  const silent = open({ id: 6, type: "group", perms: { media: false } })
  silent.attachments.addFiles([photo("1"), report])
  expect([silent.chosen(), silent.sent]).toEqual([[], []])
  expect(silent.toasts).toEqual(["Фото, видео и файлы в этой группе отправляют только администраторы"])
})
