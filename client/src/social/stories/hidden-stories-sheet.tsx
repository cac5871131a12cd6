/*
 * Lists the authors whose stories are hidden and lets the person show them again. The list is
 * taken from the feed reply, so opening the sheet also refreshes the feed store that `loadStories`
 * fills. After that the sheet works on its own copy of the list.
 */
import type { User } from "@contract/user.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { Avatar, Empty, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { hideStoryAuthor, loadStories } from "./feed.ts"

/** Whose stories the person doesn't see, with a way back. */
export function HiddenStoriesSheet({ onClose }: { onClose: () => void }) {
  const toast = useToast()
  const { data, error, reload, setData } = useLoad(async () => (await loadStories()).hidden, [])
  // The row goes after the server has agreed: if the request fails, the lines below it don't run
  // and the author stays listed. `busy` is shared by the buttons of all rows, so they rest
  // together while one author is being shown again.
  const [show, busy] = useAction(async ({ id }: User) => {
    await hideStoryAuthor(id, false)
    setData((old = []) => old.filter((author) => author.id !== id))
    toast("Истории снова будут показываться", "success")
  })
  return (
    <Sheet open title="Скрытые истории" onClose={onClose}>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data?.length === 0 && <Empty icon="eyeOff" text="Вы ничьи истории не скрывали" />}
      {data && data.length > 0 && (
        <div className="list">
          {data.map((user) => (
            <Row
              key={user.id}
              left={<Avatar user={user} size={38} />}
              title={user.display_name}
              sub={`@${user.username}`}
              right={
                <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void show(user)}>
                  Показывать
                </button>
              }
            />
          ))}
        </div>
      )}
    </Sheet>
  )
}
