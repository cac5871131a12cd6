import type { ScheduledMessage } from "@contract/scheduled.ts"
import { useEffect, useState } from "react"
import { pluralRu } from "@/core/base/format.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { newSendId } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { fromServiceTime } from "@/core/net/service-clock.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon } from "@/core/ui/kit.ts"
import { useMessages, useOpenScreen } from "../model/open-screen.ts"
import { sendTimeLabel } from "../model/send-time.ts"
import { dropUnsent, giveBack, keepUnsent } from "../shared/drafts.ts"
import { useComposer } from "./composer-state.ts"
import { ScheduledList } from "./scheduled-list.tsx"
import css from "./scheduled-strip.module.css"

/** Tells what waits for its time, and leads to it. */
export function ScheduledStrip() {
  const { app, chatId, conversation, composer, list: place, toast } = useOpenScreen()
  const list = useMessages((state) => state.scheduled)
  const editing = useComposer(({ edited }) => edited !== null)
  const failed = list.filter((message) => message.failed).length
  const [isOpen, setOpen] = useState(false)
  const isMounted = useMounted()
  useToday()
  useEffect(
    () =>
      app.getState().on("scheduled:changed", ({ chat_id, failed, reason }) => {
        if (chat_id !== chatId || !failed) return
        toast(`Отложенное сообщение не отправлено${reason ? `: ${reason}` : ""}`, "error")
      }),
    [app, chatId, toast],
  )

  const close = () => setOpen(false)
  const closeLast = () => conversation.getState().scheduled.length === 0 && close()
  const sendNow = async ({ id }: ScheduledMessage) => {
    place.followBottom()
    await conversation.sendScheduledNow(id)
    toast("Отправлено", "success")
    closeLast()
  }
  const cancel = async ({ id }: ScheduledMessage) => {
    await conversation.cancelScheduled(id)
    toast("Отправка отменена")
    closeLast()
  }
  const edit = async (message: ScheduledMessage) => {
    const { text: words } = conversation.schedPayload(message)
    const unsent = { key: newSendId(), text: words ?? "" }
    const takeBack = () => {
      // Another field may be open for this chat by now.
      if (!isMounted()) return giveBack(chatId, unsent.key, newSendId())
      dropUnsent(chatId, unsent.key)
      const { text } = composer.getState()
      if (`\n${text}`.endsWith(`\n${words}`)) return
      composer.changeComposerText([text, words].filter(Boolean).join("\n"))
    }
    // Once the message is cancelled its words are nowhere else, and the answer may be lost or come too late for this
    // page.
    keepUnsent(chatId, unsent)
    await conversation.cancelScheduled(message.id).catch((error) => {
      if (isAnswered(error)) dropUnsent(chatId, unsent.key)
      else takeBack()
      throw error
    })
    close()
    takeBack()
    composer.focusSoon()
    toast("Отправка отменена — текст в поле ввода")
  }
  return (
    <>
      {list.length > 0 && !editing && (
        <button type="button" className={cls(css.strip, failed > 0 && css.failed)} onClick={() => setOpen(true)}>
          <Icon name={failed ? "warn" : "clock"} size={17} />
          <span>
            {pluralRu(failed || list.length, "отложенное сообщение", "отложенных сообщения", "отложенных сообщений")}
            {failed ? " не отправлено" : ` · ближайшее ${sendTimeLabel(fromServiceTime(list[0]!.send_at))}`}
          </span>
        </button>
      )}
      {isOpen && (
        <ScheduledList
          list={list}
          payloadOf={conversation.schedPayload}
          onClose={close}
          onSendNow={sendNow}
          onEdit={edit}
          onCancel={cancel}
        />
      )}
    </>
  )
}
