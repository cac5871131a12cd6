/*
 * Keeps last_seen_at up to date and passes presence on to chat companions. Connecting,
 * disconnecting and foreground changes all run through seen, which stores the new stamp before
 * announcing it. The payload is worked out per reader, since presenceFor takes both sides.
 */
import type { Service } from "../base/service.ts"
import { chatStore } from "../chats/chat-store.ts"
import { presenceFor } from "../people/people.ts"

/** Tells everybody who shares a chat with the person. */
export function announcePresence(app: Service, userId: number) {
  const people = chatStore(app).companionsOf(userId)
  app.sockets.sendTo(people, "presence", (readerId) => ({ user_id: userId, ...presenceFor(app, readerId, userId) }))
}

export function presence(app: Service) {
  const { sockets, accounts, clock } = app

  const seen = (userId: number) => {
    const user = accounts.users.get(userId)
    if (!user) return
    user.last_seen_at = clock.stamp()
    accounts.users.put(user)
    announcePresence(app, userId)
  }
  sockets.onConnect(({ user }) => seen(user.id))
  sockets.onDisconnect(({ user }) => seen(user.id))
  sockets.on("presence:fg", ({ user, socket, payload }) => {
    // Only a literal false means background; a missing payload counts as foreground.
    socket.data.foreground = payload !== false
    seen(user.id)
  })
}
