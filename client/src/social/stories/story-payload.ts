import type { Story, StoryKind } from "@contract/stories.ts"
import { cutPiles, dataImage, LONGEST_LINE } from "@/conversation/shared/payload.ts"

/** What is sealed in a story. */
export interface StoryPayload {
  t: StoryKind
  text?: string
  /** One of `STORY_COLORS`. */
  bg?: string
  caption?: string
  /** Type of the file. */
  mime?: string
  w?: number | null
  h?: number | null
  duration_ms?: number
  /** A video's first frame: a data URL. */
  thumb?: string
  /** A picture over the video; its bytes are the last ones of the file. */
  ov?: { len: number; mime: string }
}

export const STORY_COLORS = ["#1f8a5b", "#7c3aed", "#e11d48", "#0ea5e9", "#f59e0b", "#111827"] as const

/** White words could not be read on these. */
export const isBright = (color?: string): boolean => color === "#0ea5e9" || color === "#f59e0b"

export const STORY_LIMITS = { seconds: 60, bytes: 60 * 1024 * 1024 }

export const STORY_KINDS: Record<StoryKind, string> = { image: "Фото", video: "Видео", text: "Текст" }

/** What another person sealed, field by field: any text may stand in any place. Null when it is no story. */
export function readStoryPayload(value: unknown): StoryPayload | null {
  const { t, text, bg, caption, mime, duration_ms, thumb, ov } = (value ?? {}) as Record<keyof StoryPayload, unknown>
  if (typeof t !== "string" || !Object.hasOwn(STORY_KINDS, t)) return null
  const words = (from: unknown) =>
    typeof from === "string" && from ? cutPiles(from).slice(0, LONGEST_LINE) : undefined
  const { len, mime: layerMime } = (ov ?? {}) as Record<string, unknown>
  return {
    t: t as StoryKind,
    text: words(text),
    // Any other background could be a picture, and its host would learn who reads the story.
    bg: STORY_COLORS.find((color) => color === bg) ?? STORY_COLORS[0],
    caption: words(caption),
    mime: typeof mime === "string" ? mime : undefined,
    duration_ms: Number(duration_ms) || undefined,
    thumb: dataImage(thumb),
    ov: Number(len) > 0 ? { len: Number(len), mime: layerMime === "image/webp" ? layerMime : "image/png" } : undefined,
  }
}

/** The text is too long for large letters. */
export const isLongText = (text = ""): boolean => text.length > 300

export function timeAgo(time: number): string {
  const minutes = Math.max(0, Math.round((Date.now() - time) / 60_000))
  if (minutes < 1) return "только что"
  return minutes < 60 ? `${minutes} мин назад` : `${Math.floor(minutes / 60)} ч назад`
}

/** Where somebody's stories go on: at the first that wasn't seen. */
export const firstUnseenStory = (stories: Story[], mine: boolean): number =>
  mine
    ? 0
    : Math.max(
        0,
        stories.findIndex(({ viewed }) => !viewed),
      )
