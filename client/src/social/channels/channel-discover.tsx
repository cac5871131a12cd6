/*
 * Shows public channels by topic and lets the person join one. The chosen category drives the
 * request; the reply brings both the channels and the topics for the chips. Tapping a channel only
 * stores its id, which opens the join sheet, and that sheet passes the joined chat on to
 * onOpenChat.
 */
import type { DiscoverReply } from "@contract/channels.ts"
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { subscriberCountText } from "@/conversation/shared/chat-rights.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, Empty, Icon, Row, Waiting } from "@/core/ui/kit.ts"
import { JoinByLinkSheet } from "@/screens.ts"
import { wheelSideways } from "../wheel-sideways.ts"
import css from "./channels.module.css"

export function ChannelDiscover({ onOpenChat }: { onOpenChat: (chat: Chat) => void }) {
  const [category, setCategory] = useState("")
  // The id of the channel whose join sheet is open; null means no sheet.
  const [joining, setJoining] = useState<number | null>(null)
  const { data, error, loading, reload } = useLoad(
    async (signal) => {
      // With no topic chosen this is an empty string, so the address has no query at all.
      const query = category && `?category=${category}`
      // The reply is marked with the topic it was asked for, so that the render can tell whose
      // channels it holds.
      return { ...(await api<DiscoverReply>(`/api/channels/discover${query}`, { signal })), category }
    },
    [category],
  )
  // Channels loaded for another topic don't count. Right after a switch from "Все" to a topic,
  // data may still carry "" as its category: found is then undefined and the waiting state is
  // shown, while the chips go on using the topics of that older reply. An empty array is
  // different: the topic has loaded and has no channels.
  const found = data?.category === category ? data.chats : undefined
  return (
    <>
      <div ref={wheelSideways} className={`chips ${css.categories}`}>
        {[["", "Все"], ...(data?.categories ?? [])].map(([key = "", label]) => (
          <button key={key} type="button" aria-pressed={key === category} onClick={() => setCategory(key)}>
            {label}
          </button>
        ))}
      </div>
      {!found && <Waiting error={loading ? undefined : error} onRetry={reload} />}
      {found?.length === 0 && (
        <Empty icon="megaphone" text="В этой тематике каналов пока нет. Создайте первый — «+» → Канал." />
      )}
      {found && found.length > 0 && (
        <div className="list">
          {found.map(({ id, name, avatar, members_count, username, about, member }) => (
            <Row
              key={id}
              left={<Avatar user={{ display_name: name, avatar }} size={36} />}
              title={name}
              sub={[subscriberCountText(members_count), username && `@${username}`, about?.slice(0, 60)]
                .filter(Boolean)
                .join(" · ")}
              right={member ? <span className="chip">подписан</span> : <Icon name="plus" size={20} />}
              onClick={() => setJoining(id)}
            />
          ))}
        </div>
      )}
      {joining !== null && (
        <JoinByLinkSheet query={{ id: joining }} onClose={() => setJoining(null)} onJoined={onOpenChat} />
      )}
    </>
  )
}
