/*
 * Sends an encrypted photo as one person to another without a browser. It makes a chat key, opens
 * a direct chat with that key sealed for both, then posts the photo as a form. Each request bears
 * the sender's token, and a refused one throws.
 */
import { aeadEncrypt, base64, encryptJson, newKey, sealFor } from "../../client/src/core/base/crypto.ts"
import type { ChatReply } from "../../contract/chat.ts"
import type { Person } from "./people.ts"

/** A first message to somebody: a photo that the service keeps only until they have it. */
export async function sendPhoto(origin: string, from: Person, to: Person, name: string, png: Buffer): Promise<void> {
  const post = async (path: string, body: FormData | string) => {
    // A form gets no content type here, because fetch must set it with the boundary itself.
    const headers = {
      Authorization: `Bearer ${from.tokens.access_token}`,
      ...(typeof body === "string" && { "Content-Type": "application/json" }),
    }
    const answer = await fetch(origin + path, { method: "POST", headers, body })
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}: ${await answer.text()}`)
    return answer.json()
  }
  const key = newKey()
  const keys = [from, to].map(({ user, identity }) => ({
    user_id: user.id,
    sealed_key: sealFor(from.identity.priv, base64.enc(identity.pub), key),
    key_version: 1,
  }))
  const { chat } = (await post("/api/chats/direct", JSON.stringify({ user_id: to.user.id, keys }))) as ChatReply
  const form = new FormData()
  // The size is that of the plain picture, not of the encrypted bytes sent below.
  const payload = { t: "image", name, mime: "image/png", size: png.length, w: 64, h: 64, text: "" }
  const fields = {
    type: "e2e",
    content: encryptJson(key, payload),
    key_version: "1",
    client_id: name,
    ephemeral: "1",
  }
  for (const [field, value] of Object.entries(fields)) form.set(field, value)
  // The same key encrypts the description and the file, so whoever unseals it can open both.
  form.set("file", new Blob([aeadEncrypt(key, new Uint8Array(png))]), "blob")
  await post(`/api/chats/${chat.id}/messages`, form)
}
