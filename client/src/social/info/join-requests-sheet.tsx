/*
 * Lists the people asking to join a group and lets the reader accept or turn down each of them.
 * The list is loaded for the group's id and loaded again when the chat's request count changes or
 * a decision has ended. Accepting goes through the key vault with the key versions that came with
 * the list, refusing is a plain POST, and both answers then take the same path through the app
 * store.
 */
import type { Chat, JoinRequestsReply } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Avatar, Empty, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { approveJoinRequest } from "@/core/vault/chat-keys.ts"
import css from "./info.module.css"

/** Who wants to join a group by its link. */
export function JoinRequestsSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  // The count isn't sent: it is there to load the list again, for example when it goes from 2 to 3
  // while the sheet is open.
  const { id, requests: count } = chat
  // biome-ignore lint/correctness/useExhaustiveDependencies: somebody else asks meanwhile, or another administrator decides
  const { data, error, reload } = useLoad(
    (signal) => api<JoinRequestsReply>(`/api/groups/${id}/requests`, { signal }),
    [id, count],
  )
  return (
    <Sheet open tall title="Заявки на вступление" onClose={onClose}>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data?.requests.length === 0 && <Empty icon="users" title="Заявок нет" />}
      {data && data.requests.length > 0 && (
        <div className="list">
          {data.requests.map(({ user }) => (
            <Request key={user.id} chat={chat} user={user} versions={data.key_versions} onDecided={reload} />
          ))}
        </div>
      )}
      <p className="hint">Приняв заявку, вы передадите человеку ключ шифрования: он увидит всю историю группы.</p>
    </Sheet>
  )
}

interface RequestProps {
  chat: Chat
  user: User
  /**
   * Comes with the list and is the same for each row; refusing doesn't use it.
   */
  versions: number[] | undefined
  onDecided: () => Promise<void>
}

function Request({ chat, user, versions, onDecided }: RequestProps) {
  const { id, display_name, username, online } = user
  const toast = useToast()
  const app = useAppStore()
  // Each row has its own action, so `busy` disables the two buttons of this person and leaves the
  // other rows usable.
  const [decide, busy] = useAction(async (approve: boolean) => {
    try {
      const decided = approve
        ? approveJoinRequest(chat, user, versions)
        : api<Awaited<ReturnType<typeof approveJoinRequest>>>(`/api/groups/${chat.id}/requests/${id}`, {
            method: "POST",
            body: { approve },
          })
      // Gets the promise itself, not its result. When this rejects, neither toast is shown, but
      // the reload below still runs.
      await app.getState().showAnswer(decided)
      if (approve) toast(`${display_name} в группе`, "success")
      else toast("Заявка отклонена")
    } finally {
      // Also after a failure: somebody else may have decided meanwhile, and the row would
      // otherwise stay.
      await onDecided()
    }
  })
  return (
    <Row left={<Avatar user={user} size={40} online={online} />} title={display_name} sub={username && `@${username}`}>
      <div className={css.decide}>
        <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void decide(false)}>
          Отклонить
        </button>
        <button type="button" className="btn primary sm" disabled={busy} onClick={() => void decide(true)}>
          Принять
        </button>
      </div>
    </Row>
  )
}
