/*
 * Walks stories through their life with three people: published for chosen readers, viewed,
 * hidden, blocked and expired. The steps share one service and a clock moved by hand, so each
 * relies on the state left by those before it.
 */
import type { PublishedReply, StoryFeed, StoryViewsReply } from "@contract/stories.ts"
import { afterAll, expect, test } from "vitest"
import { openTestApp, type Person, seal } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const refused = expect.objectContaining({ status: 404 })
const feedOf = (reader: Person) => reader.call<StoryFeed>("GET", "/api/stories")
/**
 * The author gets a key too, and the file holds the author's name, which lets a later check tell
 * whose file came back.
 */
const publish = (author: Person, ...readers: Person[]) => {
  const form = new FormData()
  form.set("kind", "image")
  form.set("content", seal())
  form.set("keys", JSON.stringify(author.keyFor(author, ...readers)))
  form.set("file", new Blob([author.user.username]), "story.bin")
  return author.call<PublishedReply>("POST", "/api/stories", form)
}

test("a story and its file are for those who got a key, until they are hidden, blocked or a day old", async () => {
  const [anna, boris, vera] = [person("anna"), person("boris"), person("vera")]
  const { id, audience } = await publish(anna, boris)
  // Two keys were sent, but the author doesn't count as audience.
  expect(audience).toBe(1)
  const path = `/api/stories/${id}`
  expect(await (await boris.request("GET", `${path}/file`)).text()).toBe("anna")
  expect((await feedOf(vera)).authors).toEqual([])
  for (const part of ["file", "views"]) await expect(vera.call("GET", `${path}/${part}`)).rejects.toEqual(refused)
  await expect(vera.call("POST", `${path}/view`, {})).rejects.toEqual(refused)

  // A view without a reaction takes none away.
  for (const body of [{}, { reaction: "🔥" }, {}]) await boris.call("POST", `${path}/view`, body)
  const { views } = await anna.call<StoryViewsReply>("GET", `${path}/views`)
  expect(views).toMatchObject([{ user: { id: boris.id }, reaction: "🔥" }])
  // Somebody else's delete doesn't fail, it just does nothing; the next line shows the story is
  // still there.
  await vera.call("DELETE", path)
  expect((await feedOf(anna)).mine).toMatchObject([{ id, views: 1 }])

  const hide = (hidden: boolean) => boris.call("POST", "/api/stories/hide", { author_id: anna.id, hidden })
  await hide(true)
  expect(await feedOf(boris)).toMatchObject({ authors: [], hidden: [{ id: anna.id }] })
  await hide(false)
  // The earlier view survives hiding, so the story returns as already seen.
  expect((await feedOf(boris)).authors).toMatchObject([{ unseen: false, stories: [{ id }] }])

  await anna.call("POST", `/api/users/${boris.id}/block`)
  expect((await feedOf(boris)).authors).toEqual([])
  // The block works in both directions: Boris can't reach Anna either, although he sent a key for
  // her.
  expect((await publish(boris, anna)).audience).toBe(0)

  const last = await publish(vera, anna)
  app.accounts.removeUser(vera.user)
  // Stories of a removed account go on the next one-second tick, so the clock has to move first.
  app.clock.advance(1000)
  await expect(anna.call("GET", `/api/stories/${last.id}/file`)).rejects.toEqual(refused)

  app.clock.advance(DAY)
  expect((await feedOf(anna)).mine).toEqual([])
  await expect(anna.call("GET", `${path}/file`)).rejects.toEqual(refused)
})
