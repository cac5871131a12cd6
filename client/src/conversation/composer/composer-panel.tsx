import { type FormEvent, type KeyboardEvent, memo, useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import { useApp } from "@/core/session/use-app.ts"
import { useLongPress } from "@/core/ui/gestures.ts"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { EmojiPanel } from "@/screens.ts"
import type { ChatFlags } from "../model/chat-flags.ts"
import type { ComposerState } from "../model/create-composer.ts"
import { useChat, useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { typingNames } from "../shared/typing-names.ts"
import css from "./composer-panel.module.css"
import { ReplyStrip } from "./reply-strip.tsx"
import { TextPickBar } from "./text-pick-bar.tsx"

/** There Enter makes a new line: the keyboard has no other key for it. */
const isPhone = /Mobi|Android/i.test(navigator.userAgent)

export function useComposer<T>(select: (state: ComposerState) => T): T {
  return useStore(useOpenScreen().composer, useShallow(select))
}

export const ComposerPanel = memo(function ComposerPanel() {
  const { composer } = useOpenScreen()
  const { isBot } = useChatFlags()
  const editing = useComposer(({ edited }) => edited !== null)
  const [emojiOpen, setEmojiOpen] = useState(false)
  useEffect(() => composer.start(), [composer])
  useEffect(() => {
    // On a phone the keyboard would come up over what the chat was opened to read.
    if (matchMedia("(hover: hover)").matches) composer.field.current?.focus({ preventScroll: true })
  }, [composer])

  const onSubmit = (event: FormEvent) => {
    event.preventDefault()
    composer.submitComposer()
  }
  const toggleEmoji = () => {
    setEmojiOpen(!emojiOpen)
    if (emojiOpen) composer.field.current?.focus()
    else composer.field.current?.blur()
  }
  const onSticker = (id: string) => {
    setEmojiOpen(false)
    composer.sendSticker(id)
  }
  return (
    <div className={css.panel}>
      <TypingLine />
      <ReplyStrip />
      <TextPickBar />
      <form className={css.row} onSubmit={onSubmit}>
        <MessageField onFocus={() => setEmojiOpen(false)} />
        {EmojiPanel && !isBot && (
          <IconBtn
            name={emojiOpen ? "keyboard" : "smile"}
            title={emojiOpen ? "Клавиатура" : "Эмодзи и стикеры"}
            onClick={toggleEmoji}
          />
        )}
        <SendButton />
      </form>
      {EmojiPanel && emojiOpen && !isBot && (
        <EmojiPanel onEmoji={composer.insertEmoji} onSticker={editing ? undefined : onSticker} />
      )}
    </div>
  )
})

function TypingLine() {
  const { chatId } = useOpenScreen()
  const names = useApp((app) => typingNames(app, chatId))
  return (
    <div className={css.typing} aria-live="polite">
      {names && `${names} печатает…`}
    </div>
  )
}

function placeholderOf(flags: ChatFlags, isSlow: boolean): string {
  if (flags.moderationFace) return "Сообщение модератору"
  if (flags.isBot && !flags.adminFace) return "Напишите боту…"
  if (flags.isChannel) return "Новый пост"
  return isSlow && !flags.isAdmin ? "Медленный режим — пишите реже" : "Сообщение"
}

function MessageField({ onFocus }: { onFocus: () => void }) {
  const { composer } = useOpenScreen()
  const text = useComposer((state) => state.text)
  const flags = useChatFlags()
  const isSlow = useChat(({ type, slow_sec }) => type === "group" && Boolean(slow_sec))

  const handleComposerKey = (event: KeyboardEvent) => {
    // Enter takes over what an input method suggests; Safari ends the composition before the key (229).
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === "Enter" && !event.shiftKey && !isPhone) {
      event.preventDefault()
      composer.submitComposer()
    }
    const { edited, replyTarget } = composer.getState()
    if (event.key === "Escape" && (edited || replyTarget)) {
      event.preventDefault()
      composer.cancelReplyOrEdit()
    }
  }
  return (
    // The copy of the text gives the field its height: measuring it would lay out the page at every key.
    // What lies below the highest field needs no copy.
    <div className={css.field} data-text={text.slice(0, 3000)}>
      <textarea
        ref={composer.field}
        rows={1}
        value={text}
        onChange={(event) => composer.changeComposerText(event.target.value)}
        onKeyDown={handleComposerKey}
        onFocus={onFocus}
        placeholder={placeholderOf(flags, isSlow)}
        aria-label="Сообщение"
        enterKeyHint={isPhone ? "enter" : "send"}
      />
    </div>
  )
}

function SendButton() {
  const { isBot } = useChatFlags()
  const { isBlank, editing } = useComposer(({ text, edited }) => ({ isBlank: !text.trim(), editing: edited !== null }))
  const [menuOpen, setMenuOpen] = useState(false)
  const hasMenu = !editing && !isBot && !isBlank
  const press = useLongPress<HTMLButtonElement>(
    () => {
      if (!hasMenu) return
      navigator.vibrate?.(12)
      setMenuOpen(true)
    },
    { contextMenu: true },
  )
  const label = editing ? "Сохранить" : "Отправить"
  return (
    <div className={css.sender}>
      <button
        type="submit"
        className={css.send}
        disabled={isBlank}
        title={label}
        aria-label={label}
        // The field keeps the focus, and with it the phone's keyboard.
        onMouseDown={(event) => event.preventDefault()}
        {...press}
      >
        <Icon name={editing ? "check" : "send"} size={20} />
      </button>
      {menuOpen && hasMenu && <SendMenu onClose={() => setMenuOpen(false)} />}
    </div>
  )
}

function SendMenu({ onClose }: { onClose: () => void }) {
  const { composer } = useOpenScreen()
  const menu = useRef<HTMLDivElement>(null)
  useDismiss(LEVELS.menu, onClose)
  const sendSilently = () => {
    onClose()
    composer.submitComposer({ silent: true })
  }
  return (
    <>
      <button type="button" className={css.backdrop} aria-label="Закрыть" tabIndex={-1} onClick={onClose} />
      <div ref={menu} className={`floating ${css.menu}`} role="menu">
        <button type="button" role="menuitem" onClick={sendSilently}>
          <Icon name="bellOff" size={18} />
          Отправить без звука
        </button>
      </div>
    </>
  )
}
