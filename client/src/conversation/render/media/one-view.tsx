/*
 * Draws the card of a one-view photo or video and takes it through its viewing. A press fetches
 * the sealed file, decrypts it with the chat key and puts its object URL into `viewed`, which
 * brings up the viewer. When `viewed` is cleared or the card unmounts, the effect's cleanup
 * revokes the URL and tells the server that the view is done. The label and whether the card can
 * be pressed follow from this local state together with the openers and the file address in the
 * message.
 */
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { pictureUrl } from "@/core/media/pictures.ts"
import { videoUrl } from "@/core/media/videos.ts"
import { api } from "@/core/net/api.ts"
import { apiBlob } from "@/core/net/uploads.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { openFile } from "@/core/vault/file-sealer.ts"
import { hasServerId, type MediaMessage } from "../../shared/message.ts"
import css from "./one-view.module.css"
import { OneViewViewer } from "./one-view-viewer.tsx"

interface Props {
  msg: MediaMessage
  chatKey: ChatKey | null
  mine: boolean
  myId: number
  isGroup?: boolean
}

/**
 * Error codes that turn the card to opened. After any other error it can be pressed again.
 */
const SPENT = new Set(["ONCE_OPENED", "ONCE_GONE"])

/**
 * For a recipient, seen goes before gone: a photo already viewed still reads as opened when its
 * file has been removed. The sender of a group message gets a number, so 2 openers give "открыли:
 * 2", while elsewhere any opener at all is enough for "Открыто".
 */
function statusOf({ msg, mine, isGroup }: Props, openers: number, isSeen: boolean, isGone: boolean): string {
  if (!mine) return isSeen ? "Открыто" : isGone ? "Больше недоступно" : "Один просмотр · нажмите, чтобы открыть"
  if (!hasServerId(msg)) return "Один просмотр"
  if (isGroup) return openers ? `Один просмотр · открыли: ${openers}` : "Один просмотр · ещё не открыли"
  return openers ? "Открыто" : "Один просмотр · не открыто"
}

/** A photo or video that each recipient can open one time. */
export function OneViewMedia(props: Props) {
  const { msg, chatKey, mine, myId } = props
  const { id, payload, file_url, once_opened = [], sender_id } = msg
  const isVideo = payload.t === "video"
  const [viewed, setViewed] = useState<string | null>(null)
  const [isConsumed, setConsumed] = useState(false)
  const isMounted = useMounted()

  const [open, isLoading] = useAction(async () => {
    // Checked before the request, so nothing is fetched that couldn't be decrypted.
    if (!chatKey) throw new Error("Ключ чата недоступен")
    try {
      const sealed = await apiBlob(`/api/once/${id}`)
      // The type comes from the payload, or else from the kind, because the sealed bytes don't
      // reveal it.
      const file = await openFile(chatKey, sealed, payload.mime || (isVideo ? "video/mp4" : "image/jpeg"))
      const url = await (isVideo ? videoUrl : pictureUrl)(file)
      // If the bubble has gone, nobody has seen the picture: it can be opened once more for a while.
      if (isMounted()) setViewed(url)
    } catch (error) {
      // The error is noted and then thrown on in either case, so that `useAction` can still report
      // it.
      if (SPENT.has((error as { code?: string }).code ?? "")) setConsumed(true)
      throw error
    }
  })

  // Closed, or gone with its card: either way the view is over.
  useEffect(() => {
    // A card that was never opened has no cleanup, so it reports nothing.
    if (!viewed) return
    return () => {
      URL.revokeObjectURL(viewed)
      api(`/api/once/${id}/done`, { method: "POST" }).catch(() => {})
    }
  }, [viewed, id])

  // The sender doesn't count as an opener: with sender 5, a list of [5, 8] gives 1.
  const openers = once_opened.filter((userId) => userId !== sender_id).length
  const isSeen = isConsumed || viewed !== null || (!mine && once_opened.includes(myId))
  // A message still on its way may lack an address too, so only one with a server id can be gone.
  const isGone = hasServerId(msg) && !file_url
  const isSpent = mine ? openers > 0 : isSeen
  return (
    <>
      <button
        type="button"
        className={css.card}
        disabled={mine || !hasServerId(msg) || isSeen || isGone || isLoading}
        onClick={() => void open()}
      >
        <span className={css.mark}>
          {isLoading ? <Spinner size={20} /> : isSpent ? <Icon name="check" size={20} /> : "1"}
        </span>
        <span>
          <b>{isVideo ? "Видео" : "Фото"}</b>
          <span className={css.status}>{statusOf(props, openers, isSeen, isGone)}</span>
        </span>
      </button>
      {viewed && (
        <OneViewViewer
          url={viewed}
          kind={isVideo ? "video" : "image"}
          caption={payload.text}
          onClose={() => {
            // Set together with `viewed`: clearing that alone would make the card pressable again
            // until the message itself lists this user.
            setConsumed(true)
            setViewed(null)
          }}
        />
      )}
    </>
  )
}
