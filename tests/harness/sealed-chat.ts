import { aeadEncrypt, base64, encryptJson, newKey, sealFor } from "../../client/src/core/base/crypto.ts"
import type { ChatReply } from "../../contract/chat.ts"
import type { Person } from "./people.ts"

/** A new chat of two people, in which the first one writes without a browser. */
export async function openSealedChat(origin: string, from: Person, to: Person) {
  const post = async (path: string, body: FormData | object) => {
    const isForm = body instanceof FormData
    const headers = {
      Authorization: `Bearer ${from.tokens.access_token}`,
      ...(!isForm && { "Content-Type": "application/json" }),
    }
    const answer = await fetch(origin + path, { method: "POST", headers, body: isForm ? body : JSON.stringify(body) })
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}: ${await answer.text()}`)
    return answer.json()
  }
  const key = newKey()
  const keys = [from, to].map(({ user, identity }) => ({
    user_id: user.id,
    sealed_key: sealFor(from.identity.priv, base64.enc(identity.pub), key),
    key_version: 1,
  }))
  const { chat } = (await post("/api/chats/direct", { user_id: to.user.id, keys })) as ChatReply
  const path = `/api/chats/${chat.id}/messages`
  const sealed = (payload: object) => ({ type: "e2e", content: encryptJson(key, payload), key_version: "1" })
  return {
    id: chat.id,
    async say(...texts: string[]) {
      for (const text of texts) await post(path, sealed({ t: "text", text }))
    },
    /** The service keeps it only until the other one has it. */
    async sendPhoto(name: string, png: Buffer) {
      const form = new FormData()
      const fields = sealed({ t: "image", name, mime: "image/png", size: png.length, w: 64, h: 64, text: "" })
      for (const [field, value] of Object.entries({ ...fields, ephemeral: "1" })) form.set(field, value)
      form.set("file", new Blob([aeadEncrypt(key, new Uint8Array(png))]), "blob")
      await post(path, form)
    },
  }
}
