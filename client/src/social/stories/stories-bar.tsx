/*
 * Draws the row of story circles over the chats: the person's own first, then one for each author
 * in the feed. Two stores stand behind it: `storyFeed` has what can be watched, `storyJobs` what
 * is still being published or has failed. One effect keeps the feed fresh by calling `loadStories`
 * on mount, on a timer, on server events and after a publication. A press on a circle opens a
 * window through `openWindow`; nothing is played or uploaded here.
 */
import { useEffect } from "react"
import { useStore } from "zustand"
import { listen } from "@/core/base/window-events.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Icon, useToast } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import { openWindow, type StoryGroup } from "../shared/list-windows.ts"
import { wheelSideways } from "../wheel-sideways.ts"
import { loadStories, storyFeed } from "./feed.ts"
import css from "./stories.module.css"
import { onStoryPublished, type StoryJob, storyJobs } from "./story-jobs.ts"

const RELOAD_MS = 5 * 60_000

/**
 * The rounding is needed even though jobs keep whole hundredths: 0.29 * 100 is 28.999999999999996
 * in floating point, and 29 is shown.
 */
const percentOf = ({ progress }: StoryJob) => Math.round(progress * 100)

/**
 * A percentage while preparing is shown only for a video whose progress has left 0. A photo, a
 * text or a video that has just begun reads "Подготовка…", so no label stands at 0% before the
 * work can be measured.
 */
function statusOf(job: StoryJob): string {
  if (job.phase === "error") return "Не загрузилась"
  if (job.phase === "upload") return `Загрузка ${percentOf(job)}%`
  return job.kind === "video" && job.progress > 0 ? `Сжатие ${percentOf(job)}%` : "Подготовка…"
}

/** A failure is never covered by something newer. */
const shownJob = (jobs: readonly StoryJob[]) => jobs.find(({ phase }) => phase === "error") ?? jobs.at(-1)

export function StoriesBar() {
  const app = useAppStore()
  const toast = useToast()
  const user = useApp((state) => state.user)
  const feed = useStore(storyFeed, (state) => state.feed)
  const jobs = useStore(storyJobs)

  useEffect(() => {
    // The stories of before stay when the new ones can't be had.
    const load = () => void loadStories().catch(() => {})
    // The event also fires when the page is hidden, and only the return is worth a request.
    const onLook = () => document.visibilityState === "visible" && load()
    load()
    const timer = setInterval(load, RELOAD_MS)
    document.addEventListener("visibilitychange", onLook)
    const { on } = app.getState()
    // Each entry is the function that ends its subscription, so a new one belongs in this list, or
    // it would live on after the bar is gone.
    const stops = [
      on("story:new", load),
      on("story:gone", load),
      on("story:view", load),
      // What came and went while the connection was silent.
      listen("vm:socket-connect", load),
      onStoryPublished(({ audience }) => {
        // The job has already left `storyJobs` by now, so the own circle needs the new feed to
        // show the story.
        load()
        const who =
          audience > 0
            ? `История опубликована на 24 часа · видят контакты: ${audience}`
            : "История опубликована — пока её видите только вы"
        toast(who, "success")
      }),
    ]
    return () => {
      clearInterval(timer)
      document.removeEventListener("visibilitychange", onLook)
      for (const stop of stops) stop()
    }
  }, [app, toast])

  const mine = feed?.mine ?? []
  const authors = feed?.authors ?? []
  const job = shownJob(jobs)
  const failed = jobs.filter(({ phase }) => phase === "error")
  // Opens all groups at once and starts at the pressed one. Own stories, if there are some, take
  // index 0 and shift the authors by one: the third author starts at 3 with them and at 2 without.
  // The callers pass only ids that have a group, or `findIndex` would give -1.
  const watch = (userId: number) => {
    const own: StoryGroup[] = mine.length > 0 ? [{ user, stories: mine, mine: true }] : []
    const groups = [...own, ...authors.map(({ user, stories }) => ({ user, stories, mine: false }))]
    openWindow({ kind: "stories", groups, start: groups.findIndex((group) => group.user.id === userId) })
  }
  // Order matters: a failure comes before everything, since this press is where it can be retried
  // or dropped. Stories already published open even while another is loading; the toast is for a
  // first story still on its way.
  const pressOwn = () => {
    if (failed.length > 0) openWindow({ kind: "failures" })
    else if (mine.length > 0) watch(user.id)
    else if (job) toast(`История загружается: ${statusOf(job).toLowerCase()}`, "info")
    else openWindow({ kind: "composer" })
  }
  return (
    // A swipe from the screen's edge that begins on ".folders" scrolls it instead of going back.
    <section ref={wheelSideways} className={`folders ${css.bar}`} aria-label="Истории">
      <div className={`${css.circle} ${css.own}`}>
        <button type="button" className={css.face} onClick={pressOwn}>
          <span className={cls(css.ring, !job && mine.length > 0 && css.fresh)}>
            <Avatar user={user} size={56} />
            {job && <StoryProgressRing job={job} />}
          </span>
          <span className={css.label}>{job ? statusOf(job) : mine.length > 0 ? "Моя история" : "Добавить"}</span>
        </button>
        {job?.phase === "error" ? (
          <i className={cls(css.badge, css.red)}>!</i>
        ) : (
          <button
            type="button"
            className={css.badge}
            aria-label="Новая история"
            onClick={() => openWindow({ kind: "composer" })}
          >
            <Icon name="plus" size={14} stroke={3} />
          </button>
        )}
      </div>
      {authors.map(({ user: author, unseen }) => (
        <div key={author.id} className={css.circle}>
          <button type="button" className={css.face} onClick={() => watch(author.id)}>
            <span className={cls(css.ring, unseen ? css.fresh : css.seen)}>
              <Avatar user={author} size={56} />
            </span>
            <span className={css.label}>{peerName(author)}</span>
          </button>
        </div>
      ))}
      {feed && authors.length === 0 && (
        <p className={css.hint}>Истории на 24 часа видят только ваши контакты. Зашифрованы — сервер их не видит</p>
      )}
    </section>
  )
}

const RADIUS = 31
/**
 * About 194.8, the whole way round, in units of the `viewBox`.
 */
const LENGTH = 2 * Math.PI * RADIUS

/**
 * One dash is drawn, followed by a gap as long as the whole circle, so no second dash can appear.
 * An upload at 0.5 draws about 97.4 of 194.8. At least 0.03 is drawn, to leave something visible
 * at 0. Work of unknown length shows a fixed 0.28 that spins, and a failure closes the circle.
 */
function StoryProgressRing({ job }: { job: StoryJob }) {
  const { phase, kind, progress } = job
  const isFailed = phase === "error"
  const isKnown = phase === "upload" || (kind === "video" && progress > 0)
  const drawn = isFailed ? 1 : isKnown ? Math.max(0.03, progress) : 0.28
  return (
    <svg
      aria-hidden="true"
      viewBox="0 0 66 66"
      className={cls(css.progress, isFailed && css.failed, !isKnown && !isFailed && css.spinning)}
    >
      <circle cx="33" cy="33" r={RADIUS} strokeDasharray={`${drawn * LENGTH} ${LENGTH}`} />
    </svg>
  )
}
