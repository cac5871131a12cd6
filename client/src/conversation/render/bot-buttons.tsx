/*
 * Draws the buttons a bot has put under its message. Those with an address become links, after a
 * check of that address; the others hand themselves to the caller's handler. With nothing to show,
 * no empty container is left.
 */
import type { BotButton } from "@contract/message.ts"
import { safeBotUrl } from "@/core/links/links.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon } from "@/core/ui/kit.ts"
import css from "./bot-buttons.module.css"

interface Props {
  buttons: BotButton[]
  /** Missing while nothing but links can be pressed: the other buttons are missing with it. */
  onPress?: (button: BotButton) => void
}

export function BotButtons({ buttons, onPress }: Props) {
  const shown = onPress ? buttons : buttons.filter(({ url }) => url)
  if (shown.length === 0) return null
  return (
    <div className={css.buttons}>
      {shown.map((button, index) => {
        // Two buttons may bear the same label, so the position is part of the key.
        const key = `${index} ${button.label}`
        // An address wins: a button that has both a url and a callback never reaches onPress.
        return button.url ? (
          <LinkButton key={key} label={button.label} url={button.url} />
        ) : (
          <button
            key={key}
            type="button"
            className={cls(css.button, button.callback?.startsWith("__pay_vlm__") && css.pay)}
            onClick={() => onPress?.(button)}
          >
            {button.web_app && <Icon name="bot" size={16} />}
            {button.label}
          </button>
        )
      })}
    </div>
  )
}

function LinkButton({ label, url }: { label: string; url: string }) {
  // An address that is refused leaves a disabled button with its label, so the row of buttons
  // keeps its shape and the title tells why.
  const href = safeBotUrl(url)
  if (!href) {
    return (
      <button type="button" className={css.button} disabled title="Небезопасная ссылка">
        {label}
      </button>
    )
  }
  // A wallet's link is for another app: the phone shell hands it to the system.
  const target = href.startsWith("ton:") ? "_system" : "_blank"
  return (
    <a className={css.button} href={href} target={target} rel="noopener noreferrer">
      {label}
    </a>
  )
}
