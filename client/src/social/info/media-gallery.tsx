/*
 * Shows what a chat holds besides text, in tabs for media, files, links and voice messages. Pages
 * of raw messages are fetched from the newest back, mapped with the chat key, and sorted into
 * kinds together with the messages the chat has already loaded. Tabs with nothing in them are left
 * out, and further pages load as the end of the list comes near. Media tiles report which pictures
 * are there, and the viewer is opened with just those.
 */
import type { MessagesReply } from "@contract/message.ts"
import { useEffect, useMemo, useRef, useState } from "react"
import type { ChatInfoProps } from "@/conversation/shared/chat-info.ts"
import { mapMessage } from "@/conversation/shared/decode.ts"
import { formatDay, formatMoment } from "@/core/base/dates.ts"
import { formatSize } from "@/core/base/format.ts"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { usePages } from "@/core/hooks/use-pages.ts"
import { openLink } from "@/core/links/link-safety.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { api } from "@/core/net/api.ts"
import { Icon, LoadError, Row, Segments, Spinner } from "@/core/ui/kit.ts"
import { type FoundMedia, findMedia, type KeptMedia } from "./found-media.ts"
import css from "./media-gallery.module.css"
import { MediaTile } from "./media-tile.tsx"

/**
 * Also the test for the last page, so the limit sent and the length compared have to stay the same
 * number.
 */
const PAGE_SIZE = 60
const NEAR_PX = 400
const LINK_LENGTH = 60

const TABS = [
  { key: "media", label: "Медиа" },
  { key: "files", label: "Файлы" },
  { key: "links", label: "Ссылки" },
  { key: "voice", label: "Голосовые" },
] as const
type Tab = (typeof TABS)[number]["key"]

type Props = Pick<ChatInfoProps, "messages" | "chatKey" | "onOpenMedia" | "onJump"> & { chatId: number }

/** A chat's photos, videos, files, links and voice messages. Only this device can tell them apart. */
export function MediaGallery({ chatId, messages, chatKey, onOpenMedia, onJump }: Props) {
  // `before` is null for the first page and afterwards the `next` of the page before it.
  const pages = usePages(async (before) => {
    const path = `/api/chats/${chatId}/messages?files=1&limit=${PAGE_SIZE}`
    const { messages: items = [] } = await api<MessagesReply>(before === null ? path : `${path}&before=${before}`)
    // A full page may have older ones behind it, and its smallest id is where they start: 60 rows
    // with ids 941 to 882 give 882, 59 rows give null. When exactly 60 exist, one more request
    // brings an empty page and ends it. The minimum isn't taken of an empty page, as its length is
    // not 60.
    return { items, next: items.length === PAGE_SIZE ? Math.min(...items.map(({ id }) => id)) : null }
  }, chatId)
  const { items, error, loading, hasMore } = pages
  // Mapped again when the key changes. It is kept apart from the next step so that a new message
  // in the chat doesn't map all the loaded pages again.
  const loaded = useMemo(() => items.map((row) => mapMessage(row, chatKey)), [items, chatKey])
  const found = useMemo(() => findMedia(loaded, messages), [loaded, messages])
  const [chosen, setChosen] = useState<Tab>("media")
  const tabs = TABS.filter(({ key }) => found[key].length > 0)
  // The choice itself stays as it was: if the chosen tab is empty, the first one with content is
  // shown, and the chosen one returns once it has something. Undefined means that nothing has been
  // found so far.
  const tab = tabs.find(({ key }) => key === chosen)?.key ?? tabs[0]?.key
  // The number counts what is loaded, so 60 photos with older pages left read "60+". Links get no
  // plus, just as their list offers no button to load more.
  const plus = (key: Tab) => (hasMore && key !== "links" ? "+" : "")
  return (
    <div className="card">
      <b>
        <Icon name="image" size={17} /> Медиа, файлы и ссылки
      </b>
      {tab ? (
        <>
          <Segments
            label="Что показать"
            choices={tabs.map(({ key, label }) => ({ key, label: `${label} ${found[key].length}${plus(key)}` }))}
            value={tab}
            onChange={setChosen}
          />
          {/* Scrolls by itself: what follows in the sheet could else not be reached before the chat's first photo. */}
          <div key={tab} className={`media-list ${css.list}`}>
            <Shown tab={tab} found={found} chatKey={chatKey} onOpenMedia={onOpenMedia} onJump={onJump} />
            {(hasMore || error) && tab !== "links" && <More {...pages} />}
          </div>
        </>
      ) : loading ? (
        <p className={css.waiting}>
          <Spinner size={16} /> Ищем фото в переписке…
        </p>
      ) : error ? (
        <LoadError error={error} onRetry={pages.reload} />
      ) : (
        <p>В этом чате пока нет фото, видео и файлов</p>
      )}
    </div>
  )
}

/** Loads on by itself when it comes near; after a failure it waits to be pressed. */
function More({ error, loading, hasMore, more, reload }: Omit<ReturnType<typeof usePages>, "items" | "setItems">) {
  // The same button is watched for nearness and pressed by hand. If a failure left no known next
  // page, pressing it reloads instead.
  const button = useRef<HTMLButtonElement>(null)
  const isNear = useNearby(button, NEAR_PX, ".media-list")
  useEffect(() => {
    // Without the error check a failed page would be asked for again and again. When a page has
    // arrived and the button is still near, `loading` turning false runs this once more, so a
    // short list goes on filling.
    if (isNear && !loading && !error) void more()
  }, [isNear, loading, error, more])
  return (
    <button
      ref={button}
      type="button"
      className="btn ghost sm"
      disabled={loading}
      onClick={() => void (hasMore ? more() : reload())}
    >
      {loading ? "Загружаем…" : "Показать ещё"}
    </button>
  )
}

interface ShownProps extends Omit<Props, "chatId" | "messages"> {
  tab: Tab
  found: FoundMedia
}

function Shown({ tab, found, chatKey, onOpenMedia, onJump }: ShownProps) {
  /** The photos and videos that are there: the viewer leaves the others out. */
  const [resolved] = useState(() => new Set<number>())
  // The set is changed in place and draws nothing anew, as it is read at a press only. It starts
  // empty each time the tab changes, and the tiles then report again.
  if (tab === "media") {
    const open = (message: KeptMedia) => {
      // The index has to be counted in the filtered list: with media 9, 8, 7 of which 9 and 7 are
      // there, pressing 7 opens index 1, not 2. A message that isn't in the list would give -1,
      // which becomes 0.
      const list = found.media.filter(({ id }) => resolved.has(id))
      onOpenMedia?.({ list, index: Math.max(0, list.indexOf(message)), chatKey })
    }
    return (
      <div className={css.grid}>
        {found.media.map((message) => (
          <MediaTile
            key={message.id}
            message={message}
            chatKey={chatKey}
            onResolved={(id) => resolved.add(id)}
            onOpen={open}
          />
        ))}
      </div>
    )
  }
  // Files and voice messages jump to their message, while links open themselves. One message can
  // hold several links, so a link's key has both the id and the link. A voice message of 2600 ms
  // is shown as 3 seconds.
  return (
    <div className={css.rows}>
      {tab === "files" &&
        found.files.map(({ id, payload: { name, size }, created_at }) => (
          <Row
            key={id}
            icon="file"
            title={name || "Файл"}
            sub={`${formatSize(size)} · ${formatDay(created_at)}`}
            onClick={() => onJump(id)}
          />
        ))}
      {tab === "links" &&
        found.links.map(({ link, message: { id, created_at } }) => (
          <Row
            key={`${id} ${link}`}
            icon="link"
            title={withoutScheme(link).slice(0, LINK_LENGTH)}
            sub={formatDay(created_at)}
            onClick={() => openLink(link)}
          />
        ))}
      {tab === "voice" &&
        found.voice.map(({ id, payload: { duration_ms = 0 }, sender, created_at }) => (
          <Row
            key={id}
            icon="mic"
            title={`Голосовое · ${Math.round(duration_ms / 1000)} с`}
            sub={[sender.display_name, formatMoment(created_at)].filter(Boolean).join(" · ")}
            onClick={() => onJump(id)}
          />
        ))}
    </div>
  )
}
