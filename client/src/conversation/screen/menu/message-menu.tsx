/*
 * Shows the menu of a pressed message, with quick reactions above the entries, and the sheets that
 * entries open. All of it follows the tools store: a target there mounts the menu, and an entry
 * that stores people or a reminder mounts the sheet after the menu has closed. The menu is
 * rendered once without a place, measured, and then positioned before the browser paints.
 */
import { useLayoutEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, Layer, Modal } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import type { MenuTarget } from "../../model/message-tools.ts"
import { useOpenScreen } from "../../model/open-screen.ts"
import { hasServerId } from "../../shared/message.ts"
import { ReactionBursts } from "../list/reaction-bursts.tsx"
import { type MenuEntry, menuEntries } from "./menu-entries.ts"
import { type MenuPlace, placeMenu } from "./menu-place.ts"
import css from "./message-menu.module.css"
import { PeopleSheet } from "./people-sheet.tsx"
import { RemindSheet } from "./remind-sheet.tsx"

const QUICK_REACTIONS = ["👍", "❤️", "🔥", "😂", "😮", "😢", "👎", "🙏", "🦎", "🪙"]

/** The menu of the pressed message with the sheets that it opens; mounted once in the screen. */
export function MessageMenu() {
  const { tools } = useOpenScreen()
  // One selector per field, so that other changes in the store, such as an opened viewer, don't
  // render this again.
  const menu = useStore(tools, (state) => state.menu)
  const people = useStore(tools, (state) => state.people)
  const reminding = useStore(tools, (state) => state.reminding)
  return (
    <>
      {menu && <OpenMenu target={menu} />}
      {reminding && <RemindSheet message={reminding} />}
      {people && <PeopleSheet {...people} />}
      <ReactionBursts />
    </>
  )
}

function OpenMenu({ target }: { target: MenuTarget }) {
  const screen = useOpenScreen()
  const { tools } = screen
  const { message } = target
  const box = useRef<HTMLDivElement>(null)
  // Built once when the menu opens: the entries don't move under the finger when a status or
  // translation changes meanwhile.
  const [entries] = useState(() => menuEntries(screen, target))
  const [place, setPlace] = useState<MenuPlace | null>(null)

  // Before anything is painted.
  useLayoutEffect(() => {
    // Measured once, outside put, while no height limits the list yet. Measuring again on a resize
    // would give the shortened height, and the menu would seem to fit. CSS transforms don't affect
    // these sizes.
    const { offsetWidth: width, offsetHeight: height } = box.current!
    const put = () => {
      // The on-screen keyboard covers the page without making it smaller.
      const room = { width: innerWidth, height: visualViewport?.height ?? innerHeight }
      setPlace(placeMenu(target.box, { width, height }, room))
    }
    put()
    // Rotating the phone or resizing the window places the menu anew, still by the box that the
    // message had when it was pressed.
    addEventListener("resize", put)
    return () => removeEventListener("resize", put)
  }, [target])

  const run = async ({ run: action }: MenuEntry) => {
    // Closed before the action runs, so a slow one doesn't keep the menu open and a sheet doesn't
    // appear beneath it.
    tools.closeMenu()
    try {
      // Awaited within the try, so that a rejected promise ends in the toast just like an error
      // thrown at once.
      await action?.()
    } catch (error) {
      tellFailure(screen.toast, error)
    }
  }
  const own = message.reactions.find(({ me }) => me)?.emoji
  const react = (emoji: string, button: HTMLElement) => {
    // Taken before closing, since a button that has left the page measures zero. The point is the
    // middle of its upper edge: left 100 and width 40 give x = 120.
    const { left, width, top } = button.getBoundingClientRect()
    tools.closeMenu()
    tools.react(message, emoji, { x: left + width / 2, y: top })
  }

  return (
    <Layer>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape */}
      <div
        data-way-back
        className={cls("msg-menu", css.backdrop)}
        onClick={(event) => event.target === event.currentTarget && tools.closeMenu()}
        onContextMenu={(event) => {
          // Keeps the browser's own menu away everywhere in the layer, while only a press on the
          // backdrop itself closes this one.
          event.preventDefault()
          if (event.target === event.currentTarget) tools.closeMenu()
        }}
      >
        <Modal
          ref={box}
          className={cls("floating", css.menu, place && css[place.side])}
          style={{ left: place?.left, top: place?.top }}
          label="Действия с сообщением"
          level={LEVELS.menu}
          onClose={tools.closeMenu}
        >
          {hasServerId(message) && !screen.flags().isBot && (
            <div className={css.reactions}>
              {QUICK_REACTIONS.map((emoji) => (
                <button
                  key={emoji}
                  type="button"
                  className={emoji === own ? css.own : undefined}
                  aria-pressed={emoji === own}
                  onClick={({ currentTarget }) => react(emoji, currentTarget)}
                >
                  {emoji}
                </button>
              ))}
            </div>
          )}
          <div className={css.list} style={{ maxHeight: place?.listHeight }}>
            {entries.map((entry) => {
              const { icon, label, danger } = entry
              const line = (
                <>
                  <Icon name={icon} size={19} />
                  {label}
                </>
              )
              // An entry without an action, such as the delivery status, becomes a plain line that
              // can't be pressed or focused.
              return entry.run ? (
                <button
                  key={label}
                  type="button"
                  className={danger ? css.danger : undefined}
                  onClick={() => void run(entry)}
                >
                  {line}
                </button>
              ) : (
                <div key={label}>{line}</div>
              )
            })}
          </div>
        </Modal>
      </div>
    </Layer>
  )
}
