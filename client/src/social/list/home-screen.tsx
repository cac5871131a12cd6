/*
 * Builds the main screen of chats: tabs, entry rows and the list of the chosen tab, all wrapped in
 * the search that replaces them while typing. Tabs are worked out anew from the chats and folders
 * at each draw; just the chosen id is stored. Windows such as creation and folders are opened
 * through openWindow, whereas the archive and P2P inbox are raised by flags in listView.
 */
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { isMutedChat } from "@/conversation/shared/chat-rights.ts"
import { countText } from "@/core/base/format.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Chevron, Empty, Icon, IconBtn, Screen } from "@/core/ui/kit.ts"
import { StoriesBar } from "@/screens.ts"
import { OfflineBar } from "../offline-bar.tsx"
import { useFolders } from "../shared/folders.ts"
import { type Creation, openWindow } from "../shared/list-windows.ts"
import { ChatList } from "./chat-list.tsx"
import type { ChatRowActions } from "./chat-row.tsx"
import { ChatSearch } from "./chat-search.tsx"
import { type ChatTab, chatsOfTab, chatTabs, isListed } from "./chat-tabs.ts"
import { EntryRow } from "./entry-row.tsx"
import css from "./home-screen.module.css"
import { listView } from "./list-view.ts"
import { P2pRow } from "./p2p-row.tsx"
import { TabStrip } from "./tab-strip.tsx"

interface Props {
  activeId: number | null
  actions: ChatRowActions
  onOpenSettings?: () => void
}

/**
 * Returns a handler, so create("menu") can be given straight to onClick and opens nothing while
 * drawing.
 */
const create = (step: Creation) => () => openWindow({ kind: "create", step })

/**
 * The storage key of the chosen tab's id, which is "all", another built-in id or "f:" with a
 * folder's id.
 */
const TAB_KEY = "vm_folder"

/** The tab chosen last. One that is gone shows "all" and is kept: it may come back with the next chat. */
function useSelectedTab(tabs: readonly ChatTab[]): [ChatTab, (id: string) => void] {
  // Storage is read at the first draw only; after that the state leads and select writes both.
  const [stored, setStored] = useState(() => readKey(TAB_KEY))
  const select = (id: string) => {
    setStored(id)
    writeKey(TAB_KEY, id)
  }
  // The first tab is "all", which chatTabs returns even without chats, so the fallback is there in
  // any case.
  return [tabs.find(({ id }) => id === stored) ?? tabs[0]!, select]
}

export function HomeScreen({ activeId, actions, onOpenSettings }: Props) {
  const user = useApp((app) => app.user)
  // Chats of a service are taken out before anything is counted, so tabs, archive and list agree.
  const chats = useApp((app) => app.chats.filter(isListed))
  const folders = useFolders()
  const tabs = chatTabs(chats, folders)
  const [tab, select] = useSelectedTab(tabs)
  const shown = chatsOfTab(chats, tab)
  // Taken from all listed chats and not from the tab, as "all" leaves archived ones out.
  const archived = chats.filter((chat) => chat.archived)

  // The strip needs more than two tabs: "all" beside a lone "direct" would say little. A folder
  // brings it up regardless, since folders are managed from it. Stories, P2P and the archive
  // belong to "all", while the channels row stands on each tab. First steps appear only if the
  // archive is empty too, so a user who has archived everything sees just the archive row.
  return (
    <Screen
      className="static"
      title="Чаты"
      left={
        onOpenSettings && (
          <button type="button" className={css.me} aria-label="Настройки" onClick={onOpenSettings}>
            <Avatar user={user} size={36} />
          </button>
        )
      }
      right={<IconBtn name="plus" title="Новый чат" onClick={create("menu")} />}
      footer={
        <button type="button" className={css.create} aria-label="Новый чат" onClick={create("menu")}>
          <Icon name="edit" size={24} />
        </button>
      }
    >
      <OfflineBar />
      <ChatSearch activeId={activeId} actions={actions}>
        {(tabs.length > 2 || folders.length > 0) && (
          <TabStrip
            tabs={tabs}
            selected={tab.id}
            onSelect={select}
            onEdit={({ own }) => own && openWindow({ kind: "folder", folder: own })}
            onManage={() => openWindow({ kind: "folders" })}
          />
        )}
        {tab.id === "all" && <StoriesBar />}
        {tab.id === "all" && <P2pRow onClick={() => listView.setState({ p2p: true })} />}
        <ChannelsRow />
        {tab.id === "all" && archived.length > 0 && <ArchiveRow chats={archived} />}
        {shown.length > 0 ? (
          <div className={css.chats}>
            <ChatList chats={shown} activeId={activeId} actions={actions} />
          </div>
        ) : tab.id !== "all" ? (
          <Empty icon="folder" text="В этой папке пока пусто" />
        ) : (
          archived.length === 0 && (
            <div className={css.chats}>
              <FirstSteps />
            </div>
          )
        )}
      </ChatSearch>
    </Screen>
  )
}

/**
 * Shown to a user with no listed chats at all; both buttons open a creation step directly, past
 * the menu.
 */
function FirstSteps() {
  return (
    <Empty icon="chat" title="Пока пусто" text="Найдите собеседника по @имени или пригласите друга ссылкой.">
      <div className={css.steps}>
        <button type="button" className="btn primary" onClick={create("direct")}>
          Новый чат
        </button>
        <button type="button" className="btn ghost" onClick={create("invite")}>
          Пригласить друга
        </button>
      </div>
    </Empty>
  )
}

function ArchiveRow({ chats }: { chats: readonly Chat[] }) {
  // Muted chats count in the sum as well; they only affect the badge's look.
  const unread = chats.reduce((sum, chat) => sum + (chat.unread ?? 0), 0)
  // One unmuted chat with news is enough. With 3 unread in a muted chat and 2 in another, the
  // badge shows 5 in full colour; with the muted one alone it shows 3 greyed.
  const loud = chats.some((chat) => chat.unread && !isMutedChat(chat))
  // The names of the first four archived chats serve as the subtitle, and at zero unread the badge
  // is left out.
  return (
    <EntryRow
      mark={<Icon name="archive" size={24} />}
      title="Архив"
      sub={chats
        .slice(0, 4)
        .map(({ name }) => name)
        .join(", ")}
      right={unread > 0 && <span className={cls("badge", !loud && "muted")}>{countText(unread)}</span>}
      onClick={() => listView.setState({ archive: true })}
    />
  )
}

function ChannelsRow() {
  // Outside the team teamAlerts is null and counts as zero, so the mark stays still.
  const pulsing = useApp((app) => (app.teamAlerts?.total ?? 0) > 0)
  return (
    <EntryRow
      mark={<Icon name="megaphone" size={24} />}
      title="Каналы Vellomirk"
      sub="новости, развлечения"
      right={<Chevron />}
      pulsing={pulsing}
      onClick={() => openWindow({ kind: "channels" })}
    />
  )
}
