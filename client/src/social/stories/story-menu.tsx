/*
 * Shows what can be done with an open story: delete one's own, or hide, report or block the author
 * of another's. Hiding and blocking are done here and end in `onLeave`; deleting and reporting are
 * left to the parent through its callbacks.
 */
import type { User } from "@contract/user.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { askConfirm, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { hideStoryAuthor } from "./feed.ts"

interface Props {
  user: User
  mine: boolean
  name: string
  onRemove: () => void
  onReport: () => void
  /**
   * Called only after hiding or blocking has succeeded; a failure throws before it and leaves the
   * menu open.
   */
  onLeave: () => void
  onClose: () => void
}

export function StoryMenu({ user, mine, name, onRemove, onReport, onLeave, onClose }: Props) {
  const app = useAppStore()
  const toast = useToast()
  const [hide] = useAction(async () => {
    await hideStoryAuthor(user.id)
    toast(`Истории ${user.display_name} больше не покажутся. Вернуть — Настройки → Приватность`, "success")
    onLeave()
  })
  // A refusal in the dialog returns early, with the menu still there to choose something else.
  const [block] = useAction(async () => {
    const sure = await askConfirm({
      title: `Заблокировать ${user.display_name}?`,
      text: "Не сможет писать и звонить вам, вы не увидите истории друг друга.",
      confirmLabel: "Заблокировать",
      danger: true,
    })
    if (!sure) return
    await app.getState().blockUser(user.id, true)
    toast("Заблокирован", "success")
    onLeave()
  })
  return (
    <Sheet open title={name} className="over-viewer" onClose={onClose}>
      <div className="list">
        {mine ? (
          <Row
            icon="trash"
            danger
            title="Удалить историю"
            onClick={() => {
              // The menu goes first, so it doesn't stand over whatever `onRemove` brings up.
              onClose()
              onRemove()
            }}
          />
        ) : (
          <>
            <Row icon="eyeOff" title="Не показывать истории" sub="Человек не узнает" onClick={() => void hide()} />
            <Row icon="warn" title="Пожаловаться" onClick={onReport} />
            <Row icon="ban" danger title="Заблокировать" onClick={() => void block()} />
          </>
        )}
      </div>
    </Sheet>
  )
}
