import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { expect, test } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"
import { newPerson } from "../../../../tests/harness/people.ts"

test("a notification is answered in the chat, or gives the text back", async () => {
  const shell = installPhoneShell({ platform: "android" })
  const { installQuickReply } = await import("./quick-reply.ts")
  const { adoptIdentity, forgetKeys, wrapDeviceKey } = await import("../vault/key-store.ts")
  const { saveSession } = await import("../net/session.ts")
  const { createChatActions } = await import("../chats/chat-actions.ts")
  const { createChatSync } = await import("../chats/chat-sync.ts")
  const { decryptJson, base64, newKey, unsealFrom } = await import("../base/crypto.ts")
  const { getBase } = await import("../net/mirrors.ts")

  const [me, friend] = [await newPerson(getBase()), await newPerson(getBase())]
  saveSession(me.tokens)
  await adoptIdentity(me.identity.priv, me.user.identity_pub!)
  let chats: Chat[] = []
  const sync = createChatSync(
    () => chats,
    (change) => {
      chats = change(chats)
    },
  )
  const chat = await createChatActions(() => ({ user: me.user, chats }) as never, sync).createDirect(friend.user)

  const stop = installQuickReply(() => chats)
  // The service takes the words, and something else answers for it.
  const { fetch } = window
  let posted = ""
  chats = chats.map((known) => ({ ...known, last_message: { topic_id: 3 } as Message }))
  window.fetch = async (...request) => {
    posted = String(request[1]?.body)
    await fetch(...request)
    return Response.json({ ok: true })
  }
  await window.__vmQuickReply!(String(chat.id), "Уже еду", "tag-0")
  window.fetch = fetch
  // It lies where the message does that the notification told of.
  expect(JSON.parse(posted)).toMatchObject({ topic_id: 3 })
  await window.__vmQuickReply!(String(chat.id), "Уже еду", "tag-1")
  await window.__vmQuickReply!(999, "Никому", "tag-2")
  // As after a start behind the PIN.
  await wrapDeviceKey(newKey())
  forgetKeys()
  await window.__vmQuickReply!(chat.id, "Под замком", "tag-3")
  expect(shell.callsOf("NotifyBridge.replyDone")).toEqual([
    { tag: "tag-0", chat_id: String(chat.id), ok: false, text: "Уже еду" },
    { tag: "tag-1", chat_id: String(chat.id), ok: true },
    { tag: "tag-2", chat_id: "999", ok: false, text: "Никому" },
    { tag: "tag-3", chat_id: String(chat.id), ok: false, text: "Под замком" },
  ])
  stop()
  expect(window.__vmQuickReply).toBeUndefined()

  const ask = async (path: string) => {
    const headers = { Authorization: `Bearer ${friend.tokens.access_token}` }
    return (await fetch(`${getBase()}/api/chats/${chat.id}/${path}`, { headers })).json()
  }
  const [{ sealed_key }] = (await ask("keys")).keys
  const key = unsealFrom(friend.identity.priv, base64.enc(me.identity.pub), sealed_key)
  const messages: Message[] = (await ask("messages")).messages
  expect(messages.map(({ content }) => decryptJson(key, content))).toEqual([{ t: "text", text: "Уже еду" }])
})
