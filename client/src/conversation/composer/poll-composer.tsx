import { type KeyboardEvent, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Icon, IconBtn, Row, Sheet, Spinner, Toggle } from "@/core/ui/kit.ts"
import css from "./poll-composer.module.css"
import {
  EMPTY_POLL,
  filledOptions,
  OPTION_MAX,
  OPTIONS_MAX,
  type PollForm,
  type PollToSend,
  QUESTION_MAX,
  readPoll,
  removeOption,
  writeOption,
} from "./poll-draft.ts"

interface Props {
  isChannel: boolean
  onSend: (poll: PollToSend) => Promise<void>
  onClose: () => void
}

export function PollComposer({ isChannel, onSend, onClose }: Props) {
  const [form, setForm] = useState(EMPTY_POLL)
  const [error, setError] = useState("")
  const { question, options, anon, multi, quiz, correct } = form
  const change = (patch: Partial<PollForm>) => {
    setError("")
    setForm((old) => ({ ...old, ...patch }))
  }
  const [send, busy] = useAction(async () => {
    setError("")
    await onSend(readPoll(form, isChannel))
    onClose()
  }, setError)
  /** A poll goes out once: Enter leads to the next answer instead. */
  const goOn = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== "Enter") return
    event.preventDefault()
    if (event.nativeEvent.isComposing) return
    event.currentTarget.parentElement?.nextElementSibling?.querySelector("input")?.focus()
  }
  const left = OPTIONS_MAX - filledOptions(options).length

  return (
    <Sheet open tall title={quiz ? "Новая викторина" : "Новый опрос"} onClose={onClose}>
      <form className={css.form} onSubmit={inPage(() => void send())}>
        <Field label="Вопрос">
          <textarea
            className={`input ${css.question}`}
            rows={2}
            maxLength={QUESTION_MAX}
            value={question}
            onChange={(event) => change({ question: event.target.value })}
            placeholder="Задайте вопрос"
            // biome-ignore lint/a11y/noAutofocus: a poll begins with its question
            autoFocus
          />
        </Field>
        <fieldset className={css.options}>
          <legend>Варианты ответа</legend>
          {options.map((text, field) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: an option is its place
            <div key={field} className={css.option}>
              <input
                className="input"
                maxLength={OPTION_MAX}
                value={text}
                onChange={(event) => change({ options: writeOption(options, field, event.target.value) })}
                onKeyDown={goOn}
                enterKeyHint="next"
                placeholder={field < 2 ? `Вариант ${field + 1}` : "Добавить вариант"}
                aria-label={`Вариант ${field + 1}`}
              />
              {quiz && text.trim() && (
                <button
                  type="button"
                  className={css.right}
                  title="Правильный ответ"
                  aria-label="Правильный ответ"
                  aria-pressed={field === correct}
                  onClick={() => change({ correct: field })}
                >
                  <Icon name="check" size={18} />
                </button>
              )}
              {options.length > 2 && text && (
                <IconBtn
                  name="close"
                  size={18}
                  title="Удалить"
                  onClick={() => change({ options: removeOption(options, field) })}
                />
              )}
            </div>
          ))}
          <p>{left > 0 ? `Можно добавить ещё ${left}` : "Максимум 10 вариантов"}</p>
        </fieldset>
        <div className="list">
          {!isChannel && (
            <Row
              title="Анонимное голосование"
              sub="Никто не увидит, кто как проголосовал"
              right={<Toggle checked={anon} onChange={(on) => change({ anon: on })} />}
            />
          )}
          <Row
            title="Несколько ответов"
            right={<Toggle checked={multi && !quiz} disabled={quiz} onChange={(on) => change({ multi: on })} />}
          />
          <Row
            title="Викторина"
            sub="Один правильный ответ — нажмите ✓ рядом с ним"
            right={<Toggle checked={quiz} onChange={(on) => change({ quiz: on, ...(on && { multi: false }) })} />}
          />
        </div>
        {error && (
          <p className="error" role="alert">
            {error}
          </p>
        )}
        <button type="submit" className="btn primary block" disabled={busy}>
          {busy ? <Spinner size={18} /> : "Отправить"}
        </button>
      </form>
    </Sheet>
  )
}
