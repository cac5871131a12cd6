/*
 * Builds the menu of one chat, choosing rows by the chat's type, role and flags and by the
 * handlers the caller passed. Rows that change the chat go through act or ask, which share one
 * runner: it awaits the change, shows a toast and closes the sheet. Rows that lead elsewhere close
 * the sheet first and then call the caller. Sharing, folders, auto-delete and the built-in report
 * take the menu's place through the inner state, and closing one of them closes everything instead
 * of returning to the menu.
 */
import type { Chat } from "@contract/chat.ts"
import { Children, type ReactNode, useState } from "react"
import { canSetTtl } from "@/conversation/shared/auto-delete.ts"
import { isMutedChat } from "@/conversation/shared/chat-rights.ts"
import { ttlLabel } from "@/conversation/shared/ttl-label.ts"
import { formatMoment } from "@/core/base/dates.ts"
import { pluralRu } from "@/core/base/format.ts"
import type { MuteUntil } from "@/core/chats/app-store.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { notifyBridge } from "@/core/native/native.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { askConfirm, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { AutoDeleteSheet, FolderPicker, ReportSheet, ShareSheet } from "@/screens.ts"
import { chatLink } from "../chat-link.ts"
import { useFolders } from "../shared/folders.ts"
import { reportTargetForChat } from "../shared/report-target.ts"
import css from "./chat-actions-sheet.module.css"
import { deletionOf } from "./chat-deletion.ts"
import { ChatSoundRow } from "./chat-sound-row.tsx"

/** A handler that is missing takes its row with it. */
interface ChatActionsSheetProps {
  /**
   * Null or undefined draws nothing, so a caller can keep both the chat and whether the sheet is
   * open in one value.
   */
  chat: Chat | null | undefined
  onClose: () => void
  onOpen?: (chat: Chat) => void
  onSearch?: () => void
  onSelect?: () => void
  onLive?: () => void
  onStats?: () => void
  onVideo?: () => void
  onVoice?: () => void
  onGift?: () => void
  /**
   * Unlike the handlers above, its absence keeps the row: a reportable chat then gets the
   * ReportSheet of this menu.
   */
  onReport?: () => void
}

/**
 * What can stand in the menu's place; null in the state means the menu itself.
 */
type Inner = "share" | "folders" | "ttl" | "report"

/** The one menu of actions on a whole chat. */
export function ChatActionsSheet({ chat, ...handlers }: ChatActionsSheetProps) {
  // Actions is mounted only with a chat, so its hooks can rely on one. When the chat goes, the
  // inner screen is forgotten with it, and the next opening starts at the menu.
  return chat ? <Actions chat={chat} {...handlers} /> : null
}

/**
 * The numbers are lengths in seconds, not moments: 28_800 is 8 × 3600 and 172_800 is 48 × 3600.
 * They go to muteChat as they stand, and the label serves as the React key, so it has to be
 * unique.
 */
const MUTE_TIMES: [label: string, until: MuteUntil][] = [
  ["1 час", 3600],
  ["8 часов", 28_800],
  ["2 дня", 172_800],
  ["Навсегда", "forever"],
]

/**
 * Looked up by the chat's type for the report row, so a new type needs a line here as well.
 */
const REPORTS = {
  channel: "На канал — модератор проверит",
  group: "На группу — модератор проверит",
  bot: "На бота — модератор проверит",
  direct: "На человека — модератор проверит",
}

/**
 * A date that starts with 9999 stands for a mute without end. It is tested before formatting, or
 * the row would promise the notifications back in the year 9999.
 */
function mutedText({ muted_until }: Chat): string {
  if (muted_until?.startsWith("9999")) return "Сейчас выключены навсегда"
  // When there is no moment to show, the row still says that notifications are off, only without a
  // date.
  const until = formatMoment(muted_until)
  return until ? `Выключены до ${until}` : "Сейчас выключены"
}

function Actions(props: ChatActionsSheetProps & { chat: Chat }) {
  const { chat, onClose, onOpen, onSearch, onSelect, onLive, onStats, onVideo, onVoice, onGift, onReport } = props
  // A missing unread count is taken as 0, which hides the row for marking the chat read.
  const { name, type, service, archived, unread = 0, muted, notify_mode, ttl_sec, peer, blocked } = chat
  // The actions are read with getState and not subscribed to, so this line never causes a redraw.
  const { pinChat, archiveChat, readAll, muteChat, blockUser, deleteChat, destroyGroup } = useAppStore().getState()
  const myId = useApp((app) => app.user.id)
  const toast = useToast()
  const isMounted = useMounted()
  const folders = useFolders()
  const [inner, setInner] = useState<Inner | null>(null)

  // A change that rejects skips both the toast and the closing, so the sheet stays open and the
  // row can be pressed again. The toast comes before the mount check on purpose of order: success
  // is told even when the sheet has been closed meanwhile.
  const [run, busy] = useAction(async (change: () => Promise<unknown>, done: string) => {
    await change()
    toast(done, "success")
    // Closed by hand meanwhile, it may be open again for another chat.
    if (isMounted()) onClose()
  })
  // Gives back a click handler, so the change begins with the click and not while the row is being
  // drawn.
  const act = (change: () => Promise<unknown>, done: string) => () => void run(change, done)
  // Like act, with a question first. A refusal changes nothing and leaves the sheet open, and run
  // starts only after consent, so waiting for the answer isn't part of the action.
  const ask =
    (question: Parameters<typeof askConfirm>[0], change: () => Promise<unknown>, done: string) => async () => {
      if (await askConfirm(question)) await run(change, done)
    }
  // Closing comes first so that go has the last word: where both change the same state of the
  // caller, a later onClose could undo what go has just opened.
  const leave = (go?: () => void) => () => {
    onClose()
    go?.()
  }

  const link = chatLink(chat)
  // The link is checked again on each draw: if the chat loses it while the share sheet is open,
  // the menu comes back instead of a sheet with nothing to share.
  if (inner === "share" && link) {
    const text = `${type === "channel" ? "Канал" : "Группа"} «${name}» в Vellomirk`
    return <ShareSheet url={link} title={name} text={text} onClose={onClose} />
  }
  if (inner === "folders") return <FolderPicker chat={chat} onClose={onClose} />
  if (inner === "ttl") return <AutoDeleteSheet chat={chat} onClose={onClose} />
  if (inner === "report") {
    return <ReportSheet target={reportTargetForChat(chat, [], myId)} onClose={onClose} />
  }

  // Closes only when copyAndTell reports success; otherwise the sheet stays and the link can be
  // copied again.
  const copy = async () => {
    if (await copyAndTell(toast, link, "Ссылка скопирована")) onClose()
  }
  // Names of the folders that hold this chat, quoted for the folder row. With two of them the row
  // ends in «Работа», «Семья»; with none it explains what folders are.
  const held = folders.filter(({ chats }) => chats.includes(chat.id)).map((folder) => `«${folder.name}»`)
  // The one the block rows act on. Groups and bots give null, as does a peer who is the user, so
  // nobody is offered to block themselves.
  const person = (type === "direct" || type === "channel") && peer && peer.id !== myId ? peer : null
  // Null leaves the row out; otherwise all its words come from here, while the act itself is
  // deleteChat whatever the kind of chat.
  const deletion = deletionOf(chat)

  // Some rows exclude each other. An archived chat can't be pinned until it is taken out of the
  // archive. A muted chat offers only unmuting, while an unmuted group offers either mentions only
  // or, when already in that mode, all notifications; both ways back pass null to muteChat. The
  // auto-delete row opens its sheet for those who may set it, and for others merely states a time
  // that is already set. An owner of a group that isn't banned sees two red rows: destroyGroup
  // ends it for everyone, deleteChat means leaving.
  return (
    <Sheet open title={name} onClose={onClose}>
      <div aria-busy={busy}>
        <Group>
          {onOpen && <Row icon="chat" title="Открыть" onClick={leave(() => onOpen(chat))} />}
          {onSearch && <Row icon="search" title="Поиск по чату" onClick={leave(onSearch)} />}
          {onVideo && <Row icon="video" title="Видеозвонок" onClick={leave(onVideo)} />}
          {onVoice && (
            <Row
              icon="headphones"
              title="Голосовой чат"
              sub="Никому не звонит: заходят, когда хотят, с выключенным микрофоном и поднимают руку"
              onClick={leave(onVoice)}
            />
          )}
          {onGift && (
            <Row
              icon="gift"
              title="Отправить подарок"
              sub="Подарок за USDT VLM — появится в чате и на профиле"
              onClick={leave(onGift)}
            />
          )}
          {onLive && <Row icon="live" title="Начать трансляцию" onClick={leave(onLive)} />}
          {onStats && <Row icon="chart" title="Статистика канала" onClick={leave(onStats)} />}
          {link && <Row icon="share" title="Поделиться" sub={withoutScheme(link)} onClick={() => setInner("share")} />}
          {link && <Row icon="copy" title="Скопировать ссылку" onClick={() => void copy()} />}
          {onSelect && (
            <Row
              icon="checks"
              title="Выбрать сообщения"
              sub="Переслать, скопировать или удалить сразу несколько"
              onClick={leave(onSelect)}
            />
          )}
        </Group>
        <Group>
          {!service &&
            !archived &&
            (chat.pinned_at ? (
              <Row
                icon="pinOff"
                title="Открепить"
                sub="Чат вернётся в общий список"
                onClick={act(() => pinChat(chat, false), "Чат откреплён")}
              />
            ) : (
              <Row
                icon="pin"
                title="Закрепить"
                sub="Всегда сверху списка чатов"
                onClick={act(() => pinChat(chat, true), "Чат закреплён")}
              />
            ))}
          {!service &&
            (archived ? (
              <Row
                icon="archive"
                title="Вернуть из архива"
                sub="Чат снова появится в общем списке"
                onClick={act(() => archiveChat(chat, false), "Чат возвращён из архива")}
              />
            ) : (
              <Row
                icon="archive"
                title="В архив"
                sub={
                  isMutedChat(chat)
                    ? "Останется в архиве даже при новых сообщениях"
                    : "Вернётся в список, когда придёт новое сообщение"
                }
                onClick={act(() => archiveChat(chat, true), "Чат в архиве")}
              />
            ))}
          {unread > 0 && (
            <Row
              icon="checks"
              title="Отметить прочитанным"
              sub={pluralRu(unread, "непрочитанное", "непрочитанных", "непрочитанных")}
              onClick={act(() => readAll(chat), "Отмечено прочитанным")}
            />
          )}
          {!chat.owner_service && (
            <Row
              icon="folder"
              title="В папку"
              sub={
                held.length > 0 ? `Сейчас в ${held.join(", ")}` : "Свои папки вкладками над чатами: «Работа», «Семья»…"
              }
              onClick={() => setInner("folders")}
            />
          )}
          {canSetTtl(chat) && (
            <Row
              icon="timer"
              title="Автоудаление сообщений"
              sub={ttl_sec ? `Новые сообщения исчезают ${ttlLabel(ttl_sec)}` : "Выключено · сутки, неделя или месяц"}
              onClick={() => setInner("ttl")}
            />
          )}
          {!canSetTtl(chat) && ttl_sec ? (
            <Row
              icon="timer"
              title="Автоудаление включено"
              sub={`Новые сообщения исчезают ${ttlLabel(ttl_sec)} · меняют администраторы`}
            />
          ) : null}
        </Group>
        <Group>
          {notifyBridge() && !service && <ChatSoundRow chat={chat} />}
          {!muted && notify_mode === "mentions" && (
            <Row
              icon="bell"
              title="Включить все уведомления"
              sub="Сейчас — только когда вас упоминают или отвечают вам"
              onClick={act(() => muteChat(chat, null), "Все уведомления включены")}
            />
          )}
          {!muted && type === "group" && notify_mode !== "mentions" && (
            <Row
              icon="at"
              title="Только упоминания"
              sub="Уведомление — только когда вас упоминают через @ или отвечают на ваше сообщение"
              onClick={act(() => muteChat(chat, "mentions"), "Только упоминания и ответы")}
            />
          )}
          {muted ? (
            <Row
              icon="bell"
              title="Включить уведомления"
              sub={mutedText(chat)}
              onClick={act(() => muteChat(chat, null), "Уведомления включены")}
            />
          ) : (
            <Row icon="bellOff" title="Выключить уведомления" sub="На 1 час · 8 часов · 2 дня · навсегда">
              <span className={css.times}>
                {MUTE_TIMES.map(([label, until]) => (
                  <button
                    key={label}
                    type="button"
                    className="btn ghost sm"
                    onClick={act(() => muteChat(chat, until), "Уведомления выключены")}
                  >
                    {label}
                  </button>
                ))}
              </span>
            </Row>
          )}
        </Group>
        <Group>
          {person &&
            (blocked ? (
              <Row
                icon="check"
                title="Разблокировать"
                sub="Снова разрешить писать и звонить вам"
                onClick={act(() => blockUser(person.id, false), "Пользователь разблокирован")}
              />
            ) : (
              <Row
                icon="ban"
                danger
                title="Заблокировать"
                sub="В чёрный список: не сможет писать, звонить и создавать с вами чат"
                onClick={ask(
                  {
                    title: `Заблокировать ${person.display_name}?`,
                    text: "Пользователь не сможет писать и звонить вам. Он не получит уведомления о блокировке.",
                    confirmLabel: "Заблокировать",
                    danger: true,
                  },
                  () => blockUser(person.id, true),
                  "Пользователь заблокирован",
                )}
              />
            ))}
          {chat.reportable && (
            <Row
              icon="warn"
              title="Пожаловаться"
              sub={REPORTS[type]}
              onClick={onReport ? leave(onReport) : () => setInner("report")}
            />
          )}
          {type === "group" && chat.my_role === "owner" && !chat.banned && (
            <Row
              icon="trash"
              danger
              title="Удалить группу"
              sub="Для всех участников, вместе с перепиской"
              onClick={ask(
                {
                  title: "Удалить группу?",
                  text: "Группа исчезнет у всех участников вместе с перепиской и файлами. Это нельзя отменить. Чтобы просто уйти, нажмите «Покинуть группу» — группа перейдёт к администратору.",
                  confirmLabel: "Удалить для всех",
                  danger: true,
                },
                () => destroyGroup(chat),
                "Группа удалена",
              )}
            />
          )}
          {deletion && (
            <Row
              icon="trash"
              danger
              title={deletion.title}
              sub={deletion.sub}
              onClick={ask({ ...deletion.question, danger: true }, () => deleteChat(chat), deletion.done)}
            />
          )}
        </Group>
      </div>
    </Sheet>
  )
}

/** Without a row there is no list either. */
function Group({ children }: { children: ReactNode }) {
  // Children.toArray drops null, undefined and booleans, so rows switched off by a condition don't
  // count and a group of only those draws no box. A component counts even if it renders nothing
  // itself, because only the elements passed in are looked at.
  return Children.toArray(children).length > 0 && <div className="list">{children}</div>
}
