import type { ExternalWalletReply, MeReply, PasswordChangeReply, SaltReply, UsernameInfo } from "../../contract/auth.ts"
import type { User } from "../../contract/user.ts"
import { hashOf, type UserRecord } from "../base/accounts.ts"
import { DAY, serverTime } from "../base/clock.ts"
import { badInput, Failure } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import { iceServers } from "../base/ice.ts"
import { isSealed, textOf } from "../base/input.ts"
import { confirmPassword, hashPassword } from "../base/passwords.ts"
import { photoLimit, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { announceChat, leaveAllChats } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { personFor } from "../people/people.ts"
import { dropPending } from "./approvals.ts"
import { loginFor, usernameFor } from "./handles.ts"
import { endOthers } from "./sessions.ts"

const RENAME_DAYS = 14

export function me(app: Service) {
  const { http, accounts, clock, state } = app
  // Counts on a login record for each user: registration puts one under the user's id.
  const loginOf = (user: UserRecord) => accounts.logins.get(user.id)!

  /** Others see the change through the chats that they share with the person. */
  const showOthers = ({ id }: UserRecord) => {
    const store = chatStore(app)
    for (const { chat_id } of store.membershipsOf(id)) announceChat(app, store.chats.get(chat_id)!)
  }
  // Stores first and announces second, so that whatever reads the table because of the
  // announcement finds the new values.
  const changed = (user: UserRecord): { user: User } => {
    accounts.users.put(user)
    showOthers(user)
    return { user: personFor(app, user.id, user) }
  }

  http.get("/api/me", ({ user, origin }): MeReply => {
    const login = loginOf(user)
    return {
      user: personFor(app, user.id, user),
      enc_identity_priv: login.enc_identity_priv,
      login_same_as_handle: login.login === user.username,
      tour_seen: login.tour_seen === true,
      keep_media: login.keep_media === true,
      ice_servers: iceServers(app),
      site: origin,
    }
  })

  http.patch(
    "/api/me",
    async ({ user, form, body }) => {
      const { avatar, display_name, bio }: Record<string, unknown> = form ? Object.fromEntries(form) : body
      // New values gather here and reach the user record only after the last check. A bio that is
      // too long thus leaves the name as it was, and a field that was not sent stays untouched.
      const next: Partial<UserRecord> = {}
      if (display_name !== undefined) next.display_name = textOf(display_name, "имя", 64)
      if (bio !== undefined) next.about = textOf(bio, "текст о себе", 140, false)
      if (avatar instanceof File) {
        // Read before the old file is dropped: a picture that is refused leaves the person with
        // the one they had.
        const bytes = await readPhoto(avatar)
        dropFile(state, user.avatar)
        next.avatar = fileUrl(keepFile(state, bytes))
      }
      return changed(Object.assign(user, next))
    },
    { limit: photoLimit() },
  )

  http.delete("/api/me/avatar", ({ user }) => {
    dropFile(state, user.avatar)
    user.avatar = null
    return changed(user)
  })

  const nextRename = (user: UserRecord): number => {
    const last = loginOf(user).username_changed_at
    return last ? last + RENAME_DAYS * DAY : 0
  }

  http.get("/api/me/username", ({ user }): UsernameInfo => {
    const next = nextRename(user)
    return { next_change_at: next > clock.now() ? serverTime(next) : null, every_days: RENAME_DAYS }
  })

  http.patch("/api/me/username", ({ user, body }) => {
    const login = loginOf(user)
    // Passing the user lets their own current name through as not taken. Since this check comes
    // before the waiting time, a name that is taken is reported as such even when it is too early
    // to rename.
    const username = usernameFor(app, body.username, login.login, user)
    // The same name again is no rename: it neither fails for being early nor starts a new waiting
    // time.
    if (username === user.username) return { user: personFor(app, user.id, user) }
    if (nextRename(user) > clock.now())
      throw new Failure(403, `@имя можно менять раз в ${RENAME_DAYS} дней`, "TOO_EARLY")
    accounts.rename(user, username)
    login.username_changed_at = clock.now()
    accounts.logins.put(login)
    return changed(user)
  })

  http.post("/api/me/login", ({ user, body }) => {
    const login = loginOf(user)
    // loginFor throws before the assignment, so a refused login leaves the record alone. The id
    // lets people send the login they already have.
    login.login = loginFor(app, body.login, user.username, user.id)
    accounts.logins.put(login)
  })

  http.get("/api/me/salt", ({ user }): SaltReply => ({ salt: loginOf(user).salt }))

  http.get("/api/vlm/ton", ({ user }): ExternalWalletReply => {
    const { enc_mnemonic } = loginOf(user)
    return { wallet: enc_mnemonic ? { enc_mnemonic } : null }
  })

  http.post("/api/me/password", async ({ user, session, body }): Promise<PasswordChangeReply> => {
    const login = loginOf(user)
    // 22 base64 characters and == hold 16 bytes, the same form that registration asks of a salt.
    if (!/^[A-Za-z0-9+/]{22}==$/.test(String(body.new_salt)) || !isSealed(body.enc_identity_priv)) {
      throw badInput("Ключи аккаунта повреждены")
    }
    if (body.enc_mnemonic !== undefined && !isSealed(body.enc_mnemonic)) throw badInput("Фраза кошелька повреждена")
    await confirmPassword(login, body.auth_key)
    // Sealed with the old password only, the phrase would never open again.
    if (login.enc_mnemonic && !body.enc_mnemonic)
      throw new Failure(409, "Фраза внешнего кошелька не перешифрована — пароль не изменён", "PHRASE_MISSING")
    // The last wait before the record changes. Password, salt and sealed identity key belong
    // together, so they are replaced in one step, and a failure up to here leaves the old set
    // whole.
    const password = await hashPassword(body.new_auth_key)
    Object.assign(login, { password, salt: body.new_salt, enc_identity_priv: body.enc_identity_priv })
    // Also stores a phrase where the account had none before.
    if (isSealed(body.enc_mnemonic)) login.enc_mnemonic = body.enc_mnemonic
    accounts.logins.put(login)
    dropPending(app, user.id)
    // False both when nobody asked for it and when there was no other session to end.
    const others = body.logout_others === true && endOthers(app, user.id, session.id, "Пароль изменён — войдите заново")
    return { others_signed_out: others }
  })

  /** Something that the device tells of itself. */
  const mark = (path: string, change: (login: ReturnType<typeof loginOf>, body: Record<string, unknown>) => void) =>
    http.post(path, ({ user, body }) => {
      const login = loginOf(user)
      change(login, body)
      accounts.logins.put(login)
    })

  mark("/api/me/tour-seen", (login) => {
    login.tour_seen = true
  })
  mark("/api/me/keep-media", (login, { on }) => {
    // Anything but a plain true switches it off.
    login.keep_media = on === true
  })
  // Each session has its own: setting or clearing it on one must not disarm another.
  http.post("/api/me/duress-token", ({ session, body: { token } }) => {
    // 43 characters of this alphabet are 32 bytes in base64url without padding. Only the hash of
    // the token is kept.
    if (typeof token !== "string" || !/^[\w-]{43}$/.test(token)) throw badInput("Токен повреждён")
    accounts.sessions.put({ ...session, duress_hash: hashOf(token) })
  })
  http.delete("/api/me/duress-token", ({ session }) => {
    accounts.sessions.put({ ...session, duress_hash: undefined })
  })

  /** The end of the account: on the owner's word, or on the duress token that the device sends by itself. */
  http.delete("/api/me", async ({ user, body }) => {
    const login = loginOf(user)
    // Null and not undefined: a session without a duress token has an undefined hash, and
    // undefined would match it, letting the deletion through without a password.
    const hash = typeof body.duress === "string" ? hashOf(body.duress) : null
    // The same browser may have signed in anew since it was told of its token.
    const duress = accounts.sessionsOf(user.id).some(({ duress_hash }) => duress_hash === hash)
    // Either proof will do, and it comes before the first removal, so a wrong password leaves the
    // account complete.
    if (!duress) await confirmPassword(login, body.auth_key)
    leaveAllChats(app, user.id)
    dropPending(app, user.id)
    dropFile(state, user.avatar)
    accounts.removeUser(user)
    showOthers(user)
    // Whoever looks on must not read in another tab what the duress PIN has done.
    endOthers(app, user.id, undefined, duress ? undefined : "Аккаунт удалён")
  })
}
