/*
 * Lists the stories that failed to upload, each with its reason, to be retried or deleted. Both
 * buttons act on the shared `storyJobs`, and the rows follow from it.
 */
import { useEffect } from "react"
import { useStore } from "zustand"
import { Row, Sheet } from "@/core/ui/kit.ts"
import css from "./stories.module.css"
import { dropStoryJob, retryStoryJob, storyJobs } from "./story-jobs.ts"
import { STORY_KINDS } from "./story-payload.ts"

export function StoryFailuresSheet({ onClose }: { onClose: () => void }) {
  // Filtered outside the selector: a new array from there on each call would look like a change of
  // the store each time.
  const jobs = useStore(storyJobs).filter(({ phase }) => phase === "error")
  const isEmpty = jobs.length === 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    // A retry also takes its row away, since the job goes back to "prepare" at once. With the last
    // row the sheet closes.
    if (isEmpty) onClose()
  }, [isEmpty])
  return (
    <Sheet open title="История не загрузилась" onClose={onClose}>
      <div className="list">
        {jobs.map(({ id, kind, error }) => (
          <Row key={id} title={STORY_KINDS[kind]} sub={error}>
            <div className={css.choices}>
              <button type="button" className="btn primary sm" onClick={() => retryStoryJob(id)}>
                Повторить
              </button>
              <button type="button" className="btn ghost sm" onClick={() => dropStoryJob(id)}>
                Удалить
              </button>
            </div>
          </Row>
        ))}
      </div>
    </Sheet>
  )
}
