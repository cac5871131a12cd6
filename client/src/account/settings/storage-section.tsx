/*
 * Explains where messages and media are kept and lets the person turn on the mode that keeps
 * nothing on the device. The noTrace flag of the shared lock config picks the rows and texts
 * throughout. Turning it on passes a Premium check and then, if there are media on the device, a
 * confirmation; only after that does setNoTrace run. The storage row shows the count and size of
 * the media and opens the sheet for them.
 */
import { useState } from "react"
import { formatSize, pluralRu } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { askConfirm, Chevron, Icon, Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { setNoTrace } from "@/core/vault/lock.ts"
import { mediaStats } from "@/core/vault/media-vault.ts"
import { MediaStorageSheet } from "@/screens.ts"
import { ONLY_COPIES } from "./only-copies.ts"
import { type Premium, PremiumTitle } from "./premium.tsx"
import css from "./settings.module.css"
import type { LockSettings } from "./use-lock-settings.ts"

interface Props {
  lock: LockSettings
  premium: Premium
}

export function StorageSection({ lock, premium }: Props) {
  const { noTrace } = lock.config
  return (
    <>
      <h2 className="section-h">Где хранятся данные</h2>
      <div className="list">
        <NoTraceRow lock={lock} premium={premium} />
        {!noTrace && (
          <Row
            icon="shield"
            title="Медиа — только на телефоне"
            sub="Фото, видео и голосовые из чатов удаляются с сервера после доставки и хранятся на телефоне зашифрованными. Медиа каналов хранятся на сервере"
            right={<Icon name="check" size={20} className={css.done} />}
          />
        )}
        <StorageRow noTrace={noTrace} />
      </div>
      <div className="card">
        <b>Как это устроено</b>
        <p>
          Сообщения шифруются на вашем устройстве и в таком виде лежат на сервере — сервер прочитать их не может.{" "}
          {noTrace
            ? "В режиме «без следов» телефон ничего не запоминает: ни историю, ни фото, ни голосовые. Всё подгружается с сервера при открытии и живёт только в памяти, пока приложение открыто. Если телефон окажется в чужих руках — в нём пусто; а ввод тревожного PIN мгновенно удаляет аккаунт и всё, что на сервере."
            : "В обычном режиме фото, видео и голосовые из чатов хранятся только на телефоне в зашифрованном виде — чтобы не потерять их при смене телефона, сохраните резервную копию в «Хранилище». Кому важна приватность — включите «Без следов на телефоне» и тревожный PIN: ничего в телефоне, один код — и удалено всё."}
        </p>
      </div>
    </>
  )
}

/** The mode deletes what the device has kept so far. */
async function mayEmptyDevice(): Promise<boolean> {
  // A device without media has nothing to lose and passes without a question: a count of 0 gives
  // true at once, a count of 12 waits for the person's answer.
  const { count } = await mediaStats()
  return (
    count === 0 ||
    askConfirm({
      title: "Включить «Без следов на телефоне»?",
      text: ONLY_COPIES,
      confirmLabel: "Включить и удалить",
      danger: true,
    })
  )
}

function NoTraceRow({ lock: { config, reloadLock }, premium }: Props) {
  const { noTrace } = config
  const toast = useToast()
  const [change, busy] = useAction(async (on: boolean) => {
    // Only turning the mode on asks; a refusal leaves here before anything is deleted or switched.
    if (on && !(await mayEmptyDevice())) return
    await setNoTrace(on)
    // The toggle shows noTrace from the config and has no state of its own, so the config is read
    // back after the switch.
    await reloadLock()
    toast(on ? "Режим «без следов» включён: на телефоне ничего не хранится" : "Режим «без следов» выключен", "success")
  })
  // The last text that fits wins: with the mode on, the row says so even if Premium has run out,
  // and the toggle still lets it be turned off.
  let sub = "Ничего не хранить в телефоне. Доступно в Premium (оплата в USDT VLM)"
  if (premium.active)
    sub = "Ничего не сохранять в телефон: всё лежит на сервере зашифрованным, а тревожный PIN удаляет всё сразу"
  if (noTrace) sub = "Включено: сообщения и файлы не сохраняются в телефоне — только на сервере в зашифрованном виде"
  return (
    <Row
      icon="shield"
      title={<PremiumTitle>Без следов на телефоне</PremiumTitle>}
      sub={sub}
      right={
        <Toggle
          checked={noTrace}
          disabled={busy}
          onChange={(on) => (on && !premium.active ? premium.openSheet("offer") : void change(on))}
        />
      }
    />
  )
}

function StorageRow({ noTrace }: { noTrace: boolean }) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the mode deletes what is counted
  const { data: stats, reload } = useLoad(mediaStats, [noTrace])
  /** Undefined until it is opened for the first time. */
  const [open, setOpen] = useState<boolean>()
  // Stands as "…" until the count is there. In the no-trace mode a missing count and a count of
  // zero both read as no media; only leftover files bring the amount back into the text.
  const amount = stats ? `${pluralRu(stats.count, "файл", "файла", "файлов")} · ${formatSize(stats.bytes)}` : "…"
  return (
    <>
      <Row
        icon="archive"
        title="Хранилище и копия"
        sub={
          !noTrace
            ? `${amount} · по чатам, автоудаление, резервная копия`
            : stats?.count
              ? `Осталось с прежних времён: ${amount}`
              : "В режиме «без следов» медиа на телефоне нет"
        }
        right={<Chevron />}
        onClick={() => setOpen(true)}
      />
      {open !== undefined && (
        <MediaStorageSheet
          open={open}
          onClose={() => {
            setOpen(false)
            // The sheet stays mounted and is only told that it is closed. The count is read again
            // because the media may have changed while it was open.
            void reload()
          }}
        />
      )}
    </>
  )
}
