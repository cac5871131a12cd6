/*
 * Lists, adds and deletes the comments below channel posts. Listing and adding both pass through
 * openPost, which checks the address, the channel's switch and the lock on the post; deleting
 * starts from the comment and finds its post from there. After a change the chat's viewers are
 * told the new count, and what they see of a new comment is worked out for each viewer.
 */
import type { CommentReply, CommentsReply, PostComment } from "../../contract/channels.ts"
import { forbidden, notFound } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { type CommentRecord, commentCount, commentStore } from "./channel-records.ts"
import { announce, openMessage } from "./chat-ops.ts"
import { isAdmin, isLocked } from "./chat-rights.ts"
import { personOf } from "./chat-views.ts"

const PAGE = 50

/** What readers say below the posts of a channel. */
export function comments(app: Service) {
  const { http, accounts, clock, state } = app
  const store = commentStore(app)

  // The author is looked up at reading time; if the account isn't found, the comment is still
  // returned, without a user.
  const commentFor = (readerId: number, { id, user_id, text, reply_to, created_at }: CommentRecord): PostComment => ({
    id,
    text,
    reply_to,
    created_at,
    user: accounts.users.get(user_id) && personOf(app, readerId, user_id),
  })
  const openPost = ({ user, params }: Call) => {
    const entry = openMessage(app, user.id, params.post)
    const { chat, me, message } = entry
    // The message is found by its own id, so the channel in the address has to be compared with
    // the one it belongs to.
    if (chat.id !== Number(params.id) || !chat.channel?.comments) throw notFound("Комментарии в этом канале закрыты")
    if (isLocked(chat, me, message, clock.stamp())) throw forbidden("Сначала откройте пост")
    return entry
  }
  const path = "/api/channels/:id{[0-9]+}/posts/:post{[0-9]+}/comments"

  http.get(path, (call): CommentsReply => {
    const { message } = openPost(call)
    // A missing, zero or unreadable value means no bound, which gives the newest page.
    const before = Number(call.query.before) || Number.POSITIVE_INFINITY
    // With comments 1 to 120 the first page is 71–120; before=71 then gives 21–70, and before=21
    // gives 1–20 with `more` false.
    const older = store.ofPost(message.id).filter(({ id }) => id < before)
    return {
      comments: older.slice(-PAGE).map((comment) => commentFor(call.user.id, comment)),
      more: older.length > PAGE,
    }
  })

  http.post(
    path,
    (call): CommentReply => {
      const { chat, message } = openPost(call)
      const reply_to = Number(call.body.reply_to) || undefined
      // A reply to a comment that isn't below this same post is stored as a plain comment instead
      // of being refused.
      const comment = store.comments.put({
        id: state.nextId("comments"),
        chat_id: chat.id,
        post_id: message.id,
        user_id: call.user.id,
        text: textOf(call.body.text, "комментарий", 2000),
        reply_to: store.ofPost(message.id).some(({ id }) => id === reply_to) ? reply_to : undefined,
        created_at: clock.stamp(),
      })
      const count = commentCount(app, message.id)
      // A copy, so that the stored comment keeps its text; which of the two goes out is decided
      // per viewer.
      const withheld = { ...comment, text: "" }
      announce(app, chat, "comment:new", (viewer) => ({
        chat_id: chat.id,
        post_id: message.id,
        count,
        // Of a post that they haven't paid for, readers learn only how much is said.
        comment: commentFor(viewer.user_id, isLocked(chat, viewer, message, clock.stamp()) ? withheld : comment),
      }))
      return { comment: commentFor(call.user.id, comment) }
    },
    { hasEnded: ({ comment }: CommentReply) => !store.comments.get(comment.id) },
  )

  http.delete("/api/comments/:id{[0-9]+}", ({ user, params }) => {
    const comment = store.comments.get(Number(params.id))
    if (!comment) throw notFound("Комментарий уже удалён")
    const { chat, me, message } = openMessage(app, user.id, comment.post_id)
    if (comment.user_id !== user.id && !isAdmin(me)) throw forbidden()
    store.comments.remove(comment.id)
    // Counted after the removal, so the number already leaves the deleted comment out.
    const gone = { chat_id: chat.id, post_id: message.id, count: commentCount(app, message.id), id: comment.id }
    announce(app, chat, "comment:deleted", () => gone)
  })
}
