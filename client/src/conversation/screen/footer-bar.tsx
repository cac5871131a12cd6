/*
 * Decides what a chat shows at its bottom edge when there is no composer. FooterBar reads the
 * chat's flags and returns the first notice that applies, falling back to the subscription and
 * notification buttons. The small components below it read the open chat themselves. Those with a
 * button run their request through useAction and stay disabled while it is busy.
 */
import type { ReactNode } from "react"
import { fmtDayMonth } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { useChat, useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import css from "./footer-bar.module.css"
import { subscribeHere } from "./paid-posts.ts"

/**
 * Any blockState takes the composer away, whichever side did the blocking, even where canWrite is
 * true.
 */
export function useHasComposer(): boolean {
  const { canWrite, blockState } = useChatFlags()
  return canWrite && !blockState
}

/** Stands in the composer's place for whoever can't write here. */
export function FooterBar() {
  const { blockState, effectiveGate, isChannel, isGroup } = useChatFlags()
  const isStopped = useChat((chat) => Boolean(chat.bot_stopped))
  // The order of these checks is the order of precedence: a block hides a ban, and a ban hides a
  // stopped bot. The person's own block is the one notice here with a button to undo it.
  if (blockState === "blocked") return <Blocked />
  if (blockState === "blocked_by") return <Line>Пользователь ограничил переписку с вами</Line>
  if (effectiveGate === "CHAT_BANNED") {
    const what = isChannel ? "Канал заблокирован" : "Группа заблокирована"
    return <Line icon="ban">{`${what} командой Vellomirk`}</Line>
  }
  if (isStopped) return <Line icon="ban">Бот остановлен командой Vellomirk — писать ему нельзя</Line>
  if (isGroup) return <Line icon="lock">Писать в этой группе могут только администраторы</Line>
  // Reached when there is no block, ban or stopped bot and the chat isn't a group, as for the
  // reader of a channel. Subscription may draw nothing; Notifications draws its button regardless.
  return (
    <>
      <Subscription />
      <Notifications />
    </>
  )
}

function Subscription() {
  const screen = useOpenScreen()
  const { adult, sub_price, can_buy, sub_until } = useChat((chat) => ({
    adult: chat.adult,
    sub_price: chat.sub_price ?? 0,
    can_buy: chat.can_buy,
    sub_until: chat.sub_until,
  }))
  const [subscribe, busy] = useAction(() => subscribeHere(screen))
  // The check comes after the hooks because React needs the same hooks on every render. A missing
  // price was turned into 0 above, so it counts as nothing to sell.
  if (!adult || sub_price <= 0 || !can_buy) return null
  return (
    <footer className={css.bar}>
      <button type="button" className={css.action} disabled={busy} onClick={() => void subscribe()}>
        <Icon name={sub_until ? "check" : "lock"} size={18} />
        {sub_until ? `Подписка до ${fmtDayMonth(sub_until)} · продлить` : `Подписка · ${fmtCoin(sub_price)} на 30 дней`}
      </button>
    </footer>
  )
}

function Line({ icon, children }: { icon?: IconName; children: ReactNode }) {
  return (
    <footer className={css.bar}>
      {icon && <Icon name={icon} size={17} />}
      <span>{children}</span>
    </footer>
  )
}

function Blocked() {
  const toast = useToast()
  const blockUser = useApp((app) => app.blockUser)
  const peerId = useChat((chat) => chat.peer?.id)
  const [unblock, busy] = useAction(async () => {
    if (!peerId) return
    // If this rejects, the success toast below is never reached.
    await blockUser(peerId, false)
    toast("Разблокировано", "success")
  })
  return (
    <footer className={css.bar}>
      <span>Вы заблокировали этого пользователя</span>
      <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void unblock()}>
        Разблокировать
      </button>
    </footer>
  )
}

function Notifications() {
  const screen = useOpenScreen()
  const toast = useToast()
  const muteChat = useApp((app) => app.muteChat)
  const muted = useChat((chat) => Boolean(chat.muted))
  // Inside one run `muted` keeps its value from before the press, so the toast after the await
  // still names the change just made. null lifts the mute.
  const [toggle, busy] = useAction(async () => {
    await muteChat(screen.chat(), muted ? null : "forever")
    toast(muted ? "Уведомления включены" : "Уведомления выключены", "success")
  })
  return (
    <footer className={css.bar}>
      <button type="button" className={css.action} disabled={busy} onClick={() => void toggle()}>
        <Icon name={muted ? "bell" : "bellOff"} size={18} />
        {muted ? "Включить уведомления" : "Выключить уведомления"}
      </button>
    </footer>
  )
}
