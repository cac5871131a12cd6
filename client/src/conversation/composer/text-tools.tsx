/*
 * Shows one of two helpers for the message field: a formatting bar while text is selected,
 * otherwise a list of people to mention at the caret. Both depend on one range object, which
 * follows the field's selection and is replaced only when the selection moves. Closing a helper
 * remembers that very object, so the formatting bar comes back with the next change of selection.
 * Mouse presses inside the helpers are kept from moving the focus, and the text itself is changed
 * through the composer.
 */
import { type MouseEvent, useEffect, useState } from "react"
import { useApp } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Avatar, Icon, IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { shownName } from "@/core/ui/person.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { MARKDOWN_MARKS, type MarkdownMark } from "../model/markdown.ts"
import { useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { useComposer, useRecorder } from "./composer-state.ts"
import css from "./text-tools.module.css"

/** The field keeps the focus, and what is selected in it. */
const keepFocus = (event: MouseEvent) => {
  // An input is let through, or a click could not put the caret into the link address.
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

/** The selection of the message field: a new object with every change. It stays known while a tool has the focus. */
function useFieldRange() {
  const { field } = useOpenScreen().composer
  const [range, setRange] = useState({ start: 0, end: 0 })
  useEffect(() => {
    const look = () => {
      const { current } = field
      // While the link address has the focus, the last range of the message field is kept.
      if (!current || document.activeElement !== current) return
      const { selectionStart: start, selectionEnd: end } = current
      // The old object is returned for equal ends. Its identity matters: a fresh object with the
      // same numbers would reopen a bar that was just closed.
      setRange((old) => (old.start === start && old.end === end ? old : { start, end }))
    }
    document.addEventListener("selectionchange", look)
    return () => document.removeEventListener("selectionchange", look)
  }, [field])
  return range
}

/** What helps with the text: marks for what is selected, members for what begins with "@". */
export function TextTools() {
  const { composer } = useOpenScreen()
  const { isBot } = useChatFlags()
  const range = useFieldRange()
  const { start, end } = range
  const text = useComposer((state) => state.text)
  const isRecording = useRecorder(({ recording }) => recording !== null)
  // The range for which the bar was closed, compared by identity and not by its numbers.
  const [closed, setClosed] = useState<typeof range | null>(null)
  if (isBot || isRecording) return null
  // A text that was sent or changed elsewhere leaves an old range behind.
  if (start < end && end <= text.length && closed !== range) {
    return <FormatBar onApply={composer.mark} onClose={() => setClosed(range)} />
  }
  // Also reached when the bar was closed over a selection; the end of the range then serves as the
  // caret.
  return <MentionList caret={end} onClose={() => setClosed(range)} />
}

interface FormatProps {
  onApply: (mark: MarkdownMark, url?: string) => void
  onClose: () => void
}

function FormatBar({ onApply, onClose }: FormatProps) {
  const { focusSoon, field } = useOpenScreen().composer
  // Null shows the row of marks; a string, even an empty one, shows the address form.
  const [url, setUrl] = useState<string | null>(null)
  const cancel = () => {
    setUrl(null)
    focusSoon()
  }
  // Dismissing goes back one level at a time: from the address form to the marks, and from the
  // marks to no bar.
  useDismiss(LEVELS.screen, url === null ? onClose : cancel)
  useEffect(() => {
    const { current } = field
    // Before the field takes the key for its reply or edit.
    const onKeyDown = (event: KeyboardEvent) => {
      // During composition Escape belongs to the input method, so it must not close the bar.
      if (event.key !== "Escape" || event.isComposing) return
      event.preventDefault()
      onClose()
    }
    current?.addEventListener("keydown", onKeyDown)
    return () => current?.removeEventListener("keydown", onKeyDown)
  }, [field, onClose])
  const submit = inPage(() => {
    // The link has to stay the last of the marks, since it is taken by position. A blank address
    // applies nothing and just returns to the marks.
    if (url?.trim()) onApply(MARKDOWN_MARKS.at(-1)!, url.trim())
    setUrl(null)
  })
  if (url !== null) {
    return (
      <form className={css.bar} onSubmit={submit} onMouseDown={keepFocus}>
        <Icon name="link" size={18} />
        <input
          value={url}
          placeholder="https://…"
          aria-label="Адрес ссылки"
          inputMode="url"
          // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
          autoFocus
          onChange={(event) => setUrl(event.target.value)}
        />
        <button type="submit" title="Готово" aria-label="Готово">
          <Icon name="check" size={18} />
        </button>
        <IconBtn name="close" size={18} title="Отмена" onClick={cancel} />
      </form>
    )
  }
  // A mark with its own characters is applied at once; one without them needs an address first and
  // opens the form.
  return (
    <div className={css.bar} role="toolbar" aria-label="Оформление" tabIndex={-1} onMouseDown={keepFocus}>
      {MARKDOWN_MARKS.map((mark) => (
        <IconBtn
          key={mark.id}
          name={mark.icon}
          size={18}
          title={mark.title}
          onClick={() => (mark.mark ? onApply(mark) : setUrl(""))}
        />
      ))}
      <i />
      <IconBtn name="close" size={18} title="Закрыть" wayBack onClick={onClose} />
    </div>
  )
}

function MentionList({ caret, onClose }: { caret: number; onClose: () => void }) {
  const { composer } = useOpenScreen()
  const text = useComposer((state) => state.text)
  // The members may have changed.
  useApp((app) => app.chats)
  // Asked for anew at each render and not kept in state, so it follows the text, the caret and the
  // chats.
  const list = composer.mentionsAt(text, caret)
  const close = () => {
    composer.closeMentions(text, caret)
    onClose()
  }
  // Registered only while there are people to show, so an empty list does not take a dismissal
  // meant for something else.
  useDismiss(LEVELS.screen, close, list.length > 0)
  if (list.length === 0) return null
  return (
    <div className={css.people} role="listbox" aria-label="Упомянуть" tabIndex={-1} onMouseDown={keepFocus}>
      {list.map((user) => (
        <button key={user.id} type="button" role="option" aria-selected={false} onClick={() => composer.mention(user)}>
          <Avatar user={user} size={32} />
          <b>{shownName(user)}</b>
          <span>@{user.username}</span>
        </button>
      ))}
    </div>
  )
}
