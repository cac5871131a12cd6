/*
 * The foot of the story viewer, where a person answers with words or one of six reactions. Both go
 * through `sendStoryReply` as a message to the author; a reaction is also reported with
 * `viewStory`. While the field has focus or words are being sent, `onReplying` tells the parent.
 */
import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { useEffect, useRef, useState } from "react"
import { tellFailure, useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { viewStory } from "./feed.ts"
import type { OpenStory } from "./open-story.ts"
import { sendStoryReply } from "./send-story-reply.ts"
import css from "./stories.module.css"

const STORY_REACTIONS = ["❤️", "🔥", "😂", "😮", "😢", "👍"]
const REPLY_MAX = 2000

interface Props {
  author: User
  story: Story
  opened: OpenStory | null
  onReplying: (on: boolean) => void
}

/** Words or a reaction to the author, in the chat between the two. */
export function StoryReply({ author, story, opened, onReplying }: Props) {
  const app = useAppStore()
  const toast = useToast()
  const field = useRef<HTMLInputElement>(null)
  const [text, setText] = useDraft(`story_${story.id}`)
  // `send` closes over the text of its own render; this ref has the newest, so the two can be
  // compared after the wait.
  const typed = useRef(text)
  typed.current = text
  const [focused, setFocused] = useState(false)
  const [send, sending] = useAction(async () => {
    await sendStoryReply(app, author, story, opened?.payload, { text: text.trim() })
    // What was typed meanwhile is the next one.
    if (typed.current === text) {
      setText("")
      field.current?.blur()
    }
    toast("Ответ отправлен в личные сообщения", "success")
  })
  // Sending counts too: the field may lose focus before the answer is there.
  const isBusy = focused || sending
  useEffect(() => onReplying(isBusy), [isBusy, onReplying])
  // While the field has focus, dismissing only takes the focus away.
  useDismiss(LEVELS.viewer, () => field.current?.blur(), focused)

  // Runs outside `useAction`, so it has to report its own failure, and a second press isn't held
  // back while the first is sending.
  const react = async (reaction: string) => {
    // Not awaited: the message to the author goes out without waiting for it.
    void viewStory(story.id, reaction)
    try {
      await sendStoryReply(app, author, story, opened?.payload, { text: reaction, reaction })
      toast("Реакция отправлена", "success")
    } catch (error) {
      tellFailure(toast, error)
    }
  }
  return (
    <footer className={css.bottom}>
      <div className={css.reactions}>
        {STORY_REACTIONS.map((emoji) => (
          <button key={emoji} type="button" onClick={() => void react(emoji)}>
            {emoji}
          </button>
        ))}
      </div>
      <form onSubmit={inPage(() => void send())}>
        <input
          ref={field}
          className="input"
          maxLength={REPLY_MAX}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onFocus={() => setFocused(true)}
          onBlur={() => setFocused(false)}
          placeholder="Ответить…"
          aria-label="Ответить"
        />
        <button type="submit" className={css.send} aria-label="Отправить" disabled={sending || !text.trim()}>
          <Icon name="send" size={20} />
        </button>
      </form>
    </footer>
  )
}
