/*
 * Creates a direct chat from a user object that carries someone else's public key, then looks at
 * which key is remembered for that peer.
 */
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { newPerson } from "../../../../tests/harness/people.ts"
import { getBase } from "../net/mirrors.ts"
import { saveSession } from "../net/session.ts"
import { adoptIdentity } from "../vault/key-store.ts"
import { checkPeerKey, markPeerKeyVerified } from "../vault/peer-keys.ts"
import { createChatActions } from "./chat-actions.ts"
import { createChatSync } from "./chat-sync.ts"

test("a chat warns when its key was sealed for another public key than it shows", async () => {
  const [me, friend, stranger] = await Promise.all([1, 2, 3].map(() => newPerson(getBase())))
  saveSession(me!.tokens)
  await adoptIdentity(me!.identity.priv, me!.user.identity_pub!)
  const [myId, { id, identity_pub: pub }] = [me!.user.id, friend!.user]
  markPeerKeyVerified(myId, id, pub!, true)

  let chats: Chat[] = []
  const sync = createChatSync(
    () => chats,
    (change) => {
      chats = change(chats)
    },
  )
  const actions = createChatActions(() => ({ user: me!.user, chats }) as never, sync)
  // The chat key is sealed for the stranger's public key. The reply names the friend's, so `open`
  // takes `acceptPeerKey`, and the stranger's key is remembered in place of the one verified
  // above.
  const { peer } = await actions.createDirect({ ...friend!.user, identity_pub: stranger!.user.identity_pub })
  expect(peer?.identity_pub).toBe(pub)
  // Compared with the remembered key, even the friend's own one counts as changed.
  expect(checkPeerKey(myId, id, pub)).toMatchObject({ state: "changed" })
})
