/*
 * Draws what lies over the picture of a broadcast: flying emojis, the latest tip, the tip totals
 * and the comment feed, with a form for answering below. What is shown comes in through props from
 * the overlay hook's result, while comments and reactions go straight out through the app's emit.
 * Nothing sent is added to the feed here; it appears when the comments prop brings it.
 */
import { useEffect, useRef, useState } from "react"
import { useApp } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Avatar, Icon, useToast } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import css from "./live.module.css"
import { LIVE_REACTIONS } from "./live-protocol.ts"
import { LiveTipSheet } from "./live-tip-sheet.tsx"
import type { useLiveOverlay } from "./use-live-overlay.ts"

/**
 * Indexed by place in the list of top tippers. From the fourth place on the lookup gives
 * undefined, which React renders as nothing, so a longer list merely goes without medals.
 */
const MEDALS = ["🥇", "🥈", "🥉"]
/**
 * The input counts the raw text, outer spaces included, so the trimmed comment that is sent is
 * never longer than this.
 */
const COMMENT_MAX = 300

type Props = Pick<ReturnType<typeof useLiveOverlay>, "floats" | "comments" | "tips"> & {
  chatId: number
  canWrite?: boolean
  /**
   * Has an effect only together with canWrite, because the button that opens the tip sheet sits
   * inside the answer form.
   */
  canTip?: boolean
}

export function LiveOverlay({ chatId, floats, comments, tips, canWrite, canTip }: Props) {
  const feed = useRef<HTMLDivElement>(null)
  // Kept here and not in Answer, so a sheet that is already open stays when canWrite turns false
  // and the form goes away.
  const [tipping, setTipping] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever a line came
  useEffect(() => {
    // Runs when the comments array is a new one, so a line must come as a new array; one pushed
    // into the old array would not scroll the feed.
    feed.current?.scrollTo({ top: feed.current.scrollHeight, behavior: "smooth" })
  }, [comments])

  return (
    <>
      <div className={css.floats} aria-hidden="true">
        {floats.map(({ id, emoji, x }) => (
          <i key={id} style={{ left: `${x}%` }}>
            {emoji}
          </i>
        ))}
      </div>
      {tips.last && (
        <div className={css.tip} role="status">
          <Avatar user={tips.last.user} size={34} />
          <span>
            <b>{shownName(tips.last.user)}</b>
            <br />+{fmtVlm(tips.last.amount)} {COIN}
            {tips.last.text && ` · ${tips.last.text}`}
          </span>
        </div>
      )}
      {tips.total > 0 && (
        <div className={css.tips}>
          <span className={css.pill}>
            <Icon name="coin" size={15} />
            {fmtVlm(tips.total)} {COIN}
          </span>
          {tips.top.map(({ user, amount }, place) => (
            <span key={user.id} className={css.pill}>
              {MEDALS[place]} <span>{shownName(user)}</span> · {fmtVlm(amount)}
            </span>
          ))}
        </div>
      )}
      <div ref={feed} className={css.feed} role="log" aria-label="Комментарии">
        <div>
          {comments.map(({ key, user, text, amount }) => (
            <p key={key}>
              <Avatar user={user} size={24} />
              <span>
                <b>{shownName(user)}</b>{" "}
                {amount !== undefined && (
                  <em>
                    +{fmtVlm(amount)} {COIN}{" "}
                  </em>
                )}
                {text}
              </span>
            </p>
          ))}
        </div>
      </div>
      {canWrite && <Answer chatId={chatId} onTip={canTip ? () => setTipping(true) : undefined} />}
      {tipping && <LiveTipSheet chatId={chatId} onClose={() => setTipping(false)} />}
    </>
  )
}

/**
 * Without onTip the tip button is left out. Reactions go out directly on a click and touch neither
 * the draft nor the submit checks.
 */
function Answer({ chatId, onTip }: { chatId: number; onTip?: () => void }) {
  const emit = useApp((app) => app.emit)
  const connected = useApp((app) => app.connected)
  const toast = useToast()
  const [text, setText] = useState("")
  const submit = inPage(() => {
    if (!text.trim()) return
    // Without a socket it would be dropped, and the words with it.
    if (!connected) return toast("Нет соединения с сервером", "error")
    emit("live:comment", { chat_id: chatId, text: text.trim() })
    // Cleared as soon as the comment is emitted, with no wait for an answer. The checks above
    // return earlier and so keep the draft.
    setText("")
  })
  return (
    <form className={css.answer} onSubmit={submit}>
      <input
        className="input"
        value={text}
        maxLength={COMMENT_MAX}
        placeholder="Комментарий…"
        aria-label="Комментарий"
        enterKeyHint="send"
        onChange={(event) => setText(event.target.value)}
      />
      {onTip && (
        <button type="button" className={css.donate} onClick={onTip}>
          <Icon name="coin" size={18} />
          Донат
        </button>
      )}
      <div className={css.reactions}>
        {LIVE_REACTIONS.map((emoji) => (
          <button key={emoji} type="button" onClick={() => emit("live:react", { chat_id: chatId, emoji })}>
            {emoji}
          </button>
        ))}
      </div>
    </form>
  )
}
