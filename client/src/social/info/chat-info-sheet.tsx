/*
 * Shows what stands behind a chat, choosing its sections by the chat's type and flags. The outer
 * component sorts out group, bot and person and hands the chat down to smaller parts, which make
 * their own requests or go through the app's store. Jumping to a message, calling and searching
 * close the sheet first, while muting leaves it open. A report opens as a second sheet next to
 * this one.
 */
import type { Chat } from "@contract/chat.ts"
import type { RelationReply, User } from "@contract/user.ts"
import { useState } from "react"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import type { ChatInfoProps } from "@/conversation/shared/chat-info.ts"
import { canInChat, memberCountText } from "@/conversation/shared/chat-rights.ts"
import { EXCHANGE_BOT } from "@/core/base/config.ts"
import { presenceText } from "@/core/base/dates.ts"
import { isExchangeBot } from "@/core/chats/chat-list.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { openOutside } from "@/core/links/link-safety.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Avatar, Chevron, Icon, PremiumStar, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { ReportSheet } from "@/screens.ts"
import profile from "../profile.module.css"
import { type ReportTarget, reportTargetForChat } from "../shared/report-target.ts"
import { GroupPart } from "./group-part.tsx"
import css from "./info.module.css"
import { MediaGallery } from "./media-gallery.tsx"
import { SafetyCode } from "./safety-code.tsx"

/** Who or what is behind a chat: a person, a bot, a group or one's own saved messages. */
export function ChatInfoSheet(props: ChatInfoProps) {
  const { chat, onClose, onLeft, messages, chatKey, onOpenMedia, onJump } = props
  const { type, saved, peer, reportable, banned } = chat
  const myId = useApp((app) => app.user.id)
  // The target is built at the moment of the press, from the messages held then, and its presence
  // is what opens the report sheet.
  const [reporting, setReporting] = useState<ReportTarget | null>(null)
  const isGroup = type === "group"
  const isBot = type === "bot"
  // Null for groups, bots and one's own saved messages, so the rows about a person and the safety
  // code appear only when there is somebody else on the other side.
  const person = type === "direct" && !saved ? peer : null
  return (
    <>
      <Sheet open tall title={isGroup ? "Группа" : isBot ? "Бот" : "Контакт"} onClose={onClose}>
        <Head chat={chat} />
        <QuickButtons {...props} />
        {!banned && (
          <MediaGallery
            chatId={chat.id}
            messages={messages}
            chatKey={chatKey}
            onOpenMedia={onOpenMedia}
            onJump={(messageId) => {
              // The sheet goes first, so that it doesn't cover the message jumped to.
              onClose()
              onJump(messageId)
            }}
          />
        )}
        {person && <PersonRows chat={chat} person={person} />}
        {isBot && (isExchangeBot(chat) ? <ExchangeRows /> : <AboutBot chat={chat} onClose={onClose} />)}
        {!isBot && (
          <div className="card">
            <b>
              <Icon name="lock" size={17} /> Сквозное шифрование
            </b>
            <p>Сообщения и файлы шифруются на устройстве ключом чата. Сервер видит только зашифрованные данные.</p>
            {person && <SafetyCode peer={person} />}
          </div>
        )}
        {isGroup && <GroupPart chat={chat} onClose={onClose} onLeft={onLeft} />}
        {reportable && (
          <div className="list">
            <Row
              icon="warn"
              title={isGroup ? "Пожаловаться на группу" : isBot ? "Пожаловаться на бота" : "Пожаловаться"}
              sub="Модератор Vellomirk проверит. Кто пожаловался, не узнают"
              onClick={() => setReporting(reportTargetForChat(chat, messages, myId))}
            />
          </div>
        )}
      </Sheet>
      {reporting && <ReportSheet target={reporting} onClose={() => setReporting(null)} />}
    </>
  )
}

/**
 * Gives the line under the name. Saved messages are tested before the type, so they get their own
 * words whatever the type is. A direct chat without a peer gives an empty line, and a group
 * without a member list is counted as 0.
 */
function statusOf(chat: Chat): string {
  const { type, saved, members = [], peer } = chat
  if (saved) return "только для вас"
  if (type === "group") return memberCountText(members.length)
  if (type === "bot") return isExchangeBot(chat) ? "официальный бот обменника" : `бот · @${peer?.username ?? ""}`
  return peer ? presenceText(peer) : ""
}

/**
 * The premium star is limited to direct chats, since a group or a bot has no person's status to
 * show.
 */
function Head({ chat }: { chat: Chat }) {
  const { type, name, peer } = chat
  return (
    <div className={profile.head}>
      <Avatar user={chatFace(chat)} size={88} />
      <h3>
        {name}
        {type === "direct" && <PremiumStar user={peer} size={18} />}
      </h3>
      <span>{statusOf(chat)}</span>
    </div>
  )
}

/**
 * Draws the row of round actions under the head. Each button has its own condition: calls need
 * several, muting is left out for saved messages, and search appears only if the parent has passed
 * a handler.
 */
function QuickButtons({ chat, onClose, onCall, onSearch }: ChatInfoProps) {
  const { type, saved, muted, blocked, blocked_by, banned } = chat
  const muteChat = useApp((app) => app.muteChat)
  const toast = useToast()
  const [toggleMute, muting] = useAction(async () => {
    // Null lifts the mute. The `muted` read here and in the toast is the value from before the
    // press, so a muted chat is told that notifications are on again. If the request fails, the
    // toast is not reached.
    await muteChat(chat, muted ? null : "forever")
    toast(muted ? "Уведомления включены" : "Уведомления выключены", "success")
  })
  // All of these must hold, beginning with a handler from the parent. A block in either direction
  // is enough to hide both call buttons, as is a group rule that `canInChat` reports.
  const canCall = onCall && type !== "bot" && !saved && !blocked && !blocked_by && !banned && canInChat(chat, "calls")
  // Wraps an action into a click handler that closes the sheet before running it, so that what
  // opens next isn't under the sheet. The outer call only builds the handler; nothing runs until
  // the press.
  const leaveFor = (what: () => void) => () => {
    onClose()
    what()
  }
  const button = (icon: IconName, label: string, onClick: () => void, disabled = false) => (
    <button type="button" disabled={disabled} onClick={onClick}>
      <Icon name={icon} size={22} />
      {label}
    </button>
  )
  return (
    <div className={css.quick}>
      {canCall &&
        button(
          "phone",
          "Звонок",
          leaveFor(() => onCall(chat, "audio")),
        )}
      {canCall &&
        button(
          "video",
          "Видео",
          leaveFor(() => onCall(chat, "video")),
        )}
      {!saved && button(muted ? "bell" : "bellOff", muted ? "Вкл. звук" : "Без звука", () => void toggleMute(), muting)}
      {onSearch && button("search", "Поиск", leaveFor(onSearch))}
    </div>
  )
}

/**
 * Rows without content are left out: no username, no row to copy it from. The contact row is
 * hidden when either side has blocked the other. Its key is the person's id, so another person
 * gets a fresh row instead of the relation loaded for the one before.
 */
function PersonRows({ chat: { blocked, blocked_by }, person }: { chat: Chat; person: User }) {
  const { id, username, bio } = person
  const toast = useToast()
  const copy = () => copyAndTell(toast, `@${username}`)
  return (
    <div className="list">
      {username && (
        <Row
          icon="at"
          title={`@${username}`}
          sub="Имя пользователя · нажмите, чтобы скопировать"
          onClick={() => void copy()}
        />
      )}
      {bio && <Row icon="info" title={bio} sub="О себе" />}
      {!blocked && !blocked_by && <ContactRow key={id} userId={id} />}
    </div>
  )
}

/**
 * Loads the relation by itself and draws nothing until it is known, because both the wording and
 * the direction of the press depend on it.
 */
function ContactRow({ userId }: { userId: number }) {
  const toast = useToast()
  const { data, setData } = useLoad(
    (signal) => api<RelationReply>(`/api/users/${userId}/relation`, { signal }),
    [userId],
  )
  // `contact` is the state wanted, not the present one: the row passes `!contact`. True posts to
  // the contacts and false deletes from them.
  const [change, busy] = useAction(async (contact: boolean) => {
    if (contact) await api("/api/contacts", { method: "POST", body: { user_id: userId } })
    else await api(`/api/contacts/${userId}`, { method: "DELETE" })
    // Set only after the request has gone through, so a failed one leaves the row as it was. The
    // answer isn't read; the wanted state is taken as the new one.
    setData({ contact })
    if (contact) toast("Добавлено в контакты", "success")
    else toast("Убрано из контактов")
  })
  if (!data) return null
  const { contact } = data
  return (
    <Row
      icon="contact"
      title={contact ? "В ваших контактах" : "Добавить в контакты"}
      sub={
        contact
          ? "Нажмите, чтобы убрать. Человек об этом не узнает"
          : "Только вы решаете, кто в контактах. Переписка сама никого не добавляет"
      }
      right={contact && <Icon name="check" size={20} />}
      aria-busy={busy}
      onClick={() => void change(!contact)}
    />
  )
}

/**
 * The link row depends on an address being configured; the list of commands is shown regardless.
 */
function ExchangeRows() {
  const { telegramUrl } = EXCHANGE_BOT
  return (
    <div className="list">
      {telegramUrl && (
        <Row
          icon="telegram"
          title="Открыть бот в Telegram"
          sub={withoutScheme(telegramUrl)}
          right={<Chevron />}
          onClick={() => void openOutside(telegramUrl)}
        />
      )}
      <Row icon="info" title="Команды" sub="меню · купить · продать · курс · заявка" />
    </div>
  )
}

/**
 * Asks for the direct chat with the bot once more and closes the sheet without waiting for the
 * request. A failure is not shown.
 */
function AboutBot({ chat: { peer }, onClose }: Pick<ChatInfoProps, "chat" | "onClose">) {
  const start = () => {
    // The bot's answer comes as a message.
    api("/api/chats/direct", { method: "POST", body: { user_id: peer?.id } }).catch(() => {})
    onClose()
  }
  return (
    <div className="card">
      <b>О боте</b>
      <p>
        Бот создан пользователем мессенджера. Сообщения в этом чате бот читает — не отправляйте сюда пароли и личные
        данные. Счета бота можно оплатить с баланса или картой.
      </p>
      <button type="button" className="btn ghost sm" onClick={start}>
        Отправить /start заново
      </button>
    </div>
  )
}
