/*
 * Draws a poll, takes votes and lists the voters. Counts and the reader's own vote come from
 * msg.poll; local state keeps just the ticks not yet sent and whether the voters' sheet is open. A
 * press on an option votes at once or sets a tick, and votes leave through onVote. An option is
 * known by its index throughout, in the payload, the counts and the voters, so the order of
 * options must stay the same.
 */
import type { PollState, VotersReply } from "@contract/message.ts"
import { useState } from "react"
import { pluralRu } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, askConfirm, Icon, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import { type ChatMessage, hasServerId, type PollPayload } from "../../shared/message.ts"
import css from "./poll-bubble.module.css"

interface Props {
  msg: ChatMessage
  payload: PollPayload
  mine: boolean
  isAdmin?: boolean
  /**
   * Gets the whole choice as indexes, not a change to it. An empty list takes the vote back.
   */
  onVote?: (msg: ChatMessage, options: number[]) => Promise<void>
  onClose?: (msg: ChatMessage) => Promise<void>
}

/**
 * Used while the message has no poll state: the defaults then give no votes and an open poll.
 */
const NO_VOTES: Partial<PollState> = {}

/**
 * An anonymous quiz with several answers that has ended reads "Анонимная викторина · несколько
 * ответов · завершён".
 */
function kindOf({ quiz, anon, multi, closed }: Partial<PollState>): string {
  const kind = quiz ? (anon ? "Анонимная викторина" : "Викторина") : anon ? "Анонимный опрос" : "Опрос"
  return `${kind}${multi ? " · несколько ответов" : ""}${closed ? " · завершён" : ""}`
}

/** The question, and after the vote what came of it. */
export function PollBubble({ msg, payload, mine, isAdmin, onVote, onClose }: Props) {
  const poll = msg.poll ?? NO_VOTES
  // The state's mine is the list of options the reader chose, renamed because the prop mine tells
  // whose message this is.
  const { counts = [], total = 0, mine: chosen = [], closed, quiz, anon, multi, correct } = poll
  const [picked, setPicked] = useState<number[]>([])
  const [votersOpen, setVotersOpen] = useState(false)
  const [vote, busy] = useAction(async (options: number[]) => {
    // The ticks are cleared only after the vote went through. If onVote fails, they stay and can
    // be sent again.
    await onVote?.(msg, options)
    setPicked([])
  })
  const [close] = useAction(async () => {
    if (await askConfirm("Завершить опрос? Голосовать больше будет нельзя.")) await onClose?.(msg)
  })
  const isSent = hasServerId(msg)
  const voted = chosen.length > 0
  // Switches the bubble from choosing to results: shares and bars take the place of the marks, and
  // a press on an option no longer does anything.
  const hasResults = voted || closed
  // The 1 matters when there are no votes: counts of [0, 0] would divide 0 by 0 in the bars, and
  // an empty list would give -Infinity.
  const most = Math.max(1, ...counts)

  const press = (option: number) => {
    // To vote anew the reader first has to take the vote back, which the foot offers in a poll
    // that is still open and no quiz. A message without a server id takes no votes.
    if (hasResults || !isSent) return
    // With several answers a press only changes the ticks, and the button in the foot sends them.
    // From [0, 2], pressing 2 leaves [0], while pressing 1 gives [0, 2, 1].
    if (!multi) void vote([option])
    else setPicked(picked.includes(option) ? picked.filter((other) => other !== option) : [...picked, option])
  }

  return (
    <div className={css.poll}>
      <b className={css.question}>{payload.q}</b>
      <span className={css.kind}>{kindOf(poll)}</span>
      <div className={css.options}>
        {payload.options.map((text, option) => {
          // The percentage is a share of total, the bar is measured against the leading option.
          // Counts of [3, 1] with a total of 4 give 75% with a full bar and 25% with a bar a third
          // as wide.
          const count = counts[option] ?? 0
          const isMine = chosen.includes(option)
          const isRight = quiz && option === correct
          // An answer that isn't known yet must not mark the choice as wrong, hence the checks for
          // undefined and null. With a choice of 1 and a correct option of 2, option 1 is wrong
          // and option 2 right.
          const isWrong = quiz && isMine && correct !== undefined && correct !== null && option !== correct
          return (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: an option is its place
              key={option}
              type="button"
              className={cls(css.option, isMine && css.own, hasResults && isRight && css.right, isWrong && css.wrong)}
              aria-pressed={hasResults ? isMine : picked.includes(option)}
              disabled={busy}
              onClick={() => press(option)}
            >
              {hasResults ? (
                <span className={css.share}>{total ? Math.round((count / total) * 100) : 0}%</span>
              ) : (
                <span className={cls(css.mark, multi && css.square)}>
                  {picked.includes(option) && <Icon name="check" size={13} />}
                </span>
              )}
              <span className={css.text}>
                {text}
                {hasResults && isMine && <Icon name={isWrong ? "close" : "check"} size={14} />}
              </span>
              {hasResults && (
                <span className={css.bar}>
                  <i style={{ width: `${(count / most) * 100}%` }} />
                </span>
              )}
            </button>
          )
        })}
      </div>
      <div className={css.foot}>
        <span>{total ? pluralRu(total, "голос", "голоса", "голосов") : "Нет голосов"}</span>
        {!hasResults && multi && picked.length > 0 && (
          <button type="button" disabled={busy} onClick={() => void vote(picked)}>
            Голосовать
          </button>
        )}
        {voted && !closed && !quiz && (
          <button type="button" disabled={busy} onClick={() => void vote([])}>
            Отменить голос
          </button>
        )}
        {!anon && total > 0 && hasResults && (
          <button type="button" onClick={() => setVotersOpen(true)}>
            Кто голосовал
          </button>
        )}
        {!closed && (mine || isAdmin) && isSent && onClose && (
          <button type="button" onClick={() => void close()}>
            Завершить
          </button>
        )}
      </div>
      {votersOpen && hasServerId(msg) && (
        <VotersSheet id={msg.id} options={payload.options} onClose={() => setVotersOpen(false)} />
      )}
    </div>
  )
}

/**
 * Groups the voters under the options in the poll's own order. The id must be the server's, as it
 * goes into the path; the bubble checks that before it draws the sheet.
 */
function VotersSheet({ id, options, onClose }: { id: number; options: string[]; onClose: () => void }) {
  const { data, error, reload } = useLoad((signal) => api<VotersReply>(`/api/messages/${id}/voters`, { signal }), [id])
  return (
    <Sheet open tall title="Голоса" onClose={onClose}>
      {!data && <Waiting error={error} onRetry={reload} />}
      {options.map((text, option) => {
        // Empty until the reply is there, so no section is drawn beside the waiting sign. Options
        // without voters are left out the same way.
        const voters = data?.voters.filter((voter) => voter.option === option) ?? []
        return (
          voters.length > 0 && (
            // biome-ignore lint/suspicious/noArrayIndexKey: an option is its place
            <section key={option}>
              <h2 className="section-h">
                {text} · {voters.length}
              </h2>
              <div className="list">
                {voters.map((voter) => (
                  <Row
                    key={voter.id}
                    left={<Avatar user={voter} size={36} />}
                    title={shownName(voter)}
                    sub={voter.username && `@${voter.username}`}
                  />
                ))}
              </div>
            </section>
          )
        )
      })}
    </Sheet>
  )
}
