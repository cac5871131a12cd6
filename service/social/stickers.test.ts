/*
 * Follows one sticker pack from creation to deletion through the HTTP routes, as its owner and as
 * another person. The pack, its sticker and the friend's added copy build on each other, so the
 * steps depend on their order. Uploads that must be refused and actions forbidden to the friend
 * are tried before the pack is shared.
 */
import type { StickerPackReply, StickerPacksReply } from "@contract/stickers.ts"
import sharp from "sharp"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openTestApp, type Person } from "../../tests/harness/service.ts"

let service: Awaited<ReturnType<typeof openTestApp>>
beforeAll(async () => {
  service = await openTestApp()
})
afterAll(() => service.close())

/**
 * One flat colour compresses very well, so even a large side gives a small file.
 */
const square = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 3, background: "teal" } })
    .png()
    .toBuffer()
const PNG = await square(2)
const formOf = (bytes: Uint8Array<ArrayBuffer>) => {
  const form = new FormData()
  form.append("file", new File([bytes], "sticker.png"))
  return form
}
const packsOf = async (who: Person) => (await who.call<StickerPacksReply>("GET", "/api/stickers/my")).packs

test("a pack belongs to one person and is added by others until it is deleted", async () => {
  const [owner, friend] = [service.person("owner"), service.person("friend")]
  const ask = async (who: Person, method: string, path: string, body?: unknown) =>
    (await who.call<StickerPackReply>(method, `/api/stickers/${path}`, body)).pack

  const { id, slug } = await ask(owner, "POST", "packs", { name: " Коты " })
  const path = `packs/${id}`
  const pack = await ask(owner, "POST", `${path}/stickers`, formOf(PNG))
  expect(pack).toMatchObject({ name: "Коты", mine: true, added: false, stickers: [{ id: expect.any(Number) }] })
  const sticker = pack.stickers[0]!.id
  // Goes straight to the router without a person's token, as a plain image would. The third
  // argument stands in for the server's connection object.
  const picture = () => service.app.http.hono.request(`/api/stickers/img/${sticker}`, {}, { incoming: { socket: {} } })
  expect(Buffer.from(await (await picture()).arrayBuffer())).toEqual(PNG)

  // The last one is a small file that unpacks to many megabytes.
  const refused = [
    Buffer.from("<svg onload=alert(1)>"),
    Buffer.concat([PNG, Buffer.alloc(300 * 1024)]),
    await square(3000),
  ]
  // Each fails for its own reason: not a PNG or WebP, over 300 KiB by its tail alone, and 3000 by
  // 3000 pixels, which is 27,000,000 bytes at three channels.
  for (const bytes of refused) {
    await expect(ask(owner, "POST", `${path}/stickers`, formOf(bytes))).rejects.toThrow()
  }
  for (const [method, to, body] of [
    ["PATCH", path, { name: "Мои" }],
    ["DELETE", path],
    ["DELETE", String(sticker)],
    ["POST", `${path}/stickers`, formOf(PNG)],
  ] as const) {
    // 403 rather than 404: the pack exists, but belongs to somebody else.
    await expect(ask(friend, method, to, body)).rejects.toMatchObject({ status: 403 })
  }

  expect(await ask(friend, "GET", `packs/by/${slug}`)).toMatchObject({ mine: false, owner: "owner", added: false })
  expect(await ask(friend, "GET", `${sticker}/pack`)).toMatchObject({ id })
  expect(await ask(friend, "POST", `${path}/add`)).toMatchObject({ added: true })
  // The friend sees the same pack, with only the two flags that depend on the reader changed.
  expect(await packsOf(friend)).toEqual([{ ...pack, mine: false, added: true }])

  await owner.call("DELETE", `/api/stickers/${path}`)
  // Deleting must empty the friend's panel too, not just the owner's.
  expect([await packsOf(friend), await packsOf(owner)]).toEqual([[], []])
  expect((await picture()).status).toBe(404)
})
