import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Empty, Spinner } from "@/core/ui/kit.ts"
import type { Gate } from "../../engine/conversation.ts"
import type { ChatFlags } from "../../model/chat-flags.ts"
import { useChat, useChatFlags, useOpenScreen } from "../../model/open-screen.ts"
import css from "./list-panels.module.css"

export function NoConnection({ retrying, onRetry }: { retrying: boolean; onRetry: () => void }) {
  return (
    <Empty
      icon="globe"
      title="Нет соединения"
      text="Сообщения не загрузились. Проверьте интернет или VPN — как только связь появится, чат обновится сам."
    >
      <button type="button" className={`btn primary ${css.button}`} disabled={retrying} onClick={onRetry}>
        {retrying && <Spinner size={16} />}
        Повторить
      </button>
    </Empty>
  )
}

export function GatePanel({ gate }: { gate: Gate }) {
  if (gate === "CHAT_BANNED") return <BanPanel />
  if (gate === "ADULT_PENDING") {
    return <Empty icon="lock" title="Канал на проверке" text="Канал проходит проверку 18+ и откроется после неё." />
  }
  return <AdultPanel />
}

function BanPanel() {
  const { isChannel } = useChatFlags()
  const { reason, isOwner } = useChat(({ banned, my_role }) => ({
    reason: typeof banned === "object" ? banned.reason : undefined,
    isOwner: my_role === "owner",
  }))
  const why = reason ? `: ${reason}` : ""
  const appeal = isOwner ? " Если это ошибка — напишите в «Vellomirk», в поддержку." : ""
  return (
    <Empty
      icon="ban"
      title={isChannel ? "Канал заблокирован" : "Группа заблокирована"}
      text={`Командой Vellomirk за нарушение правил${why}. Читать и писать здесь сейчас нельзя никому.${appeal}`}
    />
  )
}

function AdultPanel() {
  const { conversation } = useOpenScreen()
  const [confirm, busy] = useAction(async () => {
    await api("/api/profile/adult-confirm", { method: "POST" })
    await conversation.reload()
  })
  return (
    <Empty
      icon="lock"
      title="Канал 18+"
      text="Этот канал только для совершеннолетних. Подтвердите, что вам есть 18 лет — спросим один раз."
    >
      <button type="button" className={`btn primary ${css.button}`} disabled={busy} onClick={() => void confirm()}>
        Мне есть 18 лет
      </button>
    </Empty>
  )
}

export function EmptyChat() {
  const flags = useChatFlags()
  const name = useChat((chat) => chat.name)
  const { title = name, text } = emptyTexts(flags)
  return <Empty icon={flags.isChannel ? "megaphone" : "lock"} title={title} text={text} />
}

function emptyTexts(flags: ChatFlags): { title?: string; text: string } {
  if (flags.isSaved) {
    return {
      title: "Ваш Сейф",
      text: "Пишите сюда заметки, пересылайте важные сообщения, храните файлы и пароли. Всё зашифровано вашим ключом — прочитать это можете только вы.",
    }
  }
  if (flags.adminFace) {
    return { text: "Пишите сюда по работе — вопросы, проблемы, выплаты. Ответит администрация." }
  }
  if (flags.moderationFace) {
    return {
      text: "Здесь модератор проверяет владельца канала 18+: попросит фото паспорта и включить камеру. Фото и камеру видит только модератор.",
    }
  }
  if (flags.isBot) return { text: "Напишите «меню», чтобы увидеть команды обменника." }
  if (flags.isChannel && flags.canWrite) {
    return { text: "Здесь пока нет постов. Напишите первый — его увидят все подписчики." }
  }
  if (flags.isChannel) return { text: "В канале пока нет постов." }
  return {
    title: "Начните переписку",
    text: "Сообщения защищены сквозным шифрованием. Ключи есть только у участников.",
  }
}
