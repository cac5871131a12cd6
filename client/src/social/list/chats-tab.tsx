/*
 * Keeps the home screen standing and lays the archive or the P2P inbox over it, as two flags in
 * the shared listView store say. Other parts open these layers by setting a flag, and the close
 * functions here clear it. Row actions are made once here and handed to both lists. Screens likely
 * to be needed next are preloaded by timers after mounting.
 */
import type { Chat } from "@contract/chat.ts"
import { useEffect } from "react"
import { useStore } from "zustand"
import { useApp } from "@/core/session/use-app.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { Visit } from "@/core/ui/visit.tsx"
import {
  ChatActionsSheet,
  ContactsList,
  ConversationScreen,
  ListWindows,
  MyContactSheet,
  P2PInbox,
  PeoplePicker,
  SettingsScreen,
} from "@/screens.ts"
import { openWindow } from "../shared/list-windows.ts"
import { ArchiveScreen } from "./archive-screen.tsx"
import css from "./chats-tab.module.css"
import { HomeScreen } from "./home-screen.tsx"
import { listView } from "./list-view.ts"
import { useRowActions } from "./use-row-actions.ts"

/** Fetched once the list stands, so that a press finds them there, also without a network; milliseconds. */
const SOON_NEEDED = [
  [ConversationScreen, 100],
  [ListWindows, 500],
  [ChatActionsSheet, 1500],
  [PeoplePicker, 1500],
  [ContactsList, 1500],
  [MyContactSheet, 1500],
  [SettingsScreen, 1500],
] as const

interface Props {
  /** The chat that is open beside the list. */
  activeId: number | null
  onOpen: (chat: Chat) => void
  onOpenSettings?: () => void
  /**
   * The time in at tells one request from the next, so the effect below runs again for a later
   * one.
   */
  hiddenRequest: { at: number; focus: string | null } | null
  onHiddenHandled: () => void
}

/** The home of the messenger: the chat list, and what lies over it. */
export function ChatsTab({ activeId, onOpen, onOpenSettings, hiddenRequest, onHiddenHandled }: Props) {
  const { archive, p2p } = useStore(listView)
  // The point of the press is dropped, since the actions open as a window and not at the finger.
  const actions = useRowActions({ onOpen, onActions: (chat) => openWindow({ kind: "actions", chat }) })
  const closeArchive = () => listView.setState({ archive: false })
  const closeP2p = () => listView.setState({ p2p: false })
  useDismiss(LEVELS.screen, closeArchive, archive)
  useDismiss(LEVELS.screen, closeP2p, p2p)

  useEffect(() => {
    // Preloading is just a head start, so its failure is swallowed. The timers are cleared on
    // unmount, so a screen not yet begun isn't fetched.
    const timers = SOON_NEEDED.map(([screen, ms]) => setTimeout(() => screen.preload().catch(() => {}), ms))
    return () => timers.forEach(clearTimeout)
  }, [])

  const inTeam = useApp((app) => app.teamAlerts !== null)
  const requested = hiddenRequest?.at
  // biome-ignore lint/correctness/useExhaustiveDependencies: once a request
  useEffect(() => {
    // Waits until teamAlerts is no longer null. A request that arrives earlier is reported as
    // handled once that happens.
    if (requested && inTeam) onHiddenHandled()
  }, [requested, inTeam])

  // The home screen stays mounted under a layer, which keeps its state such as the typed search.
  // While covered it is inert, so focus and presses can't reach it.
  return (
    <>
      <div className={css.home} inert={archive || p2p}>
        <HomeScreen activeId={activeId} actions={actions} onOpenSettings={onOpenSettings} />
      </div>
      {archive && (
        <Visit className={css.archive}>
          <ArchiveScreen activeId={activeId} actions={actions} onBack={closeArchive} />
        </Visit>
      )}
      {p2p && (
        <Visit className={css.over}>
          <P2PInbox onBack={closeP2p} />
        </Visit>
      )}
    </>
  )
}
