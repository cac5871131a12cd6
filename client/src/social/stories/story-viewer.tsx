import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { type PointerEvent, useEffect, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useUnseen } from "@/core/hooks/use-unseen.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, askConfirm, Icon, IconBtn, Layer, Modal, Spinner } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { peerName } from "@/core/ui/person.ts"
import { isForAnother } from "@/core/ui/second-press.ts"
import { ReportSheet } from "@/screens.ts"
import type { StoryGroup } from "../shared/list-windows.ts"
import type { ReportTarget } from "../shared/report-target.ts"
import { viewStory } from "./feed.ts"
import { deleteStory, type OpenStory, openStory } from "./open-story.ts"
import css from "./stories.module.css"
import { StoryMenu } from "./story-menu.tsx"
import { firstUnseenStory, isBright, isLongText, STORY_KINDS, timeAgo } from "./story-payload.ts"
import { StoryReply } from "./story-reply.tsx"
import { StoryViewsSheet } from "./story-views-sheet.tsx"

const STORY_DURATIONS = { image: 5000, text: 6000, video: 5000 }
const TICK_MS = 50
const HOLD_MS = 220

interface Props {
  groups: StoryGroup[]
  startGroup: number
  onSeen: (id: number) => void
  /** A story was deleted. */
  onChanged: () => void
  onClose: () => void
}

/** Plays the stories of one author after another. */
export function StoryViewer({ groups, startGroup, onSeen, onChanged, onClose }: Props) {
  const [place, setPlace] = useState(() => {
    const group = groups[startGroup]
    return { group: startGroup, index: group ? firstUnseenStory(group.stories, group.mine) : 0, again: 0 }
  })
  const [deleted, setDeleted] = useState<ReadonlySet<number>>(new Set())
  const seen = useRef(new Set<number>()).current
  const group = groups[place.group]
  const storiesOf = ({ stories }: StoryGroup) =>
    stories.flatMap((story) => (deleted.has(story.id) ? [] : { ...story, viewed: story.viewed || seen.has(story.id) }))
  const stories = group ? storiesOf(group) : []
  const index = Math.min(place.index, stories.length - 1)
  const story = stories[index]

  useEffect(() => {
    if (!story) onClose()
  }, [story, onClose])
  if (!group || !story) return null

  const goOn = () => {
    const next = groups[place.group + 1]
    if (index + 1 < stories.length) setPlace({ ...place, index: index + 1 })
    else if (next) setPlace({ ...place, group: place.group + 1, index: firstUnseenStory(storiesOf(next), next.mine) })
    else onClose()
  }
  const goBack = () => {
    const before = groups[place.group - 1]
    if (index > 0) setPlace({ ...place, index: index - 1 })
    else if (before) setPlace({ ...place, group: place.group - 1, index: before.stories.length - 1 })
    else setPlace({ ...place, again: place.again + 1 })
  }
  return (
    <Layer>
      <OneStory
        key={`${story.id}:${place.again}`}
        group={group}
        story={story}
        bars={{ count: stories.length, index }}
        onSeen={(id) => {
          seen.add(id)
          onSeen(id)
        }}
        onNext={goOn}
        onBack={goBack}
        onDeleted={() => {
          setDeleted(new Set([...deleted, story.id]))
          onChanged()
        }}
        onClose={onClose}
      />
    </Layer>
  )
}

interface OneProps {
  group: StoryGroup
  story: Story
  bars: { count: number; index: number }
  onSeen: (id: number) => void
  onNext: () => void
  onBack: () => void
  onDeleted: () => void
  onClose: () => void
}

function OneStory({ group, story, bars, onSeen, onNext, onBack, onDeleted, onClose }: OneProps) {
  const { user, mine } = group
  const video = useRef<HTMLVideoElement>(null)
  const [opened, setOpened] = useState<OpenStory | null>(null)
  const [error, setError] = useState("")
  const [progress, setProgress] = useState(0)
  const [held, setHeld] = useState(false)
  const [replying, setReplying] = useState(false)
  const [sheet, setSheet] = useState<"menu" | "views" | "report" | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each story is drawn anew
  useEffect(() => {
    let wanted = true
    openStory(story, user).then(
      (next) => wanted && setOpened(next),
      (reason) => wanted && setError((reason as Error).message),
    )
    if (!mine && !story.viewed) {
      void viewStory(story.id)
      onSeen(story.id)
    }
    return () => {
      wanted = false
    }
  }, [])

  const [remove, removing] = useAction(async () => {
    const sure = await askConfirm({
      title: "Удалить историю?",
      text: "Её больше никто не увидит.",
      confirmLabel: "Удалить",
      danger: true,
    })
    if (!sure) return
    await deleteStory(story.id)
    onDeleted()
  })

  const busy = replying || removing || sheet !== null
  const unseen = useUnseen()
  const paused = held || busy || !opened || unseen
  const isVideo = opened?.payload.t === "video"
  const current = useRef({ onNext, onBack })
  current.current = { onNext, onBack }

  useEffect(() => {
    if (paused || isVideo) return
    const whole = STORY_DURATIONS[story.kind]
    let last = performance.now()
    const timer = setInterval(() => {
      const now = performance.now()
      const passed = now - last
      last = now
      setProgress((old) => Math.min(1, old + passed / whole))
    }, TICK_MS)
    return () => clearInterval(timer)
  }, [paused, isVideo, story.kind])

  useEffect(() => {
    const player = video.current
    if (!player || !isVideo) return
    if (paused) return player.pause()
    player.play().catch(({ name }) => {
      if (name !== "NotAllowedError") return
      // Without a press on the page, browsers play only what makes no sound.
      player.muted = true
      player.play().catch(() => {})
    })
    // It stays in the page when an open chat hides what lies over the list.
    return () => player.pause()
  }, [paused, isVideo])

  useEffect(() => {
    if (progress >= 1) current.current.onNext()
  }, [progress])

  useEffect(() => {
    if (busy) return
    const onKey = (event: KeyboardEvent) => {
      const { key, target } = event
      if (key === "ArrowRight") current.current.onNext()
      if (key === "ArrowLeft") current.current.onBack()
      if (key !== " " || (target as Element).closest("button")) return
      event.preventDefault()
      setHeld(true)
    }
    const letGo = ({ key }: KeyboardEvent) => key === " " && setHeld(false)
    window.addEventListener("keydown", onKey)
    window.addEventListener("keyup", letGo)
    return () => {
      window.removeEventListener("keydown", onKey)
      window.removeEventListener("keyup", letGo)
    }
  }, [busy])

  const onPress = (event: PointerEvent<HTMLDivElement>) => {
    if (!event.isPrimary || event.button > 0) return
    const { left, width } = event.currentTarget.getBoundingClientRect()
    const isLeft = event.clientX - left < width / 3
    // While something is being written, a tap only takes the focus away.
    const isWriting = replying
    const began = performance.now()
    const timer = setTimeout(() => setHeld(true), HOLD_MS)
    const end = (release: globalThis.PointerEvent) => {
      clearTimeout(timer)
      setHeld(false)
      window.removeEventListener("pointerup", end)
      window.removeEventListener("pointercancel", end)
      if (isWriting || release.type === "pointercancel" || performance.now() - began >= HOLD_MS) return
      // Whoever opens the stories with a double tap has not seen the first one.
      if (isForAnother(release)) return
      if (isLeft) current.current.onBack()
      else current.current.onNext()
    }
    window.addEventListener("pointerup", end)
    window.addEventListener("pointercancel", end)
  }

  const onBroken = () => {
    setOpened(null)
    setError("Не удалось открыть")
  }

  const name = mine ? "Моя история" : peerName(user)
  const payload = opened?.payload
  return (
    <Modal className={`lightbox ${css.viewer}`} label={name} level={LEVELS.viewer} onClose={onClose}>
      <div className={css.bars}>
        {Array.from({ length: bars.count }, (_, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
          <i key={at}>
            <i style={{ width: `${at < bars.index ? 100 : at > bars.index ? 0 : progress * 100}%` }} />
          </i>
        ))}
      </div>
      <header className={css.top}>
        <Avatar user={user} size={34} />
        <span className={css.author}>
          <b>{name}</b>
          <time>{timeAgo(story.created_at)}</time>
        </span>
        <IconBtn name="more" title="Ещё" onClick={() => setSheet("menu")} />
        <IconBtn name="close" title="Закрыть" wayBack onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys and Space do the same */}
      <div
        className={css.stage}
        data-way-back
        onPointerDown={onPress}
        onContextMenu={(event) => event.preventDefault()}
      >
        {!opened && (error ? <p className={css.error}>{error}</p> : <Spinner size={30} />)}
        {payload?.t === "text" && (
          <div
            data-way-back
            className={cls(css.words, isLongText(payload.text) && css.long, isBright(payload.bg) && css.bright)}
            style={{ background: payload.bg }}
          >
            {payload.text}
          </div>
        )}
        {payload?.t === "image" && opened?.url && <img src={opened.url} alt="" draggable={false} onError={onBroken} />}
        {isVideo && opened?.url && (
          <>
            {/* biome-ignore lint/a11y/useMediaCaption: what people film has none */}
            <video
              ref={video}
              src={opened.url}
              poster={payload?.thumb}
              playsInline
              onTimeUpdate={({ currentTarget: { currentTime, duration } }) => {
                // A recorded file doesn't know its length.
                const whole = Number.isFinite(duration) ? duration : (payload?.duration_ms ?? 0) / 1000
                if (whole) setProgress(Math.min(0.999, currentTime / whole))
              }}
              onEnded={() => setProgress(1)}
              onError={onBroken}
            />
            {opened.overlay && <img className={css.overlay} src={opened.overlay} alt="" draggable={false} />}
          </>
        )}
        {payload?.caption && <p className={css.caption}>{payload.caption}</p>}
      </div>
      {mine ? (
        <footer className={css.bottom}>
          <button
            type="button"
            className={css.views}
            aria-label={`Просмотры: ${story.views ?? 0}`}
            onClick={() => setSheet("views")}
          >
            <Icon name="eye" size={20} />
            {story.views ?? 0}
          </button>
          <button type="button" className="btn danger sm" onClick={() => void remove()}>
            Удалить
          </button>
        </footer>
      ) : (
        <StoryReply author={user} story={story} opened={opened} onReplying={setReplying} />
      )}
      {sheet === "views" && <StoryViewsSheet story={story} onClose={() => setSheet(null)} />}
      {sheet === "menu" && (
        <StoryMenu
          user={user}
          mine={mine}
          name={name}
          onRemove={() => void remove()}
          onReport={() => setSheet("report")}
          onLeave={onClose}
          onClose={() => setSheet(null)}
        />
      )}
      {sheet === "report" && (
        <ReportSheet target={reportOf(story, opened, user, name)} onClose={() => setSheet(null)} />
      )}
    </Modal>
  )
}

function reportOf(story: Story, opened: OpenStory | null, { id }: User, title: string): ReportTarget {
  const { text, caption } = opened?.payload ?? {}
  const about = (text || caption)?.slice(0, 600) || "без подписи"
  const kind = STORY_KINDS[story.kind].toLowerCase()
  const attachNote = `История (${kind}, ${timeAgo(story.created_at)}): ${about}`
  return { product: "user", kind: "story", id, title, block: id, attachNote }
}
