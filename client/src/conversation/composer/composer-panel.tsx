/*
 * Lays out everything at the foot of an open chat: strips for what is pending, the row with the
 * field and its buttons, the emoji panel and a bot's keyboard. State lives in the composer,
 * attachments and recorder of the open screen, and the parts here subscribe to the slices they
 * need. Text goes from the field to the composer's store at each change; Enter, the send button
 * and the silent entry of its menu all end in `attachments.submit`. The last button in the row
 * depends on text, files, editing and recording together, so that it either records, sends or
 * saves.
 */
import { type ClipboardEvent, type KeyboardEvent, memo, type RefObject, useEffect, useRef, useState } from "react"
import { useApp } from "@/core/session/use-app.ts"
import { Beside } from "@/core/ui/backdrop.tsx"
import { useLongPress } from "@/core/ui/gestures.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { askText, Icon, IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import type { ChatFlags } from "../model/chat-flags.ts"
import { type MarkdownMark, markOfKey } from "../model/markdown.ts"
import { useChat, useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { sendLater } from "../model/send-later.ts"
import { typingNames } from "../model/typing-names.ts"
import { canInChat } from "../shared/chat-rights.ts"
import { EmojiPanel } from "../stickers/emoji-panel.tsx"
import { AccessPicker } from "./access-picker.tsx"
import { AttachButton, BotPhotoButton } from "./attach-menu.tsx"
import { AttachmentStrip } from "./attachment-strip.tsx"
import { BotKeyboard, BotKeyboardToggle, BotMenu, useBotKeyboard } from "./bot-keyboard.tsx"
import css from "./composer-panel.module.css"
import { useAttachments, useComposer, useRecorder } from "./composer-state.ts"
import { filesOf } from "./files-of.ts"
import { KeptRecording, RecordButton, RecordingBar, VoiceMasks } from "./recording-bar.tsx"
import { ReplyStrip } from "./reply-strip.tsx"
import { RoundVideoRecorder } from "./round-video-recorder.tsx"
import { ScheduledStrip } from "./scheduled-strip.tsx"
import { SendLaterSheet } from "./send-later-sheet.tsx"
import { TextPickBar } from "./text-pick-bar.tsx"
import { TextTools } from "./text-tools.tsx"
import { TypedLink } from "./typed-link.tsx"
import { UploadStrip } from "./upload-strip.tsx"

/** Toasts stand above the panel, however much lies in it: they would cover what is typed, and the buttons. */
function useRoomForToasts(panel: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const { style } = document.documentElement
    // The panel grows with each strip and line of text, so its height is observed, not computed.
    // It is published on the root element, where styles outside the panel can read it.
    const sizes = new ResizeObserver(([entry]) => style.setProperty("--composer", `${entry!.contentRect.height}px`))
    sizes.observe(panel.current!)
    return () => {
      sizes.disconnect()
      // Without this the toasts would keep their distance from a panel that is gone.
      style.removeProperty("--composer")
    }
  }, [panel])
}

/** There Enter makes a new line: the keyboard has no other key for it. */
const isPhone = /Mobi|Android/i.test(navigator.userAgent)

/**
 * It takes no props, so with `memo` a render of its parent doesn't render it; its own hooks do.
 */
export const ComposerPanel = memo(function ComposerPanel() {
  const { composer, attachments, recorder } = useOpenScreen()
  const { isBot } = useChatFlags()
  const editing = useComposer(({ edited }) => edited !== null)
  const hasFiles = useAttachments(({ items }) => items.length > 0)
  const isRecording = useRecorder(({ recording }) => recording !== null)
  const [emojiOpen, setEmojiOpen] = useState(false)
  // Held here because the field's hint, the toggle and the keyboard all need the same state.
  const bot = useBotKeyboard()
  const panel = useRef<HTMLDivElement>(null)
  useRoomForToasts(panel)
  // A recording only hides the emoji: `emojiOpen` stays true, and the panel returns once the
  // recording is over.
  const hasEmoji = emojiOpen && !isBot && !isRecording
  const closeEmoji = () => {
    setEmojiOpen(false)
    composer.takeKeyboard()
  }
  useDismiss(LEVELS.screen, closeEmoji, hasEmoji)
  // What `start` returns becomes the effect's clean-up, so it is run on unmount or when the
  // composer changes. The recorder below follows the same pattern.
  useEffect(() => composer.start(), [composer])
  useEffect(() => recorder.start(), [recorder])
  useEffect(() => composer.takeKeyboard(), [composer])

  const submit = inPage(() => attachments.submit())
  const toggleEmoji = () => {
    // `emojiOpen` is still the value from before the press. Closing therefore focuses the field,
    // and opening blurs it, which puts a phone's keyboard away to make room. Focusing the field by
    // hand closes the emoji too, through `onFocus`.
    setEmojiOpen(!emojiOpen)
    if (emojiOpen) composer.field.current?.focus()
    else composer.field.current?.blur()
  }
  // A sticker is sent at once and closes the panel, while an emoji is put into the text and leaves
  // it open. The panel gets no sticker handler during an edit or with files attached.
  const onSticker = (id: string) => {
    setEmojiOpen(false)
    composer.sendSticker(id)
  }
  return (
    <div ref={panel} className={css.panel}>
      <TypingLine />
      <ScheduledStrip />
      <AccessPicker />
      <AttachmentStrip />
      <TypedLink />
      <KeptRecording />
      <ReplyStrip />
      <TextTools />
      <TextPickBar />
      <UploadStrip />
      <VoiceMasks />
      <form className={css.row} onSubmit={submit}>
        {isBot ? (
          <>
            <BotMenu />
            <BotPhotoButton />
          </>
        ) : (
          !editing && <AttachButton />
        )}
        <MessageField onFocus={() => setEmojiOpen(false)} hint={bot.keyboard?.placeholder} />
        <BotKeyboardToggle {...bot} />
        {!isBot && (
          <IconBtn
            name={emojiOpen ? "keyboard" : "smile"}
            title={emojiOpen ? "Клавиатура" : "Эмодзи и стикеры"}
            onClick={toggleEmoji}
          />
        )}
        <RecordingBar />
        <LastButton />
      </form>
      {hasEmoji && (
        <EmojiPanel onEmoji={composer.insertEmoji} onSticker={editing || hasFiles ? undefined : onSticker} />
      )}
      {!isRecording && <BotKeyboard {...bot} />}
      <RoundVideo />
    </div>
  )
})

function RoundVideo() {
  const { recorder } = useOpenScreen()
  // Null while no round video is being made; the recorder is mounted only for as long as this is
  // set.
  const round = useRecorder((state) => state.round)
  return (
    round && (
      <RoundVideoRecorder
        auto={round.isAuto}
        holding={round.isHeld}
        action={round.action}
        onBegin={recorder.beginRoundVideo}
        onClose={recorder.closeRoundVideo}
        onSend={recorder.sendRoundVideo}
        onKeep={recorder.keepRoundVideo}
      />
    )
  )
}

function TypingLine() {
  const { chatId } = useOpenScreen()
  const names = useApp((app) => typingNames(app, chatId))
  // The element stays even with nobody typing: screen readers announce changes inside a live
  // region that already exists.
  return (
    <div className={css.typing} aria-live="polite">
      {names && `${names} печатает…`}
    </div>
  )
}

/** `hint`: a bot's. */
function placeholderOf(flags: ChatFlags, isSlow: boolean, hint?: string): string {
  // The order matters, as the first match wins: a moderation chat gets its own text even if it is
  // also a bot's, and an admin's face skips the bot's hint.
  if (flags.moderationFace) return "Сообщение модератору"
  if (flags.isBot && !flags.adminFace) return hint || "Напишите боту…"
  if (flags.isChannel) return "Новый пост"
  // Admins see the usual text even in a slow group.
  return isSlow && !flags.isAdmin ? "Медленный режим — пишите реже" : "Сообщение"
}

function MessageField({ onFocus, hint }: { onFocus: () => void; hint?: string }) {
  const { composer, attachments, recorder } = useOpenScreen()
  const text = useComposer((state) => state.text)
  const hasFiles = useAttachments(({ items }) => items.length > 0)
  const flags = useChatFlags()
  // A `slow_sec` of 0 or a missing one means no slow mode.
  const isSlow = useChat(({ type, slow_sec }) => type === "group" && Boolean(slow_sec))

  const askForLink = async (mark: MarkdownMark) => {
    const url = await askText({ title: "Ссылка", initial: "https://", confirmLabel: "Вставить" })
    // The prefilled beginning, left as it was, counts as no link; so does a dismissed dialog.
    if (url && url !== "https://") composer.mark(mark, url)
  }
  /** It keeps the focus below the recording's bar, where nobody sees what is typed. */
  const isCovered = () => recorder.getState().recording !== null
  // The checks go from the most specific to the most general: formatting, then a suggested name,
  // then sending, then leaving a reply or an edit. Each one that acts calls `preventDefault`,
  // which also tells listeners further up that the key is taken.
  const handleComposerKey = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (isCovered()) return
    // Enter takes over what an input method suggests; Safari ends the composition before the key (229).
    if (event.nativeEvent.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const mark = flags.isBot ? undefined : markOfKey(event.nativeEvent)
    const { selectionStart, selectionEnd } = event.currentTarget
    // A mark is put around selected words, so without a selection the key is left to the browser.
    // The entry without a `mark.mark` is the link, which works with just a caret.
    if (mark && (!mark.mark || selectionStart < selectionEnd)) {
      event.preventDefault()
      return void (mark.mark ? composer.mark(mark) : askForLink(mark))
    }
    // A function, so names are looked up only for Enter, Tab and Escape and not at each letter.
    // With a selection there is no single caret to complete at, and the result is undefined.
    const firstMeant = () => (selectionStart < selectionEnd ? [] : composer.mentionsAt(text, selectionEnd))[0]
    if ((event.key === "Enter" || event.key === "Tab") && !event.shiftKey) {
      const first = firstMeant()
      if (first) {
        event.preventDefault()
        // Returning here keeps the Enter that picks a name from also sending the message. A Tab
        // with no name to pick falls through and moves the focus as usual.
        return composer.mention(first)
      }
    }
    if (event.key === "Enter" && !event.shiftKey && !isPhone) {
      event.preventDefault()
      // Called directly, since Enter in a textarea doesn't submit its form.
      attachments.submit()
    }
    const { edited, replyTarget } = composer.getState()
    // While names are suggested, Escape isn't used up here, so a reply or an edit isn't lost by
    // closing the suggestions.
    if (event.key === "Escape" && (edited || replyTarget) && !firstMeant()) {
      event.preventDefault()
      composer.cancelReplyOrEdit()
    }
  }
  const onPaste = (event: ClipboardEvent) => {
    const { types } = event.clipboardData
    // A table or a document brings a picture of itself along.
    const isText = types.includes("text/html") && types.includes("text/plain")
    // During an edit files are ignored, as the attachments belong to a new message.
    const files = isText || composer.getState().edited ? [] : filesOf(event.clipboardData)
    // The browser then pastes the text by itself, and `onChange` picks it up.
    if (files.length === 0) return
    event.preventDefault()
    attachments.addFiles(files)
  }
  return (
    // The copy of the text gives the field its height: measuring it would lay out the page at every key.
    // What lies below the highest field needs no copy.
    <div className={css.field} data-text={text.slice(0, 3000)}>
      <textarea
        ref={composer.field}
        rows={1}
        value={text}
        onChange={(event) => isCovered() || composer.changeComposerText(event.target.value)}
        onKeyDown={handleComposerKey}
        onFocus={onFocus}
        onPaste={onPaste}
        placeholder={hasFiles ? (flags.isChannel ? "Текст поста…" : "Подпись…") : placeholderOf(flags, isSlow, hint)}
        aria-label="Сообщение"
        enterKeyHint={isPhone ? "enter" : "send"}
      />
    </div>
  )
}

/** The record button while there is nothing to send. */
function LastButton() {
  const { isBot } = useChatFlags()
  const hasMedia = useChat((chat) => canInChat(chat, "media"))
  // Spaces and line breaks alone count as nothing to send.
  const isBlank = useComposer(({ text }) => !text.trim())
  const editing = useComposer(({ edited }) => edited !== null)
  const hasFiles = useAttachments(({ items }) => items.length > 0)
  const recording = useRecorder((state) => state.recording)
  const canRecord = !isBot && !editing && hasMedia
  // The same component as in the idle case below, in the same place, so React keeps the very
  // button that the finger is holding.
  if (recording === "hold") return <RecordButton />
  // The recording's own button lies over this place.
  if (recording) return null
  if (canRecord && isBlank && !hasFiles) return <RecordButton />
  // Attached files make up for missing text, but not during an edit. With one photo and no text
  // the button is active; when a message is edited down to nothing, it is disabled even if a photo
  // waits in the draft.
  return <SendButton isBlank={isBlank && (editing || !hasFiles)} />
}

function SendButton({ isBlank }: { isBlank: boolean }) {
  const screen = useOpenScreen()
  // Kept here and not in `SendMenu`, which is unmounted as soon as its entry is pressed.
  const [isLater, setLater] = useState(false)
  const closeLater = () => {
    setLater(false)
    screen.composer.takeKeyboard()
  }
  const pickTime = async (date: Date) => {
    // The sheet closes only after this succeeds; on a failure it stays open with the error passed
    // on to it.
    await sendLater(screen, date)
    closeLater()
  }
  const { isBot } = useChatFlags()
  const editing = useComposer(({ edited }) => edited !== null)
  const [menuOpen, setMenuOpen] = useState(false)
  // An edit can't be silent or put off, so it has no menu; nor has a bot's chat or an empty
  // message.
  const hasMenu = !editing && !isBot && !isBlank
  const press = useLongPress<HTMLButtonElement>(
    () => {
      // Some browsers have no `vibrate`, hence the optional call.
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
        // Without a menu a long press is a press.
        {...(hasMenu && press)}
      >
        <Icon name={editing ? "check" : "send"} size={20} />
      </button>
      {menuOpen && hasMenu && <SendMenu onClose={() => setMenuOpen(false)} onLater={() => setLater(true)} />}
      {isLater && <SendLaterSheet onClose={closeLater} onPick={pickTime} />}
    </div>
  )
}

function SendMenu({ onClose, onLater }: { onClose: () => void; onLater: () => void }) {
  const { attachments } = useOpenScreen()
  const { isChannel } = useChatFlags()
  const menu = useRef<HTMLDivElement>(null)
  useDismiss(LEVELS.menu, onClose)
  // Takes the same way as an ordinary send, files and text together, with just the `silent` option
  // added.
  const sendSilently = () => {
    onClose()
    attachments.submit({ silent: true })
  }
  return (
    <>
      <Beside className={css.backdrop} onPress={onClose} />
      <div ref={menu} className={`floating ${css.menu}`} role="menu">
        <button type="button" role="menuitem" onClick={sendSilently}>
          <Icon name="bellOff" size={18} />
          Отправить без звука
        </button>
        {!isChannel && (
          <button
            type="button"
            role="menuitem"
            onClick={() => {
              // Closes the menu before the sheet opens; both states belong to `SendButton`, so
              // they change in one render.
              onClose()
              onLater()
            }}
          >
            <Icon name="clock" size={18} />
            Отправить позже
          </button>
        )}
      </div>
    </>
  )
}
