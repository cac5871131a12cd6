/*
 * Shows the people who are blocked and lets each be unblocked. The list belongs to the owner, who
 * passes it as a `Load`; a row changes nothing in it but asks for a reload after unblocking, and
 * disappears when the new list comes without that person.
 */
import type { User } from "@contract/user.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import type { Load } from "@/core/hooks/use-load.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, Row, Sheet, Spinner, useToast, Waiting } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"

interface Props {
  blocks: Load<User[]>
  onClose: () => void
}

/**
 * Missing `data` and an empty list are different things: the first shows waiting or the error with
 * a retry, the second the hint on how to block.
 */
export function BlocklistSheet({ blocks: { data, error, reload }, onClose }: Props) {
  return (
    <Sheet open tall title="Чёрный список" onClose={onClose}>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data && data.length > 0 && (
        <div className="list">
          {data.map((user) => (
            <Blocked key={user.id} user={user} onUnblocked={reload} />
          ))}
        </div>
      )}
      {data?.length === 0 && (
        <Empty icon="ban" text="Здесь пусто. Заблокировать можно в чате: меню ⋮ → «Заблокировать»." />
      )}
      <p className="hint">
        Заблокированные не могут писать, звонить и создавать с вами чаты. Они об этом не узнают — сообщения просто не
        доходят.
      </p>
    </Sheet>
  )
}

/**
 * A component for each row, so that each has its own `busy` and one unblocking doesn't disable the
 * other buttons.
 */
function Blocked({ user, onUnblocked }: { user: User; onUnblocked: () => Promise<void> }) {
  const blockUser = useApp((app) => app.blockUser)
  const toast = useToast()
  const [unblock, busy] = useAction(async () => {
    await blockUser(user.id, false)
    toast(`${peerName(user)} разблокирован(а)`, "success")
    // Awaited, so the button stays disabled until the reload has settled. The success is told
    // before, as it holds even if the reload fails.
    await onUnblocked()
  })
  return (
    <Row
      left={<Avatar user={user} size={30} />}
      title={peerName(user)}
      sub={user.username && `@${user.username}`}
      right={
        <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void unblock()}>
          {busy ? <Spinner size={16} /> : "Разблокировать"}
        </button>
      }
    />
  )
}
