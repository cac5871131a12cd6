/*
 * Publishes stories that last a day and are visible to the people given a key for them. Publishing
 * stores one record with a sealed key per reader; the feed, file and view routes check that record
 * through maySee, most of them by way of open. A view or reaction is written back into the same
 * record. A tick each second removes what has expired, and remove also drops the file and tells
 * the readers.
 */
import type { Sealed } from "../../contract/common.ts"
import type { PublishedReply, Story, StoryFeed, StoryKind, StoryViewsReply } from "../../contract/stories.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { dropFile, fileResponse, keepFile } from "../base/files.ts"
import { isSealed, keysOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { isBlockedBetween } from "../people/blocks.ts"
import { personFor } from "../people/people.ts"

interface StoryRecord {
  id: number
  user_id: number
  kind: StoryKind
  content: Sealed
  /** By reader, the author too. */
  keys: Record<string, Sealed>
  /**
   * Absent for text stories; publishing insists on a file for the other kinds.
   */
  file?: string
  created_at: number
  /**
   * At most one entry per reader, and none for the author.
   */
  views: { user_id: number; viewed_at: number; reaction?: string }[]
}

const LIFE_MS = DAY
const FILE_BYTES = 60 * 1024 * 1024

export function stories(app: Service) {
  const { http, state, clock, sockets, accounts } = app
  const table = state.table<StoryRecord>("stories")
  const hidden = state.table<{ id: string; user_id: number; author_id: number }>("hidden_stories")
  // The id joins reader and author, so hiding the same author twice keeps one row.
  const hides = (userId: number, authorId: number) => hidden.get(`${userId}:${authorId}`) !== undefined

  // Picks out the reader's own key and leaves the others behind. The number of views is included
  // for the author alone.
  const viewFor = (readerId: number, story: StoryRecord): Story => {
    const { id, kind, content, keys, file, created_at, views } = story
    return {
      id,
      kind,
      content,
      created_at,
      sealed_key: keys[readerId],
      has_file: file !== undefined,
      viewed: views.some(({ user_id }) => user_id === readerId),
      ...(story.user_id === readerId && { views: views.length }),
    }
  }
  /** Only who was given a key, and neither side has blocked the other. */
  const maySee = (readerId: number, { user_id, keys }: StoryRecord) =>
    user_id === readerId || (readerId in keys && !isBlockedBetween(app, user_id, readerId))
  // A story that is gone and one the reader may not see give the same 404, so the answer doesn't
  // reveal that it exists.
  const open = (readerId: number, id: unknown): StoryRecord => {
    const story = table.get(Number(id))
    if (!story || !maySee(readerId, story)) throw notFound("Истории больше нет")
    return story
  }
  // Object keys are strings, so they become numbers again before being compared with ids. The
  // author is among them if given a key.
  const readersOf = ({ keys }: StoryRecord) => Object.keys(keys).map(Number)
  const remove = (story: StoryRecord) => {
    table.remove(story.id)
    dropFile(state, story.file)
    sockets.sendTo(readersOf(story), "story:gone", () => ({ user_id: story.user_id, id: story.id }))
  }

  http.get("/api/stories", ({ user }): StoryFeed => {
    // Hiding affects the feed alone; maySee, which guards the file and view routes, takes no
    // notice of it.
    const seen = [...table.values()].filter((story) => maySee(user.id, story) && !hides(user.id, story.user_id))
    const byAuthor = new Map<number, Story[]>()
    for (const story of seen) {
      byAuthor.set(story.user_id, [...(byAuthor.get(story.user_id) ?? []), viewFor(user.id, story)])
    }
    const authors = [...byAuthor].flatMap(([id, list]) => {
      const author = accounts.users.get(id)
      if (!author || id === user.id) return []
      return [{ user: personFor(app, user.id, author), stories: list, unseen: list.some(({ viewed }) => !viewed) }]
    })
    const hiddenPeople = hidden
      .filter(({ user_id }) => user_id === user.id)
      .flatMap(({ author_id }) => accounts.users.get(author_id) ?? [])
    // Authors with something unseen come first. The sort is stable, so otherwise they keep the
    // order in which their stories were met.
    return {
      mine: byAuthor.get(user.id) ?? [],
      authors: authors.sort((a, b) => Number(b.unseen) - Number(a.unseen)),
      hidden: hiddenPeople.map((person) => personFor(app, user.id, person)),
    }
  })

  http.post(
    "/api/stories",
    async ({ user, form }): Promise<PublishedReply> => {
      const kind = String(form?.get("kind"))
      const content = form?.get("content")
      if ((kind !== "image" && kind !== "video" && kind !== "text") || !isSealed(content))
        throw badInput("Пустая история")
      const keys = keysOf(JSON.parse(String(form?.get("keys") ?? "[]")))
      const file = form?.get("file")
      const bytes = file instanceof File ? new Uint8Array(await file.arrayBuffer()) : undefined
      // Refuses both mismatches. Text with a file compares true with false, an image without one
      // false with true; either way they differ and it throws.
      if ((kind === "text") !== (bytes === undefined)) throw badInput("История без файла")
      if (bytes && bytes.length > FILE_BYTES) throw new Failure(413, "Файл истории больше 60 МБ", "FILE_TOO_BIG")
      // Keys for unknown accounts, or where either side has blocked the other, are dropped
      // silently, so the story is still published to the rest.
      const readers = keys.filter(
        ({ user_id }) => accounts.users.get(user_id) && !isBlockedBetween(app, user_id, user.id),
      )
      const story = table.put({
        id: state.nextId("stories"),
        user_id: user.id,
        kind,
        content,
        created_at: clock.now(),
        views: [],
        keys: Object.fromEntries(readers.map(({ user_id, sealed_key }) => [user_id, sealed_key])),
        file: bytes && keepFile(state, bytes),
      })
      // Carries just the author's id; the story itself has to be fetched.
      sockets.sendTo(readersOf(story), "story:new", () => ({ user_id: user.id }))
      // Keys for 1, 2 and 3 on a story by 1 give an audience of 2.
      return { id: story.id, audience: readersOf(story).filter((id) => id !== user.id).length }
    },
    { limit: FILE_BYTES + 1024 * 1024 },
  )

  http.get("/api/stories/:id{[0-9]+}/file", ({ user, params }) => {
    const { file } = open(user.id, params.id)
    // A text story has no file and ends here, even for its author.
    if (!file) throw notFound("Истории больше нет")
    return fileResponse(state, file)
  })

  http.post("/api/stories/:id{[0-9]+}/view", ({ user, params, body }) => {
    const story = open(user.id, params.id)
    if (story.user_id === user.id) return
    const reaction = typeof body.reaction === "string" ? body.reaction.slice(0, 16) : undefined
    const known = story.views.find(({ user_id }) => user_id === user.id)
    // For {}, a reaction, then {} again: the first adds the entry, the second sets the reaction,
    // the third stops here and leaves it in place. Returning early also spares a write and an
    // event.
    if (known && (!reaction || known.reaction === reaction)) return
    if (known) known.reaction = reaction
    else story.views.push({ user_id: user.id, viewed_at: clock.now(), reaction })
    table.put(story)
    // The reader is told as well as the author, so their other devices can catch up.
    sockets.sendTo([story.user_id, user.id], "story:view", () => ({ id: story.id }))
  })

  http.get("/api/stories/:id{[0-9]+}/views", ({ user, params }): StoryViewsReply => {
    const story = open(user.id, params.id)
    // open lets in any reader with a key, but who has viewed is for the author alone.
    if (story.user_id !== user.id) throw notFound("Истории больше нет")
    const views = story.views.flatMap(({ user_id, ...view }) => {
      const person = accounts.users.get(user_id)
      return person ? [{ ...view, user: personFor(app, user.id, person) }] : []
    })
    return { views, audience: readersOf(story).filter((id) => id !== user.id).length }
  })

  http.delete("/api/stories/:id{[0-9]+}", ({ user, params }) => {
    const story = table.get(Number(params.id))
    // A missing story and somebody else's both end quietly, with nothing removed.
    if (story?.user_id === user.id) remove(story)
  })

  http.post("/api/stories/hide", ({ user, body }) => {
    const author_id = Number(body.author_id)
    const id = `${user.id}:${author_id}`
    // Only a literal false unhides; anything else hides, provided the author exists and isn't the
    // caller.
    if (body.hidden === false) hidden.remove(id)
    else if (author_id !== user.id && accounts.users.get(author_id)) hidden.put({ id, user_id: user.id, author_id })
  })

  clock.everySecond(() => {
    const oldest = clock.now() - LIFE_MS
    // Works on a copy because remove changes the table during the loop. A story made at 1000 goes
    // on the first tick at or after 1000 + LIFE_MS.
    for (const story of [...table.values()]) {
      // Stories go after a day, and with their author's account.
      if (story.created_at <= oldest || !accounts.users.get(story.user_id)) remove(story)
    }
  })
}
