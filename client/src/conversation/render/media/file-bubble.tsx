import { type ReactNode, useState } from "react"
import { formatSize } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { shortFileName } from "@/core/media/file-name.ts"
import { saveFile } from "@/core/media/save-file.ts"
import { ApiError } from "@/core/net/api.ts"
import { Icon, Spinner, useToast } from "@/core/ui/kit.ts"
import { useRetry } from "@/core/ui/use-retry.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { messageFile } from "../../model/message-file.ts"
import type { MediaMessage } from "../../shared/message.ts"
import css from "./file-bubble.module.css"

interface Props {
  msg: MediaMessage
  chatKey: ChatKey | null
  /** Stands at the end of the last line. */
  end?: ReactNode
}

/** A press saves it. */
export function FileBubble({ msg, chatKey, end }: Props) {
  const { payload, meta, localBlob } = msg
  const toast = useToast()
  const [isCutOff, setCutOff] = useState(false)
  const [save, busy] = useAction(async () => {
    setCutOff(false)
    try {
      const place = await saveFile(await messageFile(msg, chatKey), payload.name)
      if (place) toast(place, "success")
    } catch (error) {
      setCutOff(error instanceof ApiError && !error.status)
      throw error
    }
  })
  useRetry(isCutOff, save)
  return (
    <button type="button" className={css.file} aria-busy={busy} onClick={() => void save()}>
      <span className={css.mark}>{busy ? <Spinner size={22} /> : <Icon name="file" size={22} />}</span>
      <span className={css.about}>
        <b title={payload.name}>{shortFileName(payload.name ?? "") || "Файл"}</b>
        <span className={css.line}>
          <Icon name="download" size={14} />
          {formatSize(payload.size)}
          {meta.purged && !localBlob && " · только на устройстве"}
          {end}
        </span>
      </span>
    </button>
  )
}
