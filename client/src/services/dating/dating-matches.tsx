/*
 * Lists the people the reader has matched with and lets them open a chat or take a match away. One
 * answer of the service feeds the rows, and the `dating:match` event is handed to the loader
 * together with the request. A press on a row opens the card in a sheet. The chat buttons on the
 * row and in the sheet share `openChat`, which prefers a chat the app already holds and otherwise
 * asks the parent to make and link one. After a chat is made or a match is removed the list is
 * loaded again.
 */
import type { Chat } from "@contract/chat.ts"
import type { DatingMatch, DatingMatchesReply } from "@contract/dating.ts"
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Empty, IconBtn, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { DatingCard } from "./dating-card.tsx"
import { nameWithAge } from "./labels.ts"
import css from "./likes.module.css"

interface Props {
  hasNew: boolean
  onOpenMatchChat: (match: DatingMatch) => Promise<unknown>
  onOpenChat: (chat: Chat) => void
  /** The numbers of matches and likes may have changed. */
  onChanged: () => void
}

/**
 * Stands outside the component so that each render hands `useLoad` the same object.
 */
const NEWS = { on: ["dating:match"] }

export function DatingMatches({ hasNew, onOpenMatchChat, onOpenChat, onChanged }: Props) {
  const app = useAppStore()
  const { data, error, reload } = useLoad(
    (signal) => api<DatingMatchesReply>("/api/dating/matches", { signal }),
    [],
    NEWS,
  )
  // There is no answer on the first render, so the hook gets undefined then. `more` has to stay
  // behind the last row in the list.
  const [matches, more] = useLongList(data?.matches)
  // Holds the match as it was when pressed, not its id: a reload of the list leaves the open sheet
  // as it is.
  const [opened, setOpened] = useState<DatingMatch | null>(null)

  // They were seen with this answer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each answer
  useEffect(() => {
    // Having no new matches means nothing to report. `hasNew` is left out of the dependencies so
    // that its change alone, after the parent has loaded the counts, doesn't run this again for
    // the same answer.
    if (data && hasNew) onChanged()
  }, [data])

  // Shared by the row and the sheet, so `isOpening` locks the row buttons whichever of them
  // started it.
  const [openChat, isOpening] = useAction(async (match: DatingMatch) => {
    // Falsy in two cases: the match has no `chat_id` yet, or it has one but the store holds no
    // such chat. Both go on to `onOpenMatchChat`. The store is read at the press, without a
    // subscription to its chats.
    const known = match.chat_id && app.getState().chats.find(({ id }) => id === match.chat_id)
    if (known) return onOpenChat(known)
    await onOpenMatchChat(match)
    // Fetches the `chat_id` that the link gave the match, which turns the button from «Написать»
    // into «Чат».
    await reload()
  })
  const [unmatch] = useAction(async ({ id }: DatingMatch) => {
    // `finally` loads the list after a failure as well, so the rows show what the service really
    // holds. The failure is passed on after that, and `onChanged` is then skipped.
    await api(`/api/dating/matches/${id}/unmatch`, { method: "POST" }).finally(reload)
    onChanged()
  })
  const askUnmatch = async (match: DatingMatch) => {
    const question = {
      title: "Убрать матч?",
      text: "Человек исчезнет из матчей и колоды. Существующий чат останется — его можно удалить отдельно.",
      confirmLabel: "Убрать",
      danger: true,
    }
    if (await askConfirm(question)) await unmatch(match)
  }

  if (!data) return <Waiting error={error} onRetry={reload} />
  if (data.matches.length === 0) {
    return (
      <div className={css.page}>
        <Empty
          icon="heart"
          title="Матчей пока нет"
          text="Когда симпатия взаимна, здесь появится человек и кнопка «Написать». Чат — обычный личный, со сквозным шифрованием."
        />
      </div>
    )
  }
  return (
    <div className={css.page}>
      <div className="list">
        {matches.map((match) => {
          // `card` may be missing: the row then has no age and can't be pressed, but its chat and
          // removal buttons still work. An intro takes the line below the name even when a chat
          // exists.
          const { id, peer, card, chat_id, intro } = match
          return (
            <Row
              key={id}
              title={
                <span className={css.match}>
                  <Avatar user={peer} size={22} />
                  <span className={css.name}>
                    {nameWithAge(peer.display_name, card?.age)}
                    {card?.verified && " ✓"}
                  </span>
                </span>
              }
              sub={
                <span className={css.said}>
                  {intro ? `«${intro.text}»` : chat_id ? "чат открыт" : "новый матч — напишите первым"}
                </span>
              }
              onClick={card && (() => setOpened(match))}
              right={
                // A press on them is none on the row.
                // biome-ignore lint/a11y/noStaticElementInteractions: only keeps their clicks
                // biome-ignore lint/a11y/useKeyWithClickEvents: the row hears only its own keys
                <span className={css.match} onClick={(event) => event.stopPropagation()}>
                  <button
                    type="button"
                    className="btn primary sm"
                    disabled={isOpening}
                    onClick={() => void openChat(match)}
                  >
                    {chat_id ? "Чат" : "Написать"}
                  </button>
                  <IconBtn name="close" size={18} title="Убрать матч" onClick={() => void askUnmatch(match)} />
                </span>
              }
            />
          )
        })}
        {more}
      </div>
      {opened?.card && (
        <Sheet open tall title={opened.peer.display_name} onClose={() => setOpened(null)}>
          <DatingCard card={opened.card} showIntro={false}>
            <button
              type="button"
              className="btn primary block"
              onClick={() => {
                // Clearing the state doesn't touch `opened` in this closure, so the next line
                // still has the match.
                setOpened(null)
                void openChat(opened)
              }}
            >
              {opened.chat_id ? "Открыть чат" : "Написать"}
            </button>
          </DatingCard>
        </Sheet>
      )}
    </div>
  )
}
