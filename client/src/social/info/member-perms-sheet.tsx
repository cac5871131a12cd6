/*
 * Edits what a group allows its plain members, along with its slow mode and its topics. Each
 * control saves by itself with a PATCH of the one field it changes, so there is no common save
 * button. The value shown comes from `chat`; a fresh choice covers it until its request has ended.
 */
import type { Chat } from "@contract/chat.ts"
import { MEMBER_PERMS, SLOW_MODE_STEPS } from "@/conversation/shared/chat-rights.ts"
import { Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { useChangeGroup } from "./change-group.ts"
import css from "./info.module.css"
import { SwitchRow } from "./switch-row.tsx"
import { useChosen } from "./use-chosen.ts"

/** What plain members of a group may do. */
export function MemberPermsSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  // A permission missing from `perms` counts as allowed, since only an explicit false turns its
  // switch off: with `{}` they are all on.
  const { perms = {}, slow_sec = 0, topics = false } = chat
  const toast = useToast()
  const change = useChangeGroup(chat)
  // The empty path means the group itself. The promise is returned so that a switch stays busy
  // until the answer is there.
  const patch = (body: object) => change("", { method: "PATCH", body })
  // The select shows the new step at once, but the toast waits for the server: a refused change
  // throws at `patch` and never reaches it.
  const [slow, setSlow, settingSlow] = useChosen(slow_sec, async (seconds) => {
    await patch({ slow_sec: seconds })
    // The label is used above zero only; zero means that slow mode is off and has its own text.
    const step = SLOW_MODE_STEPS.find((step) => step.seconds === seconds)
    toast(seconds > 0 ? `Медленный режим: раз в ${step?.label}` : "Медленный режим выключен", "success")
  })
  return (
    <Sheet open tall title="Права участников" onClose={onClose}>
      <p className="hint">Что могут обычные участники. Владелец и администраторы могут всё.</p>
      <div className="list">
        {MEMBER_PERMS.map(({ id, label, hint }) => (
          <SwitchRow
            key={id}
            title={label}
            sub={hint}
            isOn={perms[id] !== false}
            keep={(on) => patch({ perms: { [id]: on } })}
          />
        ))}
      </div>
      <div className="list">
        <Row
          icon="timer"
          title="Медленный режим"
          sub="Участник пишет не чаще, чем раз в выбранное время. Администраторов не касается"
        >
          <select
            className={`input ${css.steps}`}
            aria-label="Медленный режим"
            value={slow}
            disabled={settingSlow}
            onChange={({ target }) => setSlow(Number(target.value))}
          >
            {SLOW_MODE_STEPS.map(({ seconds, label }) => (
              <option key={seconds} value={seconds}>
                {label}
              </option>
            ))}
          </select>
        </Row>
        <SwitchRow
          icon="list"
          title="Темы"
          sub="Сообщения группы по темам, как форум: «Поездка», «Работа»… Выключите — всё снова в одной ленте"
          isOn={topics}
          keep={async (on) => {
            // Awaited before the toast, so that a refusal isn't announced as a success.
            await patch({ topics: on })
            toast(on ? "Темы включены — создайте первую кнопкой «+» над сообщениями" : "Темы выключены", "success")
          }}
        />
      </div>
    </Sheet>
  )
}
