import type { Chat } from "@contract/chat.ts"
import type { Message, MessagesReply } from "@contract/message.ts"
import { expect, test } from "vitest"
import { newPerson } from "../../../../tests/harness/people.ts"
import { openSealedChat } from "../../../../tests/harness/sealed-chat.ts"
import { api } from "../net/api.ts"
import { getBase } from "../net/mirrors.ts"
import { saveSession } from "../net/session.ts"
import { saveChatKey } from "../vault/chat-keys.ts"
import { adoptIdentity } from "../vault/key-store.ts"
import { idb } from "../vault/local-db.ts"
import { listMedia, openMediaVault, storeMedia } from "../vault/media-vault.ts"
import { createChatSync } from "./chat-sync.ts"

test("what was deleted elsewhere goes from here, and nothing goes because a list lacks it", async () => {
  const anna = await newPerson(getBase())
  saveSession(anna.tokens)
  await adoptIdentity(anna.identity.priv, anna.user.identity_pub!)
  await openMediaVault(anna.identity.priv, anna.user.identity_pub!)

  /** A chat with somebody new, as this device keeps it. */
  const keepChat = async (group?: string) => {
    const chat = await openSealedChat(getBase(), await newPerson(getBase()), anna, group)
    await chat.say("пароль 1234")
    const { messages } = await api<MessagesReply>(`/api/chats/${chat.id}/messages`)
    await idb.set("messages", chat.id, messages)
    await storeMedia(messages.at(-1)!.id, new Blob(["фото"]), "image/webp", chat.id)
    await saveChatKey(chat.id, new Uint8Array(32))
    return chat
  }
  // The first to be looked at: what becomes of it is certain when the others are gone.
  const unlisted = await keepChat()
  const deleted = await keepChat()
  const returned = await keepChat()
  const left = await keepChat("Поход")
  for (const { id } of [deleted, returned]) await api(`/api/chats/${id}`, { method: "DELETE" })
  await api(`/api/chats/${left.id}/leave`, { method: "POST" })
  await returned.say("Ты где?")

  let chats: Chat[] = []
  const sync = createChatSync(
    () => chats,
    (change) => {
      chats = change(chats).filter(({ id }) => id !== unlisted.id)
    },
  )
  await sync.load()
  const kept = async ({ id }: { id: number }) => ({
    words: (await idb.get<Message[]>("messages", id))?.length,
    file: (await listMedia()).some(({ chat }) => chat === id),
    key: (await idb.keys("chatKeys")).includes(id),
  })
  await expect.poll(() => kept(deleted)).toEqual({ words: undefined, file: false, key: true })
  await expect.poll(() => kept(returned)).toEqual({ words: 0, file: false, key: true })
  // Its files stay, as when this device hears of it at once.
  await expect.poll(() => kept(left)).toEqual({ words: undefined, file: true, key: false })
  expect(await kept(unlisted)).toEqual({ words: 1, file: true, key: true })
})
