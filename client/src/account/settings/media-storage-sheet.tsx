/*
 * Manages the media kept on this device: how much there is, an encrypted backup and its
 * restoration, automatic deletion by age, and deletion by chat. The sheet owns the statistics, the
 * running job and its progress, and passes `start` down, so the parts run their work through one
 * place. `start` records the job, tells the result and reloads the statistics even after a
 * failure. While a job runs, `running` disables the controls of every part.
 */
import { useRef, useState } from "react"
import { APP_NAME } from "@/core/base/config.ts"
import { formatSize, pluralRu } from "@/core/base/format.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { openFileSink } from "@/core/media/save-file.ts"
import { useApp } from "@/core/session/use-app.ts"
import { askConfirm, Icon, Row, Segments, Sheet, Spinner, useToast, Waiting } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { noTrace } from "@/core/vault/lock-config.ts"
import { readMediaBackup, writeMediaBackup } from "@/core/vault/media-backup.ts"
import {
  clearMedia,
  countOldMedia,
  getMediaKeepDays,
  type MediaStats,
  mediaStats,
  pruneMedia,
  setMediaKeepDays,
} from "@/core/vault/media-vault.ts"
import css from "./media-storage-sheet.module.css"
import { ONLY_COPIES } from "./only-copies.ts"

/**
 * The keys are ages in days, handed on as they are for counting and pruning; 0 stands for never.
 */
const MEDIA_KEEP_CHOICES = [
  { key: 0, label: "Никогда" },
  { key: 30, label: "Месяц" },
  { key: 90, label: "3 мес" },
  { key: 180, label: "Полгода" },
  { key: 365, label: "Год" },
]

const fileCountText = (count: number) => pluralRu(count, "файл", "файла", "файлов")

/** The job that runs: a number is the deletion of a chat's media, null of those without a chat. */
type Job = "all" | "prune" | "backup" | "restore" | number | null

interface Props {
  open: boolean
  onClose: () => void
}

/** It stays mounted while it is closed: a copy goes on being written. */
export function MediaStorageSheet({ open, onClose }: Props) {
  // While the sheet is closed the load yields undefined, so the media isn't measured until it is
  // needed. Opening it changes the dependency and loads the statistics.
  const { data: stats, error, reload } = useLoad(async () => (open ? mediaStats() : undefined), [open])
  const [job, setJob] = useState<Job>()
  const [progress, setProgress] = useState(0)
  const toast = useToast()
  // `work` returns the text for the toast, or undefined to end silently, as when the person
  // declines a question. An error passes through after the statistics have been reloaded. Progress
  // goes back to 0 first, so a restore doesn't begin with the figure of the backup before it.
  const [start, busy] = useAction(async (next: Job, work: () => Promise<string | undefined>) => {
    setJob(next)
    setProgress(0)
    try {
      const done = await work()
      if (done) toast(done, "success")
    } finally {
      // A restore that breaks off keeps what it had brought back.
      await reload()
    }
  })
  // `job` isn't cleared when the work ends, so `busy` decides whether it counts. Idle has to be
  // undefined and not null, because null is a real job: deleting the media without a chat.
  const running = busy ? job : undefined

  // Without statistics there is only the waiting state. In the no-trace mode backup and the age
  // limit are left out, but media saved earlier can still be deleted by chat. Otherwise all parts
  // are shown, the chat list only if it has entries.
  return (
    <Sheet open={open} onClose={onClose} tall title="Хранилище и копия">
      {!stats ? (
        <Waiting error={error} onRetry={reload} />
      ) : noTrace() ? (
        <>
          <div className="card">
            {stats.count > 0
              ? `Включён режим «Без следов на телефоне»: новые фото, видео и голосовые здесь не хранятся. Сохранённые раньше остались: ${amountText(stats)}. Чтобы открыть их или сделать копию, выключите режим.`
              : "Включён режим «Без следов на телефоне»: фото, видео и голосовые здесь не хранятся — их нечего удалять или копировать."}
          </div>
          {stats.count > 0 && <Chats stats={stats} running={running} start={start} />}
        </>
      ) : (
        <>
          <div className="card">
            <p className={css.total}>
              На этом телефоне <b>{amountText(stats)}</b>
            </p>
            <p>
              Фото, видео и голосовые из чатов хранятся только здесь, зашифрованными: с сервера они удаляются после
              доставки. Медиа каналов хранятся на сервере — удалённые отсюда загрузятся снова.
            </p>
          </div>
          <BackupCard stats={stats} running={running} progress={progress} start={start} onProgress={setProgress} />
          <KeepChoice running={running} start={start} />
          {stats.chats.length > 0 && <Chats stats={stats} running={running} start={start} />}
        </>
      )}
    </Sheet>
  )
}

const amountText = ({ count, bytes }: { count: number; bytes: number }) =>
  `${fileCountText(count)} · ${formatSize(bytes)}`

interface PartProps {
  stats: MediaStats
  /** Undefined while nothing runs. */
  running: Job | undefined
  /** The work returns what to tell when it is done. */
  start: (job: Job, work: () => Promise<string | undefined>) => Promise<boolean>
}

interface BackupProps extends PartProps {
  /**
   * A fraction from 0 to 1: 0.42 is shown as 42%.
   */
  progress: number
  onProgress: (done: number) => void
}

function BackupCard({ stats, running, progress, onProgress, start }: BackupProps) {
  // Kept for each person: a copy made by somebody else on this device has none of these files.
  const doneKey = useApp(({ user }) => `vm_backup_at:${user.id}`)
  // With nothing stored the number is falsy, and the card says that no copy has been made here. It
  // is read on each render, so a new date appears once the job has updated the sheet.
  const doneAt = Number(readKey(doneKey))
  const picker = useRef<HTMLInputElement>(null)
  const toast = useToast()
  // The buttons are hidden during a copy or a restore to make room for the progress; other jobs
  // leave them visible but disabled.
  const isCopying = running === "backup" || running === "restore"

  const save = async () => {
    // Opening stands outside the try: if it fails, there is no sink to drop. The name carries the
    // day in UTC, the first ten characters of the ISO time.
    const sink = await openFileSink(`${APP_NAME}-копия-медиа-${new Date().toISOString().slice(0, 10)}.vmbak`)
    try {
      const written = await writeMediaBackup(sink, onProgress)
      const place = await sink.close()
      // The time is stored only after the file has been closed, so a copy that broke off doesn't
      // count as the last one.
      writeKey(doneKey, String(Date.now()))
      return `Копия сохранена: ${place} · ${fileCountText(written.count)}, ${formatSize(written.bytes)}`
    } catch (error) {
      // Discards the unfinished file. Its own failure is swallowed so that the error thrown next
      // is the one that caused the trouble.
      void sink.drop().catch(() => {})
      throw error
    }
  }
  const restore = async (file: File) => {
    try {
      // Files that were already here are counted apart: 12 restored and 3 skipped gives both
      // numbers, while 0 skipped leaves the second part out.
      const { restored, skipped } = await readMediaBackup(file, onProgress)
      return `Восстановлено: ${fileCountText(restored)}${skipped ? ` · уже были: ${skipped}` : ""}`
    } finally {
      // After a failure, too: some of the files may be back.
      raise("vm:media-restored")
    }
  }

  return (
    <>
      <h3 className="section-h">Резервная копия</h3>
      <div className="card">
        <p>
          Один зашифрованный файл со всеми медиа. Открыть его можно только в вашем аккаунте. Храните его на компьютере
          или в облаке; на новом телефоне войдите в аккаунт и нажмите «Восстановить».
        </p>
        <div className={css.actions}>
          {isCopying && (
            <p className={css.progress} role="status">
              <Spinner size={18} /> {running === "backup" ? "Сохраняем" : "Восстанавливаем"}…{" "}
              <span aria-live="off">{Math.round(progress * 100)}%</span>
            </p>
          )}
          <div className={css.buttons} hidden={isCopying}>
            <button
              type="button"
              className="btn primary"
              disabled={running !== undefined}
              onClick={() => {
                // With no media the job isn't started at all, so no file is opened for an empty
                // copy.
                if (stats.count) void start("backup", save)
                else toast("На телефоне пока нет медиа — сохранять нечего", "info")
              }}
            >
              <Icon name="download" size={18} /> Сохранить копию
            </button>
            <button
              type="button"
              className="btn outline"
              disabled={running !== undefined}
              onClick={() => picker.current?.click()}
            >
              <Icon name="refresh" size={18} /> Восстановить из копии
            </button>
          </div>
        </div>
        <p>
          {doneAt
            ? `Последняя копия: ${new Date(doneAt).toLocaleDateString("ru-RU")}`
            : "Копию на этом телефоне ещё не делали"}
        </p>
        <input
          type="file"
          ref={picker}
          hidden
          aria-label="Файл копии"
          onChange={onFiles(([file]) => void start("restore", () => restore(file)))}
        />
      </div>
    </>
  )
}

function KeepChoice({ running, start }: Omit<PartProps, "stats">) {
  // The function is passed, not called, so React reads the stored limit once, on mount. Later
  // changes must set both this state and the stored value.
  const [keepDays, setKeepDays] = useState(getMediaKeepDays)
  // Runs as the "prune" job from the count onwards, so the other controls are disabled even while
  // the question is open. The question appears only if something would be lost: 0 days skips the
  // count, and 90 days with no older files goes straight on.
  const choose = async (days: number) => {
    const old = days ? await countOldMedia(days) : 0
    const sure =
      !old ||
      (await askConfirm({
        title: "Удалить старые медиа?",
        text: `Старше ${days} дней: ${fileCountText(old)}. ${ONLY_COPIES}`,
        confirmLabel: "Удалить",
        danger: true,
      }))
    // Nothing has been changed up to here, so after a refusal the control still shows the former
    // limit, and undefined keeps the toast away.
    if (!sure) return undefined
    setKeepDays(days)
    // The limit is stored before the pruning, so the choice stands even if the deletion fails.
    setMediaKeepDays(days)
    const deleted = await pruneMedia(days)
    return deleted ? `Удалено старых: ${fileCountText(deleted)}` : undefined
  }
  return (
    <>
      <h3 className="section-h">Удалять с телефона медиа старше</h3>
      <Segments
        label="Удалять с телефона медиа старше"
        choices={MEDIA_KEEP_CHOICES}
        value={keepDays}
        disabled={running !== undefined}
        onChange={(days) => void start("prune", () => choose(days))}
      />
    </>
  )
}

function Chats({ stats, running, start }: PartProps) {
  const chats = useApp((app) => app.chats)
  // Null marks media saved without a chat. An id that isn't in the chat list still gets a label,
  // so its files can be seen and deleted.
  const nameOf = (id: number | null) =>
    id === null
      ? "Сохранено раньше, без чата"
      : (chats.find((chat) => chat.id === id)?.name ?? "Чат, которого нет в списке")

  // The question comes before `start`, so a refusal leaves no job and no reload behind. "all"
  // becomes undefined for clearMedia, while null is passed on as null; mixing up the two would
  // confuse the media without a chat with everything on the device.
  const remove = async (job: "all" | number | null) => {
    const title = job === "all" ? "Удалить все медиа?" : `Удалить медиа «${nameOf(job)}»?`
    if (!(await askConfirm({ title, text: ONLY_COPIES, confirmLabel: "Удалить", danger: true }))) return
    await start(job, async () => `Удалено: ${fileCountText(await clearMedia(job === "all" ? undefined : job))}`)
  }
  return (
    <>
      <h3 className="section-h">По чатам</h3>
      <div className="list">
        {stats.chats.map(({ chat, ...amount }) => (
          <Row
            key={chat}
            title={<span className={css.name}>{nameOf(chat)}</span>}
            sub={amountText(amount)}
            right={
              <button
                type="button"
                className="btn outline sm"
                disabled={running !== undefined}
                onClick={() => void remove(chat)}
              >
                {running === chat ? "…" : "Удалить"}
              </button>
            }
          />
        ))}
      </div>
      <button
        type="button"
        className={`btn danger block ${css.all}`}
        disabled={running !== undefined}
        onClick={() => void remove("all")}
      >
        {running === "all" ? "…" : "Удалить все медиа с телефона"}
      </button>
    </>
  )
}
