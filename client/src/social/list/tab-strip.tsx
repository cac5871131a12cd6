/*
 * Draws the chat tabs and hands taps and long presses to its parent. The strip keeps no state: the
 * selected id comes down through the props, and a tap only asks for another one.
 */
import { cls } from "@/core/ui/cls.ts"
import { useLongPress } from "@/core/ui/gestures.ts"
import { IconBtn } from "@/core/ui/kit.ts"
import { wheelSideways } from "../wheel-sideways.ts"
import type { ChatTab } from "./chat-tabs.ts"
import css from "./tab-strip.module.css"

interface Props {
  tabs: readonly ChatTab[]
  selected: string
  onSelect: (id: string) => void
  /**
   * Reached by a long press, and only on tabs with `own` set.
   */
  onEdit: (tab: ChatTab) => void
  /** Missing while there are no folders to manage. */
  onManage?: () => void
}

export function TabStrip({ tabs, selected, onSelect, onEdit, onManage }: Props) {
  return (
    // A swipe from the screen's edge that begins on ".folders" scrolls it instead of going back.
    <nav ref={wheelSideways} className={cls("folders", css.strip)} aria-label="Вкладки чатов">
      {tabs.map((tab) => (
        <Tab key={tab.id} tab={tab} selected={tab.id === selected} onSelect={onSelect} onEdit={onEdit} />
      ))}
      {onManage && (
        <IconBtn
          name={tabs.some(({ own }) => own) ? "edit" : "plus"}
          size={17}
          title="Папки с чатами"
          className={css.manage}
          onClick={onManage}
        />
      )}
    </nav>
  )
}

interface TabProps extends Pick<Props, "onSelect" | "onEdit"> {
  tab: ChatTab
  selected: boolean
}

function Tab({ tab, selected, onSelect, onEdit }: TabProps) {
  // A hook can't be called conditionally, so each tab has its handlers, but they are spread on the
  // button only when the tab is `own`.
  const hold = useLongPress(() => onEdit(tab), { ms: 500, contextMenu: true })
  // The long-press handlers are spread after `onClick`, so one of the same name among them would
  // replace it.
  return (
    <button
      type="button"
      className={css.tab}
      aria-current={selected || undefined}
      onClick={(event) => {
        // Another list begins at its top.
        event.currentTarget.closest(".screen-body")?.scrollTo(0, 0)
        // Brings a half-hidden tab to the middle of the strip; "nearest" keeps vertical movement
        // to the least that shows it.
        event.currentTarget.scrollIntoView({ inline: "center", block: "nearest", behavior: "smooth" })
        onSelect(tab.id)
      }}
      {...(tab.own && hold)}
    >
      {tab.label}
      {tab.unread > 0 && <span className={css.count}>{tab.unread}</span>}
    </button>
  )
}
