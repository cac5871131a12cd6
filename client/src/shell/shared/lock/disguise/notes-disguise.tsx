/*
 * A working notes app whose search field also takes the PIN. The notes live in state and are
 * written to storage after each change, and openId decides whether the editor or the list is
 * drawn. Enter on 4 to 8 digits asks verifyPin, and any result but "bad" goes to onUnlock.
 */
import { type KeyboardEvent, useEffect, useState } from "react"
import { readJson, writeKey } from "@/core/base/storage.ts"
import { verifyPin } from "@/core/vault/lock.ts"
import type { DisguiseProps } from "./calculator-disguise.tsx"
import css from "./notes-disguise.module.css"

interface NoteItem {
  /** Time of creation, ms since the epoch. */
  id: number
  /** The first line is the title. */
  text: string
  /** Time of the last change, ms since the epoch. */
  at: number
}

/**
 * Stored data that isn't a list counts as no notes. Entries without a text are dropped, because
 * describe and the search call string methods on it.
 */
function readNotes(): NoteItem[] {
  const stored = readJson<NoteItem[]>("notes_items")
  return Array.isArray(stored) ? stored.filter((note) => typeof note?.text === "string") : []
}

function describe(note: NoteItem): { title: string; sub: string } {
  const [title, ...rest] = note.text.split("\n")
  const text = rest.join(" ").slice(0, 60) || "Нет дополнительного текста"
  return { title: title || "Новая заметка", sub: `${new Date(note.at).toLocaleDateString("ru-RU")} · ${text}` }
}

export function NotesDisguise({ onUnlock }: DisguiseProps) {
  const [notes, setNotes] = useState(readNotes)
  const [search, setSearch] = useState("")
  const [openId, setOpenId] = useState<number | null>(null)
  // Looked up on each render, so a removed note or a null id gives undefined and the list is
  // shown.
  const open = notes.find((note) => note.id === openId)

  // Also runs after mounting, so entries dropped by readNotes leave the storage at once.
  useEffect(() => {
    writeKey("notes_items", JSON.stringify(notes))
  }, [notes])

  function create() {
    // One moment serves as id, as time of change and as openId; the new note opens because they
    // agree.
    const now = Date.now()
    setNotes((old) => [{ id: now, text: "", at: now }, ...old])
    setOpenId(now)
  }

  function edit(text: string) {
    // map keeps the positions, so an edited note doesn't move to the top.
    setNotes((old) => old.map((note) => (note.id === openId ? { ...note, text, at: Date.now() } : note)))
  }

  function remove() {
    setNotes((old) => old.filter((note) => note.id !== openId))
    setOpenId(null)
  }

  async function onSearchKey(event: KeyboardEvent) {
    // Anything else is an ordinary search, which filters on every keystroke and needs no Enter.
    if (event.key !== "Enter" || !/^\d{4,8}$/.test(search)) return
    const result = await verifyPin(search).catch(() => "bad" as const)
    // A wrong PIN or a failed check shows no message: the digits stay in the field as a search.
    if (result === "bad") return
    // Emptied before unlocking, so the PIN doesn't remain in the field.
    setSearch("")
    onUnlock(result)
  }

  // All hooks stand above this early return, since React needs them called in the same order on
  // every render.
  if (open) {
    return (
      <div className={css.screen}>
        <div className={css.bar}>
          <button type="button" onClick={() => setOpenId(null)}>
            ‹ Заметки
          </button>
          <button type="button" onClick={remove}>
            Удалить
          </button>
        </div>
        <textarea
          // biome-ignore lint/a11y/noAutofocus: a note opens ready for writing
          autoFocus
          className={css.editor}
          aria-label="Текст заметки"
          placeholder="Текст заметки"
          value={open.text}
          onChange={(event) => edit(event.target.value)}
        />
      </div>
    )
  }

  // Searches the whole text, not just the title, regardless of case. An empty search matches every
  // note.
  const found = notes.filter((note) => note.text.toLowerCase().includes(search.toLowerCase()))
  return (
    <div className={css.screen}>
      <div className={css.bar}>
        <h1>Заметки</h1>
        <button type="button" className={css.add} aria-label="Новая заметка" onClick={create}>
          ＋
        </button>
      </div>
      <input
        className={css.search}
        type="text"
        aria-label="Поиск"
        placeholder="Поиск"
        autoComplete="off"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => void onSearchKey(event)}
      />
      <div className={css.list}>
        {found.length === 0 && <p className={css.none}>Нет заметок</p>}
        {found.length > 0 && (
          <ul>
            {found.map((note) => {
              const { title, sub } = describe(note)
              return (
                <li key={note.id}>
                  <button type="button" onClick={() => setOpenId(note.id)}>
                    <b>{title}</b>
                    <span>{sub}</span>
                  </button>
                </li>
              )
            })}
          </ul>
        )}
      </div>
    </div>
  )
}
