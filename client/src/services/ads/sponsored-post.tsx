import type { Chat } from "@contract/chat.ts"
import { AdBubble } from "./ad-bubble.tsx"
import { useServedAd } from "./use-served-ad.ts"

interface Props {
  chat: Pick<Chat, "id">
  /** Returns true when it has opened that name itself. */
  onOpenHandle?: (name: string) => boolean
}

/** What others pay for, below a channel's own posts. */
export function SponsoredPost({ chat, onOpenHandle }: Props) {
  const { ad, box, go } = useServedAd(`/api/ads/serve?chat_id=${chat.id}`, "/api/ads/event", { chat_id: chat.id })
  if (!ad) return null
  const button = ad.url ? ad.button || "Подробнее" : undefined
  return (
    <AdBubble ref={box} title={ad.title} text={ad.text} button={button} onGo={() => go(onOpenHandle)}>
      <small>Разместить свою рекламу: Продукты → Реклама</small>
    </AdBubble>
  )
}
