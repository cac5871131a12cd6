/*
 * Shows a channel's profile in a sheet and, from there, its settings, subscribers, statistics and
 * promotion. ChannelInfoSheet holds two pieces of state: the view inside the sheet and the share
 * or report sheet that takes its place. Main draws the profile and asks for either through
 * callbacks, and End at its bottom holds reporting, leaving and deleting. Leaving and deleting
 * both ask first, then wait for their request, and only after that close the sheet and tell the
 * parent through onLeft.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react"
import type { ChatInfoProps } from "@/conversation/shared/chat-info.ts"
import { isChatAdmin, subscriberCountText } from "@/conversation/shared/chat-rights.ts"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { fmtInt } from "@/core/base/format.ts"
import { forgetChat } from "@/core/chats/kept-chats.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { withoutScheme } from "@/core/links/links.ts"
import { api } from "@/core/net/api.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Avatar, askConfirm, Chevron, Icon, IconBtn, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { AdsCabinet, ReportSheet, ShareSheet } from "@/screens.ts"
import { chatLink } from "../chat-link.ts"
import profile from "../profile.module.css"
import { reportTargetForChat } from "../shared/report-target.ts"
import { PaidCard, ReviewCard, SubscriptionCard } from "./adult-channel-cards.tsx"
import { ChannelSettingsView } from "./channel-settings-view.tsx"
import { ChannelStatsView } from "./channel-stats-view.tsx"
import { ChannelSubscribersView } from "./channel-subscribers-view.tsx"

const TITLES = { edit: "Настройки канала", subs: "Подписчики", stats: "Статистика", promote: "Реклама канала" }
/**
 * The views are the keys of TITLES, so a new one gets its title there. It also needs its own
 * branch in ChannelInfoSheet, or the sheet opens with nothing but the title.
 */
type View = keyof typeof TITLES

/** A channel's profile; for its administrators also its settings, readers and figures. */
export function ChannelInfoSheet({ chat, onClose, onLeft, initialView }: ChatInfoProps) {
  // Null is the profile itself. With an initialView the sheet opens on that view, and going back
  // still leads to the profile.
  const [view, setView] = useState<View | null>(initialView ?? null)
  const [over, setOver] = useState<"share" | "report" | null>(null)
  const myId = useApp((app) => app.user.id)
  const link = chatLink(chat)
  const back = () => setView(null)
  // An empty marker at the top of the content. From it the effect finds the scrolling element by
  // the class "sheet-body"; if there is none, nothing is scrolled.
  const top = useRef<HTMLDivElement>(null)
  // Each view is read from its beginning.
  // biome-ignore lint/correctness/useExhaustiveDependencies: after every change of the view
  useLayoutEffect(() => void top.current?.closest(".sheet-body")?.scrollTo(0, 0), [view])

  // Sharing needs a link; without one this falls through to the ordinary sheet. These early
  // returns have to stay below the hooks, which must run in the same order on every render.
  if (over === "share" && link) {
    const text = `Канал «${chat.name}» в Vellomirk`
    return <ShareSheet url={link} title={chat.name} text={text} onClose={() => setOver(null)} />
  }
  if (over === "report") {
    return <ReportSheet target={reportTargetForChat(chat, [], myId)} onClose={() => setOver(null)} />
  }
  // Closing means one step back while a view is open, and really closes only from the profile.
  return (
    <Sheet open tall title={view ? TITLES[view] : "Канал"} onClose={view ? back : onClose}>
      <div ref={top} />
      {view === "edit" && <ChannelSettingsView chat={chat} onDone={back} />}
      {view === "subs" && <ChannelSubscribersView chat={chat} isOwner={chat.my_role === "owner"} />}
      {view === "stats" && <ChannelStatsView chat={chat} />}
      {view === "promote" && <AdsCabinet promote={{ chat }} />}
      {!view && <Main chat={chat} link={link} onView={setView} onOver={setOver} onClose={onClose} onLeft={onLeft} />}
    </Sheet>
  )
}

interface MainProps extends Pick<ChatInfoProps, "chat" | "onClose" | "onLeft"> {
  link: string | null
  onView: (view: View) => void
  onOver: (what: "share" | "report") => void
}

/**
 * Who looks decides what is shown. Administrators of an 18+ channel get the review and price
 * cards, others the subscription card, and that only when the price is above 0. The row for
 * promotion is there for a channel without the 18+ mark, or for one whose review is approved.
 */
function Main({ chat, link, onView, onOver, onClose, onLeft }: MainProps) {
  const { name, avatar, official, username, is_public, members_count = 0, adult, about, members = [] } = chat
  const isOwner = chat.my_role === "owner"
  const isAdmin = isChatAdmin(chat)
  const toast = useToast()
  // Shared by the row and by the icon button inside it. Both exist only when there is a link.
  const copy = () => copyAndTell(toast, link, "Ссылка скопирована")
  // Returns a handler instead of changing the view at once, so it can be called while rendering:
  // open("stats") gives the function that the click runs.
  const open = (view: View) => () => onView(view)
  return (
    <>
      <div className={profile.head}>
        <Avatar user={{ display_name: name, avatar, official }} size={88} />
        <h3>
          <Icon name="megaphone" size={18} />
          {name}
        </h3>
        <span>
          {subscriberCountText(members_count)}
          {username ? ` · @${username}` : is_public ? " · публичный" : " · закрытый"}
          {adult && !REVIEW_MODE && " · 18+"}
        </span>
      </div>
      {isAdmin && adult && <ReviewCard chat={chat} />}
      {isAdmin && adult && <PaidCard chat={chat} onEdit={open("edit")} />}
      {!isAdmin && adult && (chat.sub_price ?? 0) > 0 && <SubscriptionCard chat={chat} />}
      {about && <Card title="Описание">{about}</Card>}
      <div className="list">
        {link && (
          <Row
            icon="link"
            title={withoutScheme(link)}
            sub={
              username
                ? "Публичная ссылка — нажмите, чтобы скопировать"
                : "Пригласительная ссылка (только для админов) — нажмите, чтобы скопировать"
            }
            right={<IconBtn name="copy" size={18} title="Скопировать ссылку" onClick={() => void copy()} />}
            onClick={() => void copy()}
          />
        )}
        {link && (
          <Row
            icon="share"
            title="Поделиться каналом"
            sub="Отправить в чат, скопировать или в другое приложение"
            onClick={() => onOver("share")}
          />
        )}
        {isAdmin && (
          <>
            <Row
              icon="chart"
              title="Статистика и охват"
              sub="Подписчики, просмотры, ER, доход от рекламы — то, что показывают рекламодателям"
              right={<Chevron />}
              onClick={open("stats")}
            />
            <Row
              icon="users"
              title="Подписчики"
              sub={isOwner ? "Список, назначение администраторов" : "Список подписчиков"}
              right={<Chevron />}
              onClick={open("subs")}
            />
            {(!adult || chat.adult_status === "approved") && (
              <Row
                icon="megaphone"
                title="Рекламировать канал"
                sub={
                  adult
                    ? "Рекламный пост о вашем канале в других каналах 18+ — только взрослым. Оплата за просмотры"
                    : "Рекламный пост о вашем канале в других каналах, на Доске или во всплывающем окне. Оплата за просмотры"
                }
                right={<Chevron />}
                onClick={open("promote")}
              />
            )}
            <Row
              icon="settings"
              title="Настройки канала"
              sub="Название, описание, ссылка, тематика, реклама, подписи"
              right={<Chevron />}
              onClick={open("edit")}
            />
          </>
        )}
        {!isAdmin && !official && members.length > 0 && (
          <Row icon="user" title="Владелец" sub={members.find(({ role }) => role === "owner")?.display_name ?? "—"} />
        )}
        {official && (
          <Row
            icon="check"
            title="Официальный канал Vellomirk"
            sub="Новости, обновления и акции. Выключить уведомления можно в меню чата"
          />
        )}
      </div>
      {isAdmin && (
        <Card title="🪙 Монетизация">
          {chat.ads_enabled
            ? "Реклама включена: в ленте канала показываются спонсорские посты, вы получаете 70% от каждого оплаченного показа в USDT VLM — сразу на баланс."
            : "Реклама выключена. Включите её в настройках, чтобы зарабатывать USDT VLM на просмотрах."}
          {" Продавать рекламу напрямую тоже можно — покажите рекламодателю страницу «Статистика»."}
        </Card>
      )}
      <End chat={chat} onReport={() => onOver("report")} onClose={onClose} onLeft={onLeft} />
    </>
  )
}

function Card({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <div className="card">
      <b>{title}</b>
      <p>{children}</p>
    </div>
  )
}

/**
 * What is offered depends on the role. The owner never sees a row for leaving, and sees the one
 * for deleting only while the channel isn't banned. Others get one row for leaving, worded
 * differently for an official channel. Reporting hangs on the chat's reportable flag alone.
 */
function End({
  chat,
  onReport,
  onClose,
  onLeft,
}: Pick<MainProps, "chat" | "onClose" | "onLeft"> & { onReport: () => void }) {
  const { id, name, official, reportable, banned, members_count } = chat
  const isOwner = chat.my_role === "owner"
  const app = useAppStore()
  // The common end of leaving and deleting. It is called last in both, so a refused question or a
  // failed request leaves the sheet open.
  const gone = () => {
    onClose()
    onLeft()
  }
  // Serves both rows for leaving. For an official channel the request is the same and only the
  // question differs, since such a channel comes back with its next news.
  const [leave] = useAction(async () => {
    const sure = await askConfirm({
      title: official ? "Удалить из списка?" : "Отписаться от канала?",
      text: official ? "Канал исчезнет из списка и вернётся со следующей новостью." : undefined,
      confirmLabel: official ? "Удалить" : "Отписаться",
      danger: true,
    })
    if (!sure) return
    // The server goes first. If it fails, the lines below don't run and the channel stays in the
    // list, as the person is still subscribed.
    await api(`/api/channels/${id}/leave`, { method: "POST" })
    // Works on the list as it is now, after the waiting, and takes out this one id, so chats that
    // arrived in the meantime are kept.
    app.getState().setChats((chats) => chats.filter((known) => known.id !== id))
    forgetChat(id)
    gone()
  })
  const [remove] = useAction(async () => {
    const sure = await askConfirm({
      title: "Удалить канал?",
      text: `«${name}» и все его посты будут удалены у ${fmtInt(members_count)} подписчиков. Это нельзя отменить.`,
      confirmLabel: "Удалить канал",
      danger: true,
    })
    if (!sure) return
    // Unlike leaving, nothing is taken from the list here: the whole chat is handed to the store's
    // deleteChat. It has to be awaited, or the sheet would close before the outcome is known.
    await app.getState().deleteChat(chat)
    gone()
  })
  return (
    <div className="list">
      {!isOwner && official && (
        <Row
          icon="trash"
          danger
          title="Удалить из списка"
          sub="Канал вернётся со следующей новостью"
          onClick={() => void leave()}
        />
      )}
      {reportable && (
        <Row
          icon="warn"
          title="Пожаловаться на канал"
          sub="Модератор Vellomirk проверит. Кто пожаловался, не узнают"
          onClick={onReport}
        />
      )}
      {!isOwner && !official && <Row icon="logout" danger title="Отписаться" onClick={() => void leave()} />}
      {isOwner && !banned && (
        <Row
          icon="trash"
          danger
          title="Удалить канал"
          sub="Безвозвратно: посты, файлы, подписчики"
          onClick={() => void remove()}
        />
      )}
    </div>
  )
}
