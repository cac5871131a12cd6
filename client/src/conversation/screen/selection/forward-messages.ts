import type { Chat } from "@contract/chat.ts"
import { sleep } from "@/core/base/async.ts"
import { pluralRu } from "@/core/base/format.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { loadMessageMedia } from "@/core/vault/media-vault.ts"
import { forwardTo } from "../../engine/forward.ts"
import { prepareMedia } from "../../engine/prepare-media.ts"
import { partsOf } from "../../model/message-tools.ts"
import type { OpenScreen } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId, type MediaMessage } from "../../shared/message.ts"
import { isMediaMessage } from "../../shared/payload.ts"

/** What takes longer, such as a video, goes on by itself: the person is told that it is on its way. */
const PATIENCE_MS = 2000

/** As it was sent: the sender's own copy may be the picture as the camera made it, with the place where it was taken. */
const sentFile = (message: MediaMessage & { id: number }, key: ChatKey | null): Promise<Blob> =>
  loadMessageMedia(message, key, message.payload).catch(async (error) => {
    const { localBlob, payload } = message
    if (!localBlob) throw error
    const file = new File([localBlob], payload.name, { type: localBlob.type })
    return (await prepareMedia(file, { keepVideo: true })).blob
  })

/** The first failure ends it, and is told. */
export async function forwardMessages(screen: OpenScreen, messages: ChatMessage[], target: Chat): Promise<void> {
  const { app, conversation, toast } = screen
  const { chatKey } = conversation.getState()
  const forwardMessage = forwardTo(app, target)
  const parts = messages.flatMap(partsOf).filter(hasServerId)
  const sends: Promise<void>[] = []
  let failed = false
  const fail = (error: unknown) => {
    if (!failed) tellFailure(toast, error)
    failed = true
  }
  const patience = () => Promise.race([Promise.all(sends), sleep(PATIENCE_MS)])
  for (const [index, part] of parts.entries()) {
    const before = parts[index - 1]
    // Words and files go out in lines of their own, and would change places.
    if (before && isMediaMessage(before) !== isMediaMessage(part)) await patience()
    const file = isMediaMessage(part) ? await sentFile(part, chatKey).catch(fail) : undefined
    if (failed) return
    sends.push(forwardMessage(part, file ?? undefined).catch(fail))
  }
  await patience()
  if (failed) return
  const count = pluralRu(parts.length, "сообщение переслано", "сообщения пересланы", "сообщений переслано")
  toast(`${parts.length > 1 ? count : "Переслано"} в «${target.name}»`, "success")
}
