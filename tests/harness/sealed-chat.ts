/*
 * Opens an encrypted chat over plain HTTP and returns the means to write in it. One new key is
 * sealed for every member when the chat is made, and everything sent later is encrypted with it.
 * Writing and reading share the id of the last text, so a read mark reaches as far as `say` has
 * come.
 */
import { aeadEncrypt, base64, encryptJson, newKey, sealFor } from "../../client/src/core/base/crypto.ts"
import type { ChatReply } from "../../contract/chat.ts"
import type { Person } from "./people.ts"

/** A new chat, in which the first one writes without a browser: with one other person, or a group by its name. */
export async function openSealedChat(origin: string, from: Person, to: Person | Person[], name?: string) {
  // Acts for the first person unless another is given, as `isRead` does to mark the chat read with
  // the reader's own token.
  const post = async (path: string, body: FormData | object, { tokens } = from) => {
    const isForm = body instanceof FormData
    const headers = {
      Authorization: `Bearer ${tokens.access_token}`,
      ...(!isForm && { "Content-Type": "application/json" }),
    }
    const answer = await fetch(origin + path, { method: "POST", headers, body: isForm ? body : JSON.stringify(body) })
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}: ${await answer.text()}`)
    return answer.json()
  }
  const key = newKey()
  const others = [to].flat()
  const keys = [from, ...others].map(({ user, identity }) => ({
    user_id: user.id,
    sealed_key: sealFor(from.identity.priv, base64.enc(identity.pub), key),
    key_version: 1,
  }))
  const ids = others.map(({ user }) => user.id)
  // Without a name only the first of the others is invited, so several people need a group name.
  const { chat } = (await (name
    ? post("/api/chats/group", { name, member_ids: ids, keys })
    : post("/api/chats/direct", { user_id: ids[0], keys }))) as ChatReply
  const path = `/api/chats/${chat.id}/messages`
  let last = 0
  // The version is text because form fields are, and it matches the 1 under which the key was
  // sealed.
  const sealed = (payload: object) => ({ type: "e2e", content: encryptJson(key, payload), key_version: "1" })
  return {
    id: chat.id,
    async say(...texts: string[]) {
      // One after another, so the texts keep their order and `last` ends at the final one; a photo
      // does not move it.
      for (const text of texts) last = (await post(path, sealed({ t: "text", text }))).message.id
    },
    /** All that was said so far. */
    isRead: (by: Person) => post(`/api/chats/${chat.id}/read`, { up_to_message_id: last }, by),
    /** The service keeps it only until the other one has it. */
    async sendPhoto(name: string, png: Buffer) {
      const form = new FormData()
      const fields = sealed({ t: "image", name, mime: "image/png", size: png.length, w: 64, h: 64, text: "" })
      for (const [field, value] of Object.entries({ ...fields, ephemeral: "1" })) form.set(field, value)
      form.set("file", new Blob([aeadEncrypt(key, new Uint8Array(png))]), "blob")
      const { message } = await post(path, form)
      await post(`/api/messages/${message.id}/downloaded`, {})
    },
  }
}
