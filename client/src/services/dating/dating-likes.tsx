/*
 * Shows who liked the user and who asks to write first, and lets the user answer them, unlock
 * hidden likes and see the requests they sent. One load brings all the lists; `card` is the
 * profile opened from an intro or a like, and `sheet` is the gift or report sheet over it.
 * Answering and judging go to the server first, then reload both the lists and the shared dating
 * state, and report a match last. If the server refuses an answer, an unlock or a judgement, the
 * lists are loaded again and the error goes on to `useAction`.
 */
import type {
  DatingAnswerReply,
  DatingIntro,
  DatingLike,
  DatingLikesReply,
  DatingMatch,
  DatingProfile,
  SentDatingIntro,
} from "@contract/dating.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { type ApiError, api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, Icon, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { GiftPicker } from "@/screens.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { DatingCard } from "./dating-card.tsx"
import { DatingPhoto } from "./dating-photo.tsx"
import { DatingReportSheet } from "./dating-report-sheet.tsx"
import { nameWithAge } from "./labels.ts"
import css from "./likes.module.css"
import { peerOf } from "./swipe-deck.tsx"
import type { Dating } from "./use-dating.ts"

interface Props {
  dating: Dating
  onMatch: (match: DatingMatch) => void
  onOpenShop: () => void
}

/**
 * The Record type demands a text for each known status; the list below falls back to the raw
 * status if the server sends another one.
 */
const STATUSES: Record<SentDatingIntro["status"], string> = {
  pending: "ждёт ответа",
  accepted: "принято → матч",
  declined: "отклонено, USDT VLM возвращены",
  expired: "без ответа, USDT VLM возвращены",
}

/**
 * Kept outside the component so that each render passes the same object to `useLoad`.
 */
const NEWS = { on: ["dating:like", "dating:intro", "dating:match"] }

export function DatingLikes({ dating, onMatch, onOpenShop }: Props) {
  const blockUser = useApp((app) => app.blockUser)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the shop opens them too
  const { data, error, reload, take } = useLoad(
    (signal) => api<DatingLikesReply>("/api/dating/likes", { signal }),
    [dating.me.profile?.likes_unlocked],
    NEWS,
  )
  // `data` is undefined until the first load ends. `shownLikes` is what the grid draws, and `more`
  // goes after its last tile.
  const [shownLikes, more] = useLongList(data?.likes)
  // Holds the profile itself, not an ID, so a reload of the lists neither changes nor closes the
  // card being viewed.
  const [card, setCard] = useState<DatingProfile | null>(null)
  // Has an effect only while `card` is set.
  const [sheet, setSheet] = useState<"gift" | "report" | null>(null)

  // Both are started at once and waited for together: the lists here and the dating state that is
  // shared through `dating`.
  const reloadBoth = () => Promise.all([reload(), dating.reload()])
  /** After a refusal the lists are loaded again: the like is usually no longer there. */
  const lookAgain = (error: unknown): never => {
    // Not awaited, so the error is passed on without waiting for the lists.
    void reload()
    // Throwing again keeps the action a failure, so the steps after the request are skipped. It
    // also makes the return type `never`, which lets callers take `match` straight from the
    // awaited reply.
    throw error
  }
  // Clears both, or a gift or report sheet left set would appear over the next card opened.
  const closeCard = () => {
    setSheet(null)
    setCard(null)
  }
  // One busy flag serves all the intros: while one is being answered, the buttons of the others
  // are disabled too.
  const [answer, isAnswering] = useAction(async ({ id }: DatingIntro, action: "accept" | "decline") => {
    const path = `/api/dating/intros/${id}/${action}`
    const { match } = await api<DatingAnswerReply>(path, { method: "POST" }).catch(lookAgain)
    await reloadBoth()
    // Comes after the reload, so the lists are already up to date when the parent is told; a reply
    // without a match ends quietly.
    if (match) onMatch(match)
  })
  // The price comes from the button that was pressed, so the purchase is asked for at the amount
  // the user saw.
  const [unlock, isUnlocking] = useAction(async (price: number) => {
    const path = "/api/dating/likes/unlock"
    // A falsy result means that nothing was bought, and the lists stay as they are.
    const isBought = await dating.purchase(path, price, "Кто меня лайкнул").catch(lookAgain)
    // Should the new list get lost on a bad line, the offer goes all the same: it would be paid a second time.
    if (isBought && data) await take({ repeated: true }, data)
  })
  const [judge, isJudging] = useAction(async (to: number, kind: "like" | "pass") => {
    const { match } = await dating.swipe({ to, kind }).catch((error: ApiError) => {
      // The shop is opened in addition to the usual handling: `lookAgain` still throws, so the
      // card is not closed and the user can return to it.
      if (error.code === "LIKE_LIMIT") onOpenShop()
      return lookAgain(error)
    })
    closeCard()
    await reloadBoth()
    if (match) onMatch(match)
  })
  const [block] = useAction(async (userId: number) => {
    // If this fails, the card stays open and nothing is reloaded.
    await blockUser(userId, true)
    closeCard()
    await reloadBoth()
  })

  // This return must stay below all the hooks, since React needs the same hooks to run at each
  // render, with data or without.
  if (!data) return <Waiting error={error} onRetry={reload} />
  const { intros, likes, count, unlocked, price, sent_intros } = data
  // A person who sent an intro is answered from the intro's own buttons, so their card gets no
  // like and pass buttons. With no card open, the comparison is with undefined and matches nobody.
  const hasWritten = intros.some(({ from }) => from.user_id === card?.user_id)
  // The unlock offer needs both a locked list and at least one blurred like in it. A like's key
  // joins the user ID and the time, so two likes from one person at different times remain
  // separate tiles.
  return (
    <div className={css.page}>
      {intros.length > 0 && (
        <>
          <h2 className="section-h">Хотят написать первыми</h2>
          {intros.map((intro) => (
            <IntroCard
              key={intro.id}
              intro={intro}
              isBusy={isAnswering}
              onOpen={() => setCard(intro.from)}
              onAnswer={(action) => void answer(intro, action)}
            />
          ))}
        </>
      )}
      <h2 className="section-h">Лайкнули вас{count > 0 && ` · ${count}`}</h2>
      {!unlocked && likes.some(({ blurred }) => blurred) && (
        <div className="card">
          <b>
            <Icon name="eye" size={20} /> Открыть, кто вас лайкнул
          </b>
          <p>{fmtCoin(price)} на сутки или бесплатно в «Знакомства+»</p>
          <button type="button" className="btn primary block" disabled={isUnlocking} onClick={() => void unlock(price)}>
            Открыть
          </button>
        </div>
      )}
      {likes.length === 0 ? (
        <Empty
          icon="heart"
          title="Лайков пока нет"
          text="Заполните анкету и добавьте несколько фото — такие анкеты показываются выше."
        />
      ) : (
        <ul className={css.grid}>
          {shownLikes.map((like) => (
            <li key={`${like.user_id} ${like.at}`}>
              <LikeTile like={like} onOpen={() => setCard(like)} />
            </li>
          ))}
          {more}
        </ul>
      )}
      {sent_intros.length > 0 && (
        <>
          <h2 className="section-h">Мои «написать первым»</h2>
          <div className="list">
            {sent_intros.map(({ id, to_name, status, amount }) => (
              <Row key={id} title={to_name} sub={`${STATUSES[status] ?? status} · ${fmtCoin(amount)}`} />
            ))}
          </div>
        </>
      )}

      {card && (
        <Sheet open tall title={card.display_name} onClose={closeCard}>
          <DatingCard
            key={card.user_id}
            card={card}
            showIntro={false}
            onGift={() => setSheet("gift")}
            onReport={() => setSheet("report")}
            onBlock={() => void block(card.user_id)}
          >
            {!hasWritten && (
              <div className={css.judge}>
                <button
                  type="button"
                  className="btn ghost"
                  title="Пропустить"
                  disabled={isJudging}
                  onClick={() => void judge(card.user_id, "pass")}
                >
                  <Icon name="close" />
                </button>
                <button
                  type="button"
                  className="btn primary"
                  title="Нравится"
                  disabled={isJudging}
                  onClick={() => void judge(card.user_id, "like")}
                >
                  <Icon name="heart" />
                </button>
              </div>
            )}
          </DatingCard>
        </Sheet>
      )}
      {card && sheet === "gift" && <GiftPicker open noChat peer={peerOf(card)} onClose={() => setSheet(null)} />}
      {card && sheet === "report" && (
        <DatingReportSheet
          open
          card={card}
          onClose={() => setSheet(null)}
          onDone={() => {
            // Closes the report sheet and the card under it at once; the reload then goes on in
            // the background.
            closeCard()
            void reloadBoth()
          }}
        />
      )}
    </div>
  )
}

interface IntroProps {
  intro: DatingIntro
  /**
   * True while any intro is being answered, not just this one.
   */
  isBusy: boolean
  onOpen: () => void
  onAnswer: (action: "accept" | "decline") => void
}

/**
 * Reports only the chosen answer; the parent ties it to the intro. The face is the first photo, or
 * the avatar when there are no photos, and pressing it opens the full card.
 */
function IntroCard({ intro: { from, text }, isBusy, onOpen, onAnswer }: IntroProps) {
  const [photo] = from.photos
  return (
    <div className={`card ${css.intro}`}>
      <button type="button" className={css.face} aria-label={`Анкета: ${from.display_name}`} onClick={onOpen}>
        {photo ? <DatingPhoto id={photo} watermark={false} /> : <Avatar user={from} size={48} />}
      </button>
      <div className={css.words}>
        <b>
          {nameWithAge(from.display_name, from.age)} {from.verified && <span className="chip green">✓</span>}
        </b>
        <p>«{text}»</p>
      </div>
      <div className={css.answers}>
        <button type="button" className="btn primary sm" disabled={isBusy} onClick={() => onAnswer("accept")}>
          Принять → чат
        </button>
        <button type="button" className="btn ghost sm" disabled={isBusy} onClick={() => onAnswer("decline")}>
          Отклонить
        </button>
      </div>
    </div>
  )
}

/**
 * Marks a super like with a star and any other kind with a heart. The name is left out of a
 * blurred tile.
 */
function LikeTile({ like, onOpen }: { like: DatingLike; onOpen: () => void }) {
  const { photos, blurred, kind, display_name, age } = like
  const [photo] = photos
  const content = (
    <>
      {photo ? <DatingPhoto id={photo} blur={blurred} watermark={false} /> : <span className={css.none}>нет фото</span>}
      <span className={css.badge}>{kind === "super" ? "⭐" : "♥"}</span>
      {!blurred && <b>{nameWithAge(display_name, age)}</b>}
    </>
  )
  // A blurred like is a plain block, not a button, so `onOpen` cannot be called and the hidden
  // person's card stays closed.
  if (blurred) return <div className={css.tile}>{content}</div>
  return (
    <button type="button" className={css.tile} onClick={onOpen}>
      {content}
    </button>
  )
}
