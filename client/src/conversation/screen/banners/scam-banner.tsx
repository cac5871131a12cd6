/*
 * Warns the reader when a stranger's messages in a direct chat look like fraud. `ScamBanner` first
 * finds out whether the other side is a stranger, and only then mounts `Warning`, which searches
 * the messages and draws the advice. The reader can block, report or say that they know the
 * person; the last is stored for the chat, so the question isn't put again.
 */
import { memo, useEffect, useMemo, useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { useChat, useMessageList, useOpenScreen } from "../../model/open-screen.ts"
import { hasServerId } from "../../shared/message.ts"
import css from "../header/bars.module.css"
import { reportChat } from "../report-chat.ts"
import { knownContactIds } from "./known-contacts.ts"
import { scamAdvice, scamCategories } from "./scam-words.ts"

const dismissKey = (chatId: number) => `vm_scam_ok:${chatId}`
const isScamDismissed = (chatId: number) => readKey(dismissKey(chatId)) === "1"
const dismissScam = (chatId: number) => writeKey(dismissKey(chatId), "1")

/** Whoever has answered this often knows whom they write to. */
const OWN_MESSAGES = 3
/**
 * Only this many of the other side's latest messages are searched, which bounds the work in a long
 * chat.
 */
const LOOK_BACK = 40

/** A stranger who may still have to be looked at: not in the contacts, no bot, not yet called a friend. */
function useStranger(): number | null {
  const { chatId } = useOpenScreen()
  const peerId = useChat(({ type, saved, peer }) =>
    type === "direct" && !saved && !peer?.is_bot ? peer?.id : undefined,
  )
  const [isStranger, setStranger] = useState(false)
  useEffect(() => {
    // A dismissed chat ends here, before the contacts are asked for.
    if (!peerId || isScamDismissed(chatId)) return
    // The contacts may arrive after another chat has been opened. The cleanup drops such a late
    // answer and resets the state, so one person's result is never applied to the next.
    let wanted = true
    void knownContactIds().then((contacts) => wanted && setStranger(!contacts.has(peerId)))
    return () => {
      wanted = false
      setStranger(false)
    }
  }, [chatId, peerId])
  return isStranger && peerId ? peerId : null
}

export const ScamBanner = memo(function ScamBanner() {
  // The messages are searched inside `Warning`, so chats with known people are spared that work.
  const stranger = useStranger()
  return stranger === null ? null : <Warning peerId={stranger} />
})

function useScamAdvice(): string[] {
  const myId = useApp((app) => app.user.id)
  const messages = useMessageList()
  return useMemo(() => {
    const sent = messages.filter(hasServerId)
    // Two own messages still leave the search on; the third ends it, and the banner goes. Messages
    // the server hasn't taken yet don't count.
    if (sent.filter(({ sender_id }) => sender_id === myId).length >= OWN_MESSAGES) return []
    const theirs = sent.filter(({ sender_id }) => sender_id !== myId).slice(-LOOK_BACK)
    return scamAdvice(theirs.flatMap(({ payload }) => scamCategories(payload.text ?? "")))
  }, [messages, myId])
}

function Warning({ peerId }: { peerId: number }) {
  const screen = useOpenScreen()
  const { chatId } = screen
  const reportable = useChat((chat) => Boolean(chat.reportable))
  const toast = useToast()
  const blockUser = useApp((app) => app.blockUser)
  const advice = useScamAdvice()
  // The stored dismissal is read only when the chat or the person changes, so this flag is what
  // hides the banner at once.
  const [known, setKnown] = useState(false)
  const [block, busy] = useAction(async () => {
    await blockUser(peerId, true)
    toast("Пользователь заблокирован", "success")
  })
  // Has to stay below the hooks, which must run in the same order on each render.
  if (known || advice.length === 0) return null
  const dismiss = () => {
    dismissScam(chatId)
    setKnown(true)
  }
  return (
    <div ref={unasked} className={`${css.warning} ${css.red}`} role="alert">
      <Icon name="warn" size={20} />
      <div>
        <b>Похоже на мошенничество</b>
        {advice.map((text) => (
          <p key={text}>{text}</p>
        ))}
        <div className={css.buttons}>
          <button type="button" className="btn danger sm" disabled={busy} onClick={() => void block()}>
            Заблокировать
          </button>
          {reportable && (
            <button type="button" className="btn ghost sm" onClick={() => reportChat(screen)}>
              Пожаловаться
            </button>
          )}
          <button type="button" className="btn ghost sm" onClick={dismiss}>
            Это знакомый
          </button>
        </div>
      </div>
    </div>
  )
}
