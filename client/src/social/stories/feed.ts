import type { StoryFeed, StoryViewsReply } from "@contract/stories.ts"
import { createStore } from "zustand/vanilla"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"

/** As last loaded: the bar shows it at once when it is drawn again. */
export const storyFeed = createStore<{ feed: StoryFeed | null }>(() => ({ feed: null }))

let asked = 0
/** Which question the feed shown answers: on a slow line an older answer may come after it. */
let shown = 0
onAccountWipe(() => {
  shown = ++asked
  storyFeed.setState({ feed: null })
})

export async function loadStories(): Promise<StoryFeed> {
  const mine = ++asked
  const feed = await api<StoryFeed>("/api/stories")
  if (mine > shown) {
    shown = mine
    storyFeed.setState({ feed })
  }
  return feed
}

/** Until the next load tells it too. */
export function markStorySeen(id: number): void {
  const { feed } = storyFeed.getState()
  if (!feed) return
  const authors = feed.authors.map((author) => {
    const stories = author.stories.map((story) => (story.id === id ? { ...story, viewed: true } : story))
    return { ...author, stories, unseen: stories.some(({ viewed }) => !viewed) }
  })
  storyFeed.setState({ feed: { ...feed, authors } })
}

export const viewStory = (id: number, reaction?: string) =>
  api(`/api/stories/${id}/view`, { method: "POST", body: reaction ? { reaction } : {} }).catch(() => {})

export const loadStoryViews = (id: number, signal: AbortSignal) =>
  api<StoryViewsReply>(`/api/stories/${id}/views`, { signal })

export const hideStoryAuthor = (author_id: number, hidden = true) =>
  api("/api/stories/hide", { method: "POST", body: { author_id, hidden } })
