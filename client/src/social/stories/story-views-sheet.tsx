import type { Story } from "@contract/stories.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { Avatar, Empty, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { loadStoryViews } from "./feed.ts"
import { timeAgo } from "./story-payload.ts"

/** Who has seen one of one's own stories. */
export function StoryViewsSheet({ story, onClose }: { story: Story; onClose: () => void }) {
  const { data, error, reload } = useLoad((signal) => loadStoryViews(story.id, signal), [story.id])
  const title = data ? `Просмотрели: ${data.views.length} из ${data.audience}` : "Просмотры"
  return (
    <Sheet open title={title} className="over-viewer" onClose={onClose}>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data?.views.length === 0 && <Empty icon="eye" text="Пока никто не посмотрел" />}
      {data && data.views.length > 0 && (
        <div className="list">
          {data.views.map(({ user, viewed_at, reaction }) => (
            <Row
              key={user.id}
              left={<Avatar user={user} size={38} />}
              title={user.display_name}
              sub={timeAgo(viewed_at)}
              right={reaction}
            />
          ))}
        </div>
      )}
    </Sheet>
  )
}
