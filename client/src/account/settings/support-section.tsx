/*
 * Offers the service rules, the casino's documents and the support chat; the first two only raise
 * window events, so a listener elsewhere has to show them, while the chat goes out through
 * onOpenChat.
 */
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Chevron, Row } from "@/core/ui/kit.ts"

export function SupportSection({ onOpenChat }: { onOpenChat: (chatId: number) => void }) {
  const openServiceChat = useApp((app) => app.openServiceChat)
  const isMounted = useMounted()
  const [openSupport] = useAction(async () => {
    const chat = await openServiceChat("support")
    // The chat may arrive after the person has left the settings; it is not opened then, so that
    // they aren't pulled away from where they are now.
    if (isMounted()) onOpenChat(chat.id)
  })
  return (
    <>
      <h2 className="section-h">Правила и поддержка</h2>
      <div className="list">
        <Row
          icon="info"
          title="Правила сервиса"
          sub="Кошелёк, пополнение и вывод в USDT, P2P, казино, реклама"
          right={<Chevron />}
          onClick={() => raise("vm:open-rules")}
        />
        <Row
          icon="shield"
          title="Документы казино"
          sub="Правила и условия, конфиденциальность, ответственная игра"
          right={<Chevron />}
          onClick={() => raise("vm:open-legal", "terms")}
        />
        <Row
          icon="chat"
          title="Поддержка"
          sub="Написать в чат Vellomirk"
          right={<Chevron />}
          onClick={() => void openSupport()}
        />
      </div>
    </>
  )
}
