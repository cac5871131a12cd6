/*
 * Holds the dating section together: four tabs, the sheets for filters and shop, and the sheet for
 * a new match. `useDating` owns the shared state, and the tabs get it as `dating` once `me` has
 * loaded. Matches come from the deck, the likes or the `dating:match` event and all end in the one
 * `match` state. Writing to a match makes the direct chat first, links it to the match and then
 * opens it. The deck is shown only for a profile that can be published; otherwise an introduction
 * leads to the editor.
 */
import type { Chat } from "@contract/chat.ts"
import type { DatingMatch, DatingMe } from "@contract/dating.ts"
import { useEffect, useState } from "react"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useNoScreenshots } from "@/core/hooks/use-no-screenshots.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Row, Segments, Sheet, useToast, Waiting, whenScreenFree } from "@/core/ui/kit.ts"
import { DatingLikes } from "./dating-likes.tsx"
import { DatingMatches } from "./dating-matches.tsx"
import { DatingPrefsSheet } from "./dating-prefs-sheet.tsx"
import { DatingProfileEditor } from "./dating-profile-editor.tsx"
import css from "./dating-root.module.css"
import { DatingShop } from "./dating-shop.tsx"
import { SwipeDeck } from "./swipe-deck.tsx"
import { type Dating, useDating } from "./use-dating.ts"

interface Props {
  onOpenChat: (chat: Chat) => void
  /** Asks for gender, country and city. */
  onOpenProfile: (onClosed: () => void) => void
}

type Tab = "deck" | "likes" | "matches" | "card"

/**
 * With nothing focused the chain gives undefined, which the comparison makes false.
 */
const isWriting = () => document.activeElement?.matches("input, textarea") === true

/** Shows a match that came by itself when it takes nobody's keyboard or place on the screen away. */
function useArrivedMatch(show: (match: DatingMatch) => void) {
  const on = useApp((app) => app.on)
  // Holds one match: another that arrives while this one waits takes its place.
  const [arrived, setArrived] = useState<DatingMatch | null>(null)
  // Matches that are already linked to a chat are passed over. What `on` returns goes to React as
  // the cleanup of the effect.
  useEffect(() => on("dating:match", (match) => !match.linked && setArrived(match)), [on])
  // biome-ignore lint/correctness/useExhaustiveDependencies: `show` only sets a state
  useEffect(() => {
    if (!arrived) return
    // Does nothing at first, so `wait` and the cleanup can call it before any waiting has begun.
    let stop = () => {}
    // Each call ends the earlier wait before it starts a new one, so a match isn't shown twice.
    const wait = () => {
      stop()
      stop = whenScreenFree(() => {
        // The match stays in `arrived`, and the next `focusout` tries again.
        if (isWriting()) return
        // Emptied as it is shown, which also ends this effect and removes its listener.
        setArrived(null)
        show(arrived)
      })
    }
    // The focus leaves the field only after this event.
    const later = () => setTimeout(wait)
    document.addEventListener("focusout", later)
    // The first try needs no event: with a free screen and no field in use the match can be shown
    // straight away.
    wait()
    return () => {
      document.removeEventListener("focusout", later)
      // A match that has been replaced, or whose screen was left, must not be shown by a wait that
      // is still open.
      stop()
    }
  }, [arrived])
}

export function DatingRoot({ onOpenChat, onOpenProfile }: Props) {
  useNoScreenshots()
  const toast = useToast()
  const isMounted = useMounted()
  const createDirect = useApp((app) => app.createDirect)
  // `me` is taken apart from the actions because it may be missing; `dating` is put together again
  // below, after the check.
  const { me, error, ...actions } = useDating()
  const { reload } = actions
  const [tab, setTab] = useState<Tab>("deck")
  const [sheet, setSheet] = useState<"prefs" | "shop" | null>(null)
  // A match from any source overwrites the one on the sheet.
  const [match, setMatch] = useState<DatingMatch | null>(null)
  useArrivedMatch(setMatch)

  // Used by the match sheet and the list of matches. Failures are told here and come back as null,
  // so callers needn't catch them; the list goes on to reload in that case too.
  const openMatchChat = async (match: DatingMatch): Promise<DatingMatch | null> => {
    try {
      // Has to come first: the link below needs the id of this chat.
      const chat = await createDirect(match.peer)
      const path = `/api/dating/matches/${match.id}/chat`
      const linked = await api<DatingMatch>(path, { method: "POST", body: { chat_id: chat.id } })
      // The link is made even if the reader has left, but then no chat is opened over the place
      // they went to.
      if (isMounted()) {
        void reload()
        onOpenChat(chat)
      }
      return linked
    } catch (error) {
      tellFailure(toast, error)
      return null
    }
  }

  // Stands below all hooks, because React needs the same hooks on each render.
  if (!me) return <Waiting error={error} onRetry={reload} />
  const dating: Dating = { me, ...actions }
  const openShop = () => setSheet("shop")
  // The reload waits until the profile is closed, when gender and city may have changed and
  // blockers with them.
  const openProfile = () => onOpenProfile(() => void reload())
  // Without counts all three are 0 and the tabs show plain labels. Likes and intros share a tab: 3
  // and 2 give «Лайки · 5».
  const { likes = 0, intros = 0, new_matches = 0 } = me.counts ?? {}
  const counted = (label: string, count: number) => (count > 0 ? `${label} · ${count}` : label)
  return (
    <div className={css.root}>
      <div className={css.top}>
        <Segments
          label="Раздел"
          choices={[
            { key: "deck", label: "Колода" },
            { key: "likes", label: counted("Лайки", likes + intros) },
            { key: "matches", label: counted("Матчи", new_matches) },
            { key: "card", label: "Анкета" },
          ]}
          value={tab}
          onChange={setTab}
        />
        {me.profile && (
          <div className={css.tools}>
            <button type="button" className="btn ghost sm" onClick={() => setSheet("prefs")}>
              Фильтры
            </button>
            <button type="button" className="btn ghost sm" onClick={openShop}>
              💎 {me.profile.plus ? "Знакомства+" : "Магазин"}
            </button>
            {me.limits && (
              <span>
                {me.limits.likes_left == null ? "безлимит" : `лайков: ${me.limits.likes_left}`}
                {me.profile.boosted && " · 🚀"}
              </span>
            )}
          </div>
        )}
      </div>
      {tab === "deck" &&
        (me.profile && me.publishable ? (
          <SwipeDeck dating={dating} onMatch={setMatch} onOpenShop={openShop} />
        ) : (
          <DatingOnboarding me={me} onGo={() => setTab("card")} />
        ))}
      {tab === "likes" && <DatingLikes dating={dating} onMatch={setMatch} onOpenShop={openShop} />}
      {tab === "matches" && (
        <DatingMatches
          hasNew={new_matches > 0}
          onOpenMatchChat={openMatchChat}
          onOpenChat={onOpenChat}
          onChanged={() => void reload()}
        />
      )}
      {tab === "card" && (
        <DatingProfileEditor dating={dating} onOpenPrefs={() => setSheet("prefs")} onOpenProfile={openProfile} />
      )}

      <DatingPrefsSheet open={sheet === "prefs"} onClose={() => setSheet(null)} dating={dating} />
      <DatingShop open={sheet === "shop"} onClose={() => setSheet(null)} dating={dating} />
      {match && (
        <MatchSheet
          me={me}
          match={match}
          onWrite={() => {
            // The sheet goes before the chat is made, which takes requests. `match` in this
            // closure keeps its value for the next line.
            setMatch(null)
            void openMatchChat(match)
          }}
          onLater={() => {
            setMatch(null)
            setTab("matches")
          }}
          onClose={() => setMatch(null)}
        />
      )}
    </div>
  )
}

/**
 * Seen in two cases, with no profile and with one that can't be published yet; heading and button
 * differ accordingly. The blockers list what is still missing, and the button leads to the
 * editor's tab.
 */
function DatingOnboarding({ me, onGo }: { me: DatingMe; onGo: () => void }) {
  return (
    <div className={css.begin}>
      <span aria-hidden="true">💘</span>
      <h2>{me.profile ? "Анкета почти готова" : "Знакомства по вашему городу"}</h2>
      <p>
        Возраст, пол и город берутся из профиля — остаётся добавить фото и пару слов о себе. Анкета появляется сразу,
        без проверки. Колода взаимная: вы видите тех, кто подходит под ваши фильтры и кому подходите вы.
      </p>
      {me.blockers.length > 0 && (
        <ul className="list">
          {me.blockers.map(({ code, text }) => (
            <li key={code}>
              <Row icon="info" title={text} />
            </li>
          ))}
        </ul>
      )}
      <button type="button" className="btn primary block" onClick={onGo}>
        {me.profile ? "Открыть анкету" : "Создать анкету"}
      </button>
    </div>
  )
}

/**
 * Each of the three callbacks takes the sheet away. `onLater` also goes to the matches, while
 * `onClose` leaves the reader on the tab they were on.
 */
interface MatchProps {
  me: DatingMe
  match: DatingMatch
  onWrite: () => void
  onLater: () => void
  onClose: () => void
}

function MatchSheet({ me, match: { peer }, onWrite, onLater, onClose }: MatchProps) {
  return (
    <Sheet open title="💘 У вас матч!" onClose={onClose}>
      <div className={css.match}>
        <div>
          <Avatar user={me.user} size={64} />
          <span aria-hidden="true">💘</span>
          <Avatar user={peer} size={64} />
        </div>
        <b>{peer.display_name}</b>
        <p>Вы понравились друг другу. Чат — сквозное шифрование, как и все личные.</p>
        <button type="button" className="btn primary block" onClick={onWrite}>
          Написать
        </button>
        <button type="button" className="btn ghost block" onClick={onLater}>
          Позже
        </button>
      </div>
    </Sheet>
  )
}
