/*
 * Draws what a bot offers around the message field. The reply keyboard is derived from the chat's
 * messages, and its state is held by `useBotKeyboard`, whose result the panel passes to both the
 * keyboard and its toggle, so that they agree on `hidden`. The menu is separate: it is loaded from
 * the bot's profile and is either one button that opens a web page or a list of commands. Presses
 * end in the actions of `bot-actions.ts`, which take the open screen.
 */
import type { BotProfile } from "@contract/bots.ts"
import { useEffect, useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Beside } from "@/core/ui/backdrop.tsx"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { openWebApp, pressReplyKey, replyKeyboardOf, tellBot } from "../model/bot-actions.ts"
import { useChat, useChatFlags, useMessages, useOpenScreen } from "../model/open-screen.ts"
import css from "./bot-keyboard.module.css"

/** The keyboard that the bot has laid out, and whether the person wants to see it. */
export function useBotKeyboard() {
  const myId = useApp((app) => app.user.id)
  const { isBot } = useChatFlags()
  // Outside a bot's chat the messages aren't searched at all.
  const keyboard = useMessages(({ messages }) => (isBot ? replyKeyboardOf(messages, myId) : null))
  // Reset whenever the keyboard's JSON changes. Objects built anew from the same messages differ
  // in identity but give the same string, so a reload keeps the choice, while a single renamed key
  // brings the keyboard back.
  const [hidden, setHidden] = useState(false)
  // Loaded anew, it is still the one that was hidden.
  const looks = JSON.stringify(keyboard)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new keyboard is shown
  useEffect(() => setHidden(false), [looks])
  return { keyboard, hidden, setHidden }
}

type KeyboardState = ReturnType<typeof useBotKeyboard>

export function BotKeyboard({ keyboard, hidden }: KeyboardState) {
  const screen = useOpenScreen()
  // No keyboard and a hidden one look the same here; the toggle tells them apart and stays for the
  // hidden one.
  if (!keyboard || hidden) return null
  return (
    <fieldset className={css.keyboard} aria-label="Кнопки бота">
      {keyboard.rows.map((row, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place
        <div key={at}>
          {row.map((key, place) => {
            // The place keeps the names apart when a row has the same text twice: two keys "OK"
            // become "0 OK" and "1 OK".
            const name = `${place} ${key.text}`
            return (
              <button key={name} type="button" onClick={() => pressReplyKey(screen, key)}>
                {key.web_app && "📲 "}
                {key.text}
              </button>
            )
          })}
        </div>
      ))}
    </fieldset>
  )
}

export function BotKeyboardToggle({ keyboard, hidden, setHidden }: KeyboardState) {
  if (!keyboard) return null
  return (
    <IconBtn
      name={hidden ? "keyboard" : "keyboardOff"}
      title={hidden ? "Показать кнопки бота" : "Скрыть кнопки бота"}
      onClick={() => setHidden(!hidden)}
    />
  )
}

/** What the bot's maker offers beside the field: a page of theirs, or the commands. */
export function BotMenu() {
  const { serviceBot, adminFace, moderationFace } = useChatFlags()
  const peerId = useChat((chat) => chat.peer?.id)
  // `MenuOf` is a component of its own because hooks can't be called conditionally: this way the
  // profile is requested only for a peer that may have a menu.
  return peerId && !serviceBot && !adminFace && !moderationFace ? <MenuOf peerId={peerId} /> : null
}

function MenuOf({ peerId }: { peerId: number }) {
  const screen = useOpenScreen()
  const [open, setOpen] = useState(false)
  // Loaded again for another peer, and when `bot:updated` arrives, so a menu changed by the bot's
  // maker shows without reopening the chat.
  const { data } = useLoad((signal) => api<BotProfile>(`/api/bots/peer/${peerId}`, { signal }), [peerId], {
    on: ["bot:updated"],
  })
  // Until the profile has come there is neither a button nor a command, and nothing is drawn.
  const { menu_button: button, commands = [] } = data ?? {}
  // A web page takes precedence: with such a button the commands aren't offered here, even if the
  // bot has them.
  if (button?.type === "web_app") {
    const { text = "Открыть", web_app } = button
    return (
      <button
        type="button"
        className={css.menu}
        title={text}
        onClick={() => openWebApp(screen, web_app?.url ?? "", text)}
      >
        <Icon name="bot" size={18} />
        <span>{text}</span>
      </button>
    )
  }
  if (commands.length === 0) return null
  const pick = (command: string) => {
    setOpen(false)
    // Commands are listed without their slash: "start" is sent as "/start".
    void tellBot(screen, `/${command}`)
  }
  return (
    <>
      <button type="button" className={css.menu} title="Меню бота" aria-expanded={open} onClick={() => setOpen(!open)}>
        Меню
      </button>
      {open && <Commands commands={commands} onPick={pick} onClose={() => setOpen(false)} />}
    </>
  )
}

interface CommandsProps {
  commands: NonNullable<BotProfile["commands"]>
  onPick: (command: string) => void
  onClose: () => void
}

function Commands({ commands, onPick, onClose }: CommandsProps) {
  // Registered at the menu's level, so it can be dismissed by other means than a press on the
  // backdrop, which is handled below.
  useDismiss(LEVELS.menu, onClose)
  return (
    <>
      <Beside className={css.backdrop} onPress={onClose} />
      <div className={`floating ${css.commands}`} role="menu">
        {commands.map(({ command, description }) => (
          <button key={command} type="button" role="menuitem" onClick={() => onPick(command)}>
            <b>/{command}</b>
            <span>{description}</span>
          </button>
        ))}
      </div>
    </>
  )
}
