/*
 * Offers a settings row for one chat's notification sound, going through the native bridge.
 * Without a bridge the optional calls yield undefined, so the row shows the common sound and a
 * press does nothing.
 */
import type { Chat } from "@contract/chat.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { notifyBridge } from "@/core/native/native.ts"
import { Row, useToast } from "@/core/ui/kit.ts"

/** The chat's own notification sound, which the phone keeps. */
export function ChatSoundRow({ chat }: { chat: Chat }) {
  const toast = useToast()
  const chat_id = String(chat.id)
  const { data: title, setData } = useLoad(async () => (await notifyBridge()?.soundOf({ chat_id }))?.title, [chat_id])
  const [pick] = useAction(async () => {
    const picked = await notifyBridge()?.pickSound({ chat_id })
    // Leaving the picker without a change keeps the old title and shows no toast.
    if (!picked?.changed) return
    // Shows the new title without asking the bridge again. An empty one stands for the common
    // sound.
    setData(picked.title)
    toast(picked.title ? `Звук чата: ${picked.title}` : "Звук как у всех чатов", "success")
  })
  return (
    <Row
      icon="volume"
      title="Звук уведомлений"
      sub={title ? `Свой: ${title}` : "Как у всех чатов · выбрать свой"}
      onClick={() => void pick()}
    />
  )
}
