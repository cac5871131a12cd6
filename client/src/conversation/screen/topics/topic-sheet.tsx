/*
 * Creates a group topic or edits an existing one, depending on whether `topic` is null. Title and
 * color are local drafts sent together on saving, while closing, reopening and deleting act at
 * once and leave the drafts unsaved. Every action calls `onDone` only after the server has
 * accepted it, so a failure leaves the sheet as it was. While one action runs, the others cannot
 * be started from their buttons.
 */
import type { GroupTopic } from "@contract/topics.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { askConfirm, Field, Row, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { useOpenScreen } from "../../model/open-screen.ts"
import css from "./topics-bar.module.css"

/**
 * A topic stores the index into this list, not the color itself. Reordering or removing entries
 * would recolor existing topics; new ones belong at the end.
 */
const TOPIC_COLORS = ["#2fb457", "#1f7ae0", "#e5484d", "#f2a51a", "#9b59b6", "#16a085", "#e67e22", "#7f8c8d"]
const TITLE_MAX = 64

/**
 * An index outside the list falls back to the first color: with 8 entries, `topicColor(8)` finds
 * nothing and gives "#2fb457".
 */
export const topicColor = (index: number) => TOPIC_COLORS[index] ?? TOPIC_COLORS[0]!

interface Props {
  /** None: a new one. */
  topic: GroupTopic | null
  onClose: () => void
  /**
   * Gets the topic's id after a deletion and nothing after saving or toggling, which is how the
   * caller tells them apart.
   */
  onDone: (deletedId?: number) => void
}

export function TopicSheet({ topic, onClose, onDone }: Props) {
  const { chatId } = useOpenScreen()
  const toast = useToast()
  // The drafts take their values from `topic` on the first render only. Showing another topic
  // needs a new mount, or the old title and color would remain.
  const [title, setTitle] = useState(topic?.title ?? "")
  const [color, setColor] = useState(topic?.color ?? 0)
  const once = useOneEffect()
  const path = `/api/groups/${chatId}/topics`
  // For a new topic this ends in "undefined", so it may be used only where `topic` exists. `save`
  // checks that itself; the rows for toggling and deleting are not rendered without one.
  const own = `${path}/${topic?.id}`
  // Sends only the given fields: saving leaves `closed` out, and toggling leaves out title and
  // color.
  const change = (body: Partial<GroupTopic>) => api(own, { method: "PATCH", body })

  // Creating goes through `once` with an idempotency key, because a repeated POST could make a
  // second topic. Editing has no such need: the same PATCH sent twice sets the same values.
  const [save, saving] = useAction(async () => {
    const body = { title, color }
    if (topic) await change(body)
    else await once(body, (idemKey) => api(path, { method: "POST", body, idemKey }))
    onDone()
  })
  const [toggle, toggling] = useAction(async () => {
    // The new state is the opposite of the one the sheet was opened with, not of a fresh reading
    // from the server.
    await change({ closed: !topic?.closed })
    onDone()
  })
  const [remove, removing] = useAction(async () => {
    const sure = await askConfirm({
      title: `Удалить тему «${topic?.title}»?`,
      text: "Все сообщения этой темы удалятся у всех участников. Это нельзя отменить.",
      confirmLabel: "Удалить",
      danger: true,
    })
    // A refusal ends the action before the request, and without `onDone`, so the sheet stays open.
    if (!sure) return
    await api(own, { method: "DELETE" })
    toast("Тема удалена", "success")
    onDone(topic?.id)
  })
  // Shared by all three actions: it disables the submit button and makes clicks on the rows do
  // nothing, so that a deletion cannot overlap with a save of the same topic.
  const busy = saving || toggling || removing
  const submit = inPage(() => void save())
  return (
    <Sheet open title={topic ? "Тема" : "Новая тема"} onClose={onClose}>
      <form className={css.form} onSubmit={submit}>
        <Field label="Название">
          <input
            className="input"
            value={title}
            maxLength={TITLE_MAX}
            placeholder="Например, «Поездка в мае»"
            // biome-ignore lint/a11y/noAutofocus: a topic begins with its name
            autoFocus
            onChange={(event) => setTitle(event.target.value)}
          />
        </Field>
        <div className={css.colors}>
          {TOPIC_COLORS.map((value, index) => (
            <button
              key={value}
              type="button"
              aria-label={`Цвет ${index + 1}`}
              aria-pressed={index === color}
              style={{ background: value }}
              onClick={() => setColor(index)}
            />
          ))}
        </div>
        <button type="submit" className="btn primary block" disabled={busy || !title.trim()}>
          {saving ? <Spinner size={20} /> : topic ? "Сохранить" : "Создать тему"}
        </button>
      </form>
      {topic && (
        <div className="list">
          <Row
            icon="lock"
            title={topic.closed ? "Открыть тему" : "Закрыть тему"}
            sub={topic.closed ? "Снова смогут писать все" : "Писать в неё смогут только администраторы"}
            onClick={() => void (busy || toggle())}
          />
          <Row
            icon="trash"
            danger
            title="Удалить тему"
            sub="Вместе со всеми её сообщениями"
            onClick={() => void (busy || remove())}
          />
        </div>
      )}
    </Sheet>
  )
}
