import type { CommentReply, CommentsReply, PostComment } from "@contract/channels.ts"
import type { Chat } from "@contract/chat.ts"
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react"
import { isChatAdmin } from "@/conversation/shared/chat-rights.ts"
import { RichText } from "@/conversation/shared/rich-text.tsx"
import { formatTime } from "@/core/base/dates.ts"
import { listen } from "@/core/base/window-events.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Empty, Icon, IconBtn, PremiumStar, Sheet, Waiting } from "@/core/ui/kit.ts"
import css from "./comments.module.css"

const GONE = "Удалённый аккаунт"
const QUOTE_MAX = 80
const TEXT_MAX = 2000

/** So close to the end the reader follows what is new. */
const NEAR_END_PX = 80

const quoteOf = ({ user, text }: PostComment) =>
  `${user?.display_name ?? ""}: ${text.length > QUOTE_MAX ? `${text.slice(0, QUOTE_MAX)}…` : text}`

// What is typed outlives the sheet, so whether it was sent must too.
const effects = new Map<number, ReturnType<typeof oneEffect>>()
onAccountWipe(() => effects.clear())

interface Props {
  chat: Chat
  postId: number
  onClose: () => void
}

export function Comments(props: Props) {
  return (
    <Sheet open tall title="Комментарии" onClose={props.onClose}>
      <Thread {...props} />
    </Sheet>
  )
}

interface Listed {
  /** By id: the answer of a send and its event bring the same comment, whichever comes first. */
  comments: ReadonlyMap<number, PostComment>
  more: boolean
}

function Thread({ chat, postId }: Props) {
  const path = `/api/channels/${chat.id}/posts/${postId}/comments`
  const app = useAppStore()
  const myId = useApp(({ user }) => user.id)
  const [listed, setListed] = useState<Listed>({ comments: new Map(), more: false })
  const [loaded, setLoaded] = useState(false)
  const [error, setError] = useState<Error | null>(null)
  const [text, setText] = useDraft(`comment_${postId}`)
  const [target, setTarget] = useState<PostComment | null>(null)
  const follows = useRef(true)
  const end = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const bodyOf = () => end.current?.closest(".sheet-body")
  /** Older comments come above what is read: how far that was from the end (px). */
  const held = useRef<number | null>(null)
  const gone = useRef(new Set<number>()).current

  const put = (comments: PostComment[], more?: boolean) =>
    setListed((old) => {
      const fresh = comments.filter(({ id }) => !gone.has(id)).map((comment) => [comment.id, comment] as const)
      const all = [...old.comments, ...fresh].sort(([a], [b]) => a - b)
      return { comments: new Map(all), more: more ?? old.more }
    })
  const drop = (id: number) => {
    gone.add(id)
    setListed(({ comments, more }) => ({
      comments: new Map([...comments].filter(([commentId]) => commentId !== id)),
      more,
    }))
  }
  const [load] = useAction(async (before?: number) => {
    setError(null)
    const query = before ? `?before=${before}` : ""
    const known = listed.comments
    const page = await api<CommentsReply>(path + query).catch((reason: Error) => {
      if (before) throw reason
      setError(reason)
    })
    if (!page) return
    const body = bodyOf()
    if (before && body) {
      follows.current = false
      held.current = body.scrollHeight - body.scrollTop
    }
    if (before) return put(page.comments, page.more)
    // After an interruption: what was deleted meanwhile goes, and so does what no longer joins the newest page.
    const joins = page.more && page.comments.some(({ id }) => known.has(id))
    const first = joins ? Math.min(...page.comments.map(({ id }) => id)) : 0
    setListed(({ comments, more }) => ({
      comments: new Map([...comments].filter(([id]) => id < first || !known.has(id))),
      more,
    }))
    put(page.comments, joins ? undefined : page.more)
    setLoaded(true)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the sheet belongs to one post
  useEffect(() => {
    const { on } = app.getState()
    // What comes while the first page is on its way belongs to the list as well.
    const stops = [
      on("comment:new", ({ post_id, comment }) => post_id === postId && put([comment])),
      on("comment:deleted", ({ post_id, id }) => post_id === postId && drop(id)),
      listen("vm:socket-connect", () => void load()),
    ]
    void load()
    const body = bodyOf()
    // The list follows new comments only while its end is in sight: whoever reads further up stays there.
    const look = () => {
      follows.current = !body || body.scrollHeight - body.scrollTop - body.clientHeight < NEAR_END_PX
    }
    body?.addEventListener("scroll", look, { passive: true })
    return () => {
      for (const stop of stops) stop()
      body?.removeEventListener("scroll", look)
    }
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: after every change of the list
  useLayoutEffect(() => {
    const body = bodyOf()
    if (!body) return
    // To the very end, not only to the last comment: the field lies over the end of the list.
    if (follows.current) body.scrollTop = body.scrollHeight
    else if (held.current !== null) body.scrollTop = body.scrollHeight - held.current
    held.current = null
  }, [listed, loaded])

  const [send, sending] = useAction(async () => {
    const body = { text: text.trim(), reply_to: target?.id }
    if (!body.text) return
    const once = effects.get(postId) ?? oneEffect()
    effects.set(postId, once)
    const { comment } = await once(body, (idemKey) => api<CommentReply>(path, { method: "POST", body, idemKey }))
    follows.current = true
    put([comment])
    // The person may have written on meanwhile.
    setText((now) => (now.startsWith(text) ? now.slice(text.length) : now))
    setTarget((now) => (now === target ? null : now))
  })
  const [remove] = useAction(async ({ id, user }: PostComment) => {
    const sure = await askConfirm({
      title: "Удалить комментарий?",
      text:
        user?.id === myId
          ? "Он пропадёт у всех."
          : "Комментарий пропадёт у всех. Автор не узнает, кто из администраторов его удалил.",
      confirmLabel: "Удалить",
      danger: true,
    })
    if (!sure) return
    await api(`/api/comments/${id}`, { method: "DELETE" })
    drop(id)
  })

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }
  const shown = loaded ? [...listed.comments.values()] : []
  return (
    <div className={css.thread}>
      {/* The class tells the link guard that its links come from other people. */}
      <div className={`comments-list ${css.list}`}>
        {!loaded && <Waiting error={error} onRetry={() => void load()} />}
        {loaded && listed.more && (
          <button type="button" className={css.more} onClick={() => void load(shown[0]?.id)}>
            Показать раньше
          </button>
        )}
        {loaded && shown.length === 0 && <Empty text="Пока нет комментариев — напишите первый" />}
        {shown.map((comment) => {
          const { id, user, reply_to, created_at } = comment
          const quoted = reply_to ? listed.comments.get(reply_to) : undefined
          return (
            <article key={id} className={css.comment}>
              <Avatar user={user ?? { display_name: GONE }} size={34} />
              <div>
                <header>
                  <b>{user?.display_name ?? GONE}</b>
                  <PremiumStar user={user} size={12} />
                  <time>{formatTime(created_at)}</time>
                </header>
                {quoted && <q>{quoteOf(quoted)}</q>}
                <div className={css.text}>
                  <RichText text={comment.text} />
                </div>
                <footer>
                  <button
                    type="button"
                    onClick={() => {
                      setTarget(comment)
                      field.current?.focus()
                    }}
                  >
                    Ответить
                  </button>
                  {(user?.id === myId || isChatAdmin(chat)) && (
                    <button type="button" className={css.delete} onClick={() => void remove(comment)}>
                      Удалить
                    </button>
                  )}
                </footer>
              </div>
            </article>
          )
        })}
      </div>
      <div ref={end} className={css.composer}>
        {target && (
          <div className={css.target}>
            <Icon name="reply" size={16} />
            <span>{quoteOf(target)}</span>
            <IconBtn name="close" size={16} title="Не отвечать" onClick={() => setTarget(null)} />
          </div>
        )}
        <div className={css.field}>
          <textarea
            ref={field}
            className="input"
            rows={1}
            maxLength={TEXT_MAX}
            value={text}
            onChange={({ target: { value } }) => {
              // The person has gone on: said again, the same words are another comment.
              if (!value.trim()) effects.delete(postId)
              setText(value)
            }}
            onKeyDown={onKeyDown}
            placeholder="Комментарий…"
            aria-label="Комментарий"
          />
          <IconBtn
            name="send"
            title="Отправить"
            disabled={sending || !text.trim()}
            // The field keeps the focus, and with it the phone's keyboard.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => void send()}
          />
        </div>
      </div>
    </div>
  )
}
