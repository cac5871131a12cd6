/*
 * Shows people one card at a time and sends what the person decides about each. `useCards` merges
 * the loaded batch with cards that came back, hides whoever has been seen and asks for more when
 * few are left. A throw or a button press leads to `judge`, which waits for both the server and
 * the animation before the card is dropped. Judging, undo and blocking share one `act`, so they
 * cannot overlap. Sheets remember the card they were opened for, since the top one can change
 * under them.
 */
import type { DatingDeck, DatingMatch, DatingProfile, DatingSwipeReply, DatingUndoReply } from "@contract/dating.ts"
import { useEffect, useRef, useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { askConfirm, Empty, Icon, useToast, Waiting } from "@/core/ui/kit.ts"
import { GiftPicker } from "@/screens.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { topUpOrThrow } from "@/wallet/shared/need-vlm.ts"
import { DatingCard } from "./dating-card.tsx"
import { DatingReportSheet } from "./dating-report-sheet.tsx"
import css from "./deck.module.css"
import { SuperLikeSheet } from "./super-like-sheet.tsx"
import type { Dating } from "./use-dating.ts"
import { useThrow } from "./use-throw.ts"

interface Props {
  dating: Dating
  onMatch: (match: DatingMatch) => void
  onOpenShop: () => void
}

/**
 * With this many cards left or fewer, the next batch is fetched while there is still something to
 * look at.
 */
const FEW = 2
/**
 * Keeps the query string short. Older ids are not sent, but `seen` still holds them and hides
 * those people if they are dealt again.
 */
const MOST_EXCLUDED = 50
/** The second tap of two must not reach the next card. */
const DOUBLE_TAP_MS = 450

interface OpenSheet {
  kind: "super" | "intro" | "gift" | "report"
  /** The card that the press was meant for: another may be on top by now. */
  card: DatingProfile
}

const without = (ids: number[], id: number) => ids.filter((other) => other !== id)

/** The cards that wait, the one on the screen first. */
function useCards({ me, setLimits }: Dating) {
  /** In the order in which they left. */
  const [seen, setSeen] = useState<number[]>([])
  /** The one that came back last is first. */
  const [returned, setReturned] = useState<DatingProfile[]>([])
  const newest = useRef(seen)
  // Updated at each render so that a running load can see the current list; its own closure would
  // keep the one from when it began.
  newest.current = seen

  // Compared as text, so a reloaded `me` with the same values does not deal a new deck.
  const filters = JSON.stringify([me.prefs, me.user.city, me.user.gender])
  // biome-ignore lint/correctness/useExhaustiveDependencies: other filters deal other people
  const { data, error, loading, reload } = useLoad(
    async (signal) => {
      const before = newest.current
      // For seen ids 4 and 9 this is "4,9". With nobody seen it is empty, and then no query is
      // added.
      const exclude = before.slice(-MOST_EXCLUDED).join()
      const { cards, limits } = await api<DatingDeck>(`/api/dating/deck${exclude && `?exclude=${exclude}`}`, { signal })
      // A like that was sent meanwhile has brought newer limits.
      if (before === newest.current) setLimits(limits)
      return cards
    },
    [filters],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever came back may not be looked for any more
  useEffect(() => setReturned([]), [filters])

  const left = [...returned, ...(data ?? [])].filter(({ user_id }) => !seen.includes(user_id))
  // Keeps each person once, at the last place they occur but with the card from the first. The ids
  // 4, 5, 4 become 5, 4, and 4 has the data of the one that came back. Reversing in place is
  // harmless, since `filter` made a new array.
  const cards = [...new Map(left.reverse().map((card) => [card.user_id, card])).values()].reverse()
  // Whoever is being read stays, whatever a new batch begins with.
  const shown = useRef<number>(undefined)
  // Whoever was on top stays there as long as they are in the list; otherwise the first card moves
  // up. The choice is noted right after it, for the next render.
  const top = cards.find(({ user_id }) => user_id === shown.current) ?? cards[0]
  shown.current = top?.user_id

  // biome-ignore lint/correctness/useExhaustiveDependencies: after each card that left
  useEffect(() => {
    // The effect also runs on mount, when nobody has been seen; without the first condition it
    // would load a second time beside `useLoad`.
    if (seen.length > 0 && cards.length <= FEW) void reload()
  }, [seen])

  return {
    top,
    next: cards.find((card) => card !== top),
    hasSeen: seen.length > 0,
    error,
    loading,
    reload,
    // Takes the id out before adding it, so it occurs once and counts among the latest that are
    // excluded.
    drop: ({ user_id }: DatingProfile) => setSeen((old) => [...without(old, user_id), user_id]),
    bringBack(card: DatingProfile) {
      // Makes this card the top one at the next render, ahead of the card shown now. It must also
      // leave `seen`, or the filter above would hide it again.
      shown.current = card.user_id
      setReturned((old) => [card, ...old])
      setSeen((old) => without(old, card.user_id))
    },
  }
}

export function SwipeDeck({ dating, onMatch, onOpenShop }: Props) {
  const { me, setLimits, swipe } = dating
  const toast = useToast()
  const once = useOneEffect()
  const blockUser = useApp((app) => app.blockUser)
  const { top, next, hasSeen, error, loading, reload, drop, bringBack } = useCards(dating)
  const [sheet, setSheet] = useState<OpenSheet | null>(null)
  // The limits may not be there yet. A null number hides the notice about likes left, and no free
  // super likes are promised.
  const { likes_left = null, free_supers_left = 0 } = me.limits ?? {}
  const open = (kind: OpenSheet["kind"]) => () => top && setSheet({ kind, card: top })

  // The common end of a like, a pass and a paid message. The card is dropped before `onMatch`, so
  // the deck has moved on when the match is shown.
  const judged = (card: DatingProfile, { match }: DatingSwipeReply) => {
    drop(card)
    if (!match) return
    onMatch(match)
    // The number of likes that wait for an answer has changed.
    void dating.reload()
  }
  /** One at a time, and each for the card that was meant. */
  const [act, isBusy] = useAction(async (job: () => Promise<unknown>) => {
    try {
      await job()
    } catch (error) {
      const { code } = error as ApiError
      // The shop opens in addition: these errors go on to `topUpOrThrow` as well.
      if (code === "LIKE_LIMIT" || code === "PLUS_REQUIRED") onOpenShop()
      topUpOrThrow(error)
    }
  })
  const judge = (card: DatingProfile, kind: "like" | "pass", flight: Promise<unknown>) =>
    act(async () => {
      try {
        // The card is dropped only when the request has succeeded and the flight is over, so the
        // next one does not jump in early.
        const [answer] = await Promise.all([swipe({ to: card.user_id, kind }), flight])
        judged(card, answer)
      } catch (error) {
        // The card has flown off but was not dropped, so it is still the top one and has to be put
        // back in place.
        comeBack()
        throw error
      }
    })
  // The sign of `side` decides: above 0 is a like, otherwise a pass. The buttons below call
  // `leave` with the same signs.
  const {
    card: place,
    onPointerDown,
    leave,
    comeBack,
  } = useThrow((side, flight) => top && void judge(top, side > 0 ? "like" : "pass", flight), isBusy)
  const press = (kind: "like" | "pass") => () => {
    // The pause is part of the flight, so `isBusy` lasts at least 450 ms even if the server
    // answers in 100, and a second tap finds the deck busy.
    if (top && !isBusy) void judge(top, kind, Promise.all([leave(kind === "like" ? 1 : -1), sleep(DOUBLE_TAP_MS)]))
  }

  const undo = () =>
    void act(async () => {
      const { card } = await once("undo", (idemKey) =>
        api<DatingUndoReply>("/api/dating/undo", { method: "POST", idemKey }),
      )
      // An answer without a card changes nothing.
      if (card) bringBack(card)
    })
  const block = async (card: DatingProfile) => {
    const question = {
      title: "Заблокировать?",
      text: `${card.display_name} не сможет писать вам и звонить, анкета исчезнет из колоды.`,
      confirmLabel: "Заблокировать",
      danger: true,
    }
    // Asked outside `act`, so the deck is not busy while the question is open.
    if (!(await askConfirm(question))) return
    await act(async () => {
      await blockUser(card.user_id, true)
      toast("Заблокировано")
      // Comes after the block has succeeded; if that fails, the card stays. Dropping also excludes
      // the person from the next deck request.
      drop(card)
    })
  }

  const closeSheet = () => setSheet(null)
  // Used both with and without a top card, so an open sheet survives when the deck runs out
  // beneath it.
  const sheets = sheet && (
    <>
      {(sheet.kind === "super" || sheet.kind === "intro") && (
        <SuperLikeSheet
          open
          kind={sheet.kind}
          card={sheet.card}
          price={sheet.kind === "super" ? me.prices.superlike : me.prices.intro}
          freeLeft={sheet.kind === "super" ? free_supers_left : 0}
          onClose={closeSheet}
          onSent={(answer) => {
            setLimits(answer.limits)
            // Uses the card of the sheet, not `top`, because the answer belongs to the person who
            // was written to.
            judged(sheet.card, answer)
            if (sheet.kind === "intro") void dating.reload()
          }}
          onPriceChanged={() => void dating.reload()}
        />
      )}
      {sheet.kind === "report" && (
        <DatingReportSheet open card={sheet.card} onClose={closeSheet} onDone={() => drop(sheet.card)} />
      )}
      {sheet.kind === "gift" && <GiftPicker open noChat peer={peerOf(sheet.card)} onClose={closeSheet} />}
    </>
  )

  const undoButton = (
    <button type="button" title="Вернуть пропущенного (Знакомства+)" className={css.small} onClick={undo}>
      <Icon name="undo" size={22} />
    </button>
  )
  if (!top) {
    // While a retry is loading, the old error is held back and the page shows that it waits.
    if (loading || error) return <Waiting error={loading ? undefined : error} onRetry={reload} />
    return (
      <div className={css.page}>
        <Empty
          icon="heart"
          title="Пока никого"
          text="Новые анкеты появятся, когда кто-то подходящий будет рядом. Расширьте фильтры — возраст, «вся страна» — или включите буст, чтобы вас увидели первыми."
        >
          <button type="button" className="btn primary" onClick={() => void reload()}>
            Обновить
          </button>
          <button type="button" className="btn ghost" onClick={onOpenShop}>
            🚀 Буст
          </button>
          {hasSeen && <div className={css.actions}>{undoButton}</div>}
        </Empty>
        {sheets}
      </div>
    )
  }

  const superTitle = `Суперлайк${free_supers_left > 0 ? ` (бесплатно: ${free_supers_left})` : ` · ${fmtCoin(me.prices.superlike)}`}`
  // Just two cards are rendered. Their keys are the user ids, so the lower one keeps its element
  // when it becomes the top.
  const stack = next ? [top, next] : [top]
  return (
    <div className={css.deck}>
      <div className={css.stack}>
        {stack.map((card) => {
          const isTop = card === top
          return (
            <div
              key={card.user_id}
              ref={isTop ? place : undefined}
              className={cls(css.place, !isTop && css.below)}
              inert={!isTop}
              onPointerDown={isTop ? onPointerDown : undefined}
            >
              <DatingCard
                card={card}
                place={isTop ? "top" : "below"}
                onGift={open("gift")}
                onReport={open("report")}
                onBlock={() => void block(card)}
                onIntro={open("intro")}
              />
              <span className={cls(css.mark, css.yes)} aria-hidden="true">
                <Icon name="heart" size={46} stroke={2.4} />
              </span>
              <span className={cls(css.mark, css.no)} aria-hidden="true">
                <Icon name="close" size={46} stroke={2.4} />
              </span>
            </div>
          )
        })}
      </div>
      <div className={css.actions} aria-busy={isBusy}>
        {undoButton}
        <button type="button" title="Пропустить" className={css.pass} onClick={press("pass")}>
          <Icon name="close" size={30} />
        </button>
        <button type="button" title={superTitle} className={css.small} onClick={() => !isBusy && open("super")()}>
          <Icon name="star" size={24} />
        </button>
        <button type="button" title="Нравится" className={css.like} onClick={press("like")}>
          <Icon name="heart" size={30} />
        </button>
      </div>
      {likes_left !== null && likes_left <= 5 && (
        <p className={css.left}>Осталось лайков сегодня: {likes_left}. Безлимит — в «Знакомства+».</p>
      )}
      {sheets}
    </div>
  )
}

/**
 * Absent names become empty strings, so the peer has text in both fields.
 */
export const peerOf = ({ user_id, display_name = "", username = "" }: DatingProfile) => ({
  id: user_id,
  display_name,
  username,
})
