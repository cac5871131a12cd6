/*
 * Checks the settings of a poll before it is sent, and runs it afterwards: voting, closing and
 * listing who voted. The votes lie in the poll record of the message itself, as lists of option
 * numbers by user id. The routes reach it through openPoll, and the two that change it finish with
 * tell, which saves the message and sends the new state around.
 */
import type { PollState, VotersReply } from "../../contract/message.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { announce, checkBlocks, openMessage } from "./chat-ops.ts"
import type { MessageRecord, PollRecord } from "./chat-records.ts"
import { isAdmin, isLocked } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { personOf, pollFor } from "./chat-views.ts"

const MOST_OPTIONS = 20

/** Reads the poll settings of a send. The options themselves come only with a plain poll; sealed ones stay sealed. */
export function pollFrom(value: unknown, plain: boolean): { record: PollRecord; options?: string[] } | null {
  // Null stands for a message without a poll; a poll with wrong settings throws instead.
  if (typeof value !== "object" || value === null) return null
  const { n, multi, anon, quiz, options } = value as Record<string, unknown>
  const count = Number(n)
  if (!Number.isInteger(count) || count < 2 || count > MOST_OPTIONS) throw badInput("В опросе от 2 до 20 вариантов")
  // The number of the right option, counted from 0, makes the poll a quiz. With four options it
  // can be 0 to 3.
  const correct = typeof quiz === "number" ? quiz : null
  if (correct !== null && !(Number.isInteger(correct) && correct >= 0 && correct < count)) {
    throw badInput("Выберите правильный ответ")
  }
  const texts = plain && Array.isArray(options) ? options.map(String) : undefined
  // Also catches a plain poll with no list at all, since the length is then undefined and never
  // equals the count.
  if (plain && texts?.length !== count) throw badInput("У опроса нет вариантов")
  // A quiz takes a single answer even when "multi" was asked for, and a poll is anonymous unless
  // that is turned off outright.
  const record = { n: count, multi: multi === true && correct === null, anon: anon !== false, correct }
  return { record: { ...record, closed: false, votes: {} }, options: texts }
}

export function polls(app: Service) {
  const { http, clock } = app

  const openPoll = (userId: number, messageId: unknown) => {
    const entry = openMessage(app, userId, messageId)
    const { poll } = entry.message
    if (!poll) throw badInput("Это не опрос")
    // A post that is still locked for this reader can't be voted in, closed or looked into either.
    if (isLocked(entry.chat, entry.me, entry.message, clock.stamp())) throw forbidden("Сначала откройте пост")
    return { ...entry, poll }
  }
  // Saves first, then builds the state anew for each viewer, because it depends on who reads it.
  // The caller gets their own as the reply.
  const tell = ({ chat, message }: ReturnType<typeof openPoll>, userId: number): { poll: PollState } => {
    chatStore(app).saveMessage(message)
    const stateFor = (readerId: number) => pollFor(readerId, message as MessageRecord)!
    announce(app, chat, "message:poll", (viewer) => ({
      chat_id: chat.id,
      message_id: message.id,
      poll: stateFor(viewer.user_id),
    }))
    return { poll: stateFor(userId) }
  }

  http.post("/api/messages/:id{[0-9]+}/vote", ({ user, params, body }) => {
    const entry = openPoll(user.id, params.id)
    const { poll } = entry
    if (poll.closed) throw new Failure(409, "Опрос завершён", "POLL_CLOSED")
    if (poll.correct !== null && poll.votes[user.id]) throw new Failure(409, "В викторине отвечают один раз", "VOTED")
    const given = Array.isArray(body.options) ? body.options.map(Number) : []
    // Repeated numbers are merged before they are counted, so [1, 1] passes as one answer in a
    // poll without "multi".
    const options = [...new Set(given)]
    if (options.some((option) => !Number.isInteger(option) || option < 0 || option >= poll.n)) {
      throw badInput("Такого варианта нет")
    }
    if (options.length > 1 && !poll.multi) throw badInput("Выберите один вариант")
    checkBlocks(app, entry)
    // An empty list takes the vote back. The entry is deleted rather than left empty, because a
    // stored list, even an empty one, would count as having voted in the checks on votes.
    if (options.length) poll.votes[user.id] = options
    else delete poll.votes[user.id]
    return tell(entry, user.id)
  })

  http.post("/api/messages/:id{[0-9]+}/poll/close", ({ user, params }) => {
    const entry = openPoll(user.id, params.id)
    // An admin of the chat may close it as well as its author.
    if (entry.message.sender_id !== user.id && !isAdmin(entry.me)) throw forbidden("Опрос завершает его автор")
    checkBlocks(app, entry)
    entry.poll.closed = true
    return tell(entry, user.id)
  })

  http.get("/api/messages/:id{[0-9]+}/voters", ({ user, params }): VotersReply => {
    const { poll } = openPoll(user.id, params.id)
    if (poll.anon) throw forbidden("Это анонимный опрос")
    // Before the end, names are shown just to those who have voted themselves.
    if (!poll.closed && !poll.votes[user.id]) throw forbidden("Сначала проголосуйте")
    // Gives one row per chosen option: votes of {7: [0, 2]} become two rows for user 7. The keys
    // of the record are strings, hence the conversions.
    return {
      voters: Object.entries(poll.votes).flatMap(([id, options]) => {
        const { display_name, username, avatar } = personOf(app, user.id, Number(id))
        return options.map((option) => ({ option, id: Number(id), display_name, username, avatar }))
      }),
    }
  })
}
