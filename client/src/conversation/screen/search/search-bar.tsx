/*
 * Searches the open chat on the device and steps through the matches. The text lives in the tools
 * store as `search`, where null means closed, and the matches are computed from the messages
 * already loaded, newest first. When these run out, a walk loads older history until a page holds
 * a match; jumping to a date uses a walk too. Typing starts a short pause before the newest match
 * is shown, and any deliberate move cancels that pause.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react"
import { useStore } from "zustand"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { type MessageId, useMessageList, useMessages, useOpenScreen } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"
import { isViewOnce } from "../../shared/preview-text.ts"
import { searchableText } from "../../shared/searchable-text.ts"
import { JumpToDateSheet } from "./jump-to-date-sheet.tsx"
import css from "./search-bar.module.css"

const PAUSE_MS = 250
/**
 * Shorter queries, counted after trimming, match nothing and show neither a count nor the button
 * for searching deeper.
 */
const SHORTEST = 2

/** Finds messages of the open chat. They are sealed: only this device can look through them. */
export function SearchBar() {
  const { tools } = useOpenScreen()
  const text = useStore(tools, (state) => state.search)
  return text !== null && <OpenBar text={text} />
}

function OpenBar({ text }: { text: string }) {
  const { tools, conversation, list, toast, composer } = useOpenScreen()
  const messages = useMessageList()
  const hasMore = useMessages((state) => state.hasMore)
  const isWalking = useStore(tools, ({ walk }) => walk !== null)
  const [current, setCurrent] = useState<MessageId | null>(null)
  const [dateOpen, setDateOpen] = useState(false)
  const close = () => tools.setState({ search: null })
  useDismiss(LEVELS.screen, close)
  // The function is returned, not called: it runs as the effect's cleanup, so the composer takes
  // the keyboard when the search closes, not when it opens.
  useEffect(() => composer.takeKeyboard, [composer])

  const query = text.trim().toLowerCase()
  const isLong = query.length >= SHORTEST
  // Messages without a server id and view-once messages are left out. The same test serves the
  // loaded list and the pages of older history, so both agree on what a match is.
  const fits = (message: ChatMessage) =>
    hasServerId(message) && !isViewOnce(message) && searchableText(message.payload).toLowerCase().includes(query)
  // biome-ignore lint/correctness/useExhaustiveDependencies: `fits` changes with the query
  const matches = useMemo(() => (isLong ? messages.filter(fits).map(({ id }) => id) : []).reverse(), [messages, query])
  // With nothing chosen, or when the chosen message no longer matches, `indexOf` gives -1 and the
  // newest match at 0 counts as the current one.
  const index = Math.max(0, matches.indexOf(current ?? ""))

  /** Shows the newest match when nothing more is typed; whoever has gone on by then stays there. */
  const pending = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Dropping the timer first keeps a delayed jump to the newest match from pulling the reader away
  // from this one.
  const show = (id: MessageId) => {
    clearTimeout(pending.current)
    setCurrent(id)
    list.jumpTo(id)
  }

  // The timer reads this ref when it fires, so it uses the matches of the latest render, including
  // messages that arrived during the pause.
  const newest = useRef(matches[0])
  newest.current = matches[0]
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each text
  useEffect(() => {
    // Forgetting the choice makes Enter show the newest match of the new text before it steps on.
    setCurrent(null)
    pending.current = setTimeout(() => newest.current !== undefined && show(newest.current), PAUSE_MS)
    return () => clearTimeout(pending.current)
  }, [text])

  // The pause is cancelled here as well, or its jump could interrupt the walk that starts now.
  const searchDeeper = () => {
    clearTimeout(pending.current)
    return tools.startWalk("Ищем в истории", async (walk) => {
      let found: ChatMessage | undefined
      await conversation.loadOlderUntil((page) => {
        // The last fitting message of a page is taken as the nearest one, since pages run from
        // older to newer like the loaded list.
        found = page.findLast(fits)
        return found !== undefined
      }, walk)
      // A stopped walk ends silently: without this check it would claim that the beginning of the
      // chat was reached.
      if (walk.signal.aborted) return undefined
      if (!found) toast("Дальше совпадений нет — это начало чата")
      else setCurrent(found.id)
      return found?.id
    })
  }

  /** 1: to older ones. */
  const step = (by: 1 | -1) => {
    if (isWalking) return
    // At the oldest loaded match, or with no match at all, a step to older ones searches the
    // history while there is more. Otherwise steps go round: with 3 matches, 1 from index 2 gives
    // (2+1+3)%3 = 0, and -1 from index 0 gives (0-1+3)%3 = 2. Adding the length avoids a negative
    // remainder.
    if (by === 1 && isLong && hasMore && index >= matches.length - 1) void searchDeeper()
    else if (matches.length > 0) show(matches[(index + by + matches.length) % matches.length]!)
  }

  const jumpToDate = (date: Date) => {
    setDateOpen(false)
    void tools.startWalk("Листаем к дате", async (walk) => {
      const place = await conversation.jumpToDate(date, walk)
      if (walk.signal.aborted) return undefined
      // No place means that there was no message to land on; a place without `after` is the last
      // message, as nothing follows the date.
      if (!place) toast("В этом чате пока нет сообщений")
      else if (!place.after) toast("После этой даты сообщений нет — показываем последнее")
      return place?.id
    })
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // Enter during composition only confirms the characters of an input method and must not move
    // the search.
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return
    event.preventDefault()
    // Whoever is faster than the pause sees the newest match first.
    if (current === null && matches[0] !== undefined && !isWalking) show(matches[0])
    else step(1)
  }
  return (
    <search className={css.area}>
      <div className={css.bar}>
        <Icon name="search" size={20} />
        <input
          className={css.input}
          value={text}
          onChange={(event) => tools.setState({ search: event.target.value })}
          onKeyDown={onKeyDown}
          placeholder="Поиск в чате"
          aria-label="Поиск в чате"
          enterKeyHint="search"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: it was opened to write into it
          autoFocus
        />
        {isLong && (
          <span className={css.count} role="status">
            {matches.length > 0 ? `${index + 1} из ${matches.length}` : "нет"}
          </span>
        )}
        <IconBtn name="arrowUp" size={20} title="Раньше" onClick={() => step(1)} />
        <IconBtn name="arrowDown" size={20} title="Позже" onClick={() => step(-1)} />
        <IconBtn name="calendar" size={20} title="Перейти к дате" onClick={() => setDateOpen(true)} />
        <IconBtn name="close" size={20} title="Закрыть поиск" wayBack onClick={close} />
      </div>
      {isLong && hasMore && !isWalking && (
        <button type="button" className={css.deeper} onClick={() => void searchDeeper()}>
          {matches.length > 0
            ? "Искать дальше — в более ранних сообщениях"
            : "Среди загруженных нет — искать во всей истории"}
        </button>
      )}
      <JumpToDateSheet open={dateOpen} onClose={() => setDateOpen(false)} onPick={jumpToDate} />
    </search>
  )
}
