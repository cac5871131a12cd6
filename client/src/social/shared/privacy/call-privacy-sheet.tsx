/*
 * Lets a person choose who may call them by voice and by video, and keep two lists of exceptions
 * to that. The rules go out through `save`. An exception is sent from here by `except` and then
 * worked into the settings already held through `take`, without loading them again. `adding` says
 * which list the search picker is open for, and the settings themselves stay with the owner.
 */
import type { PrivacyReply } from "@contract/privacy.ts"
import type { User } from "@contract/user.ts"
import { Fragment, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, IconBtn, Row, Segments, Sheet } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import { audioChange, CALL_RULES, callRules, strictness } from "./call-rules.ts"
import css from "./privacy.module.css"
import type { Privacy } from "./use-privacy.ts"
import { UserSearchPicker } from "./user-search-picker.tsx"

interface Props extends Pick<Privacy, "save" | "take"> {
  privacy: PrivacyReply
  onClose: () => void
}

/**
 * `mode` serves three ends: it is the value sent to the server, the field of `privacy` that holds
 * the list, and the key by which the open picker is found.
 */
const LISTS = [
  { mode: "always", title: "Всегда разрешать", picker: "Всегда разрешать звонки" },
  { mode: "never", title: "Никогда не разрешать", picker: "Никогда не разрешать звонки" },
] as const
type Mode = (typeof LISTS)[number]["mode"]

/** Who may call, and whom that doesn't hold for. */
export function CallPrivacySheet({ privacy, save, take, onClose }: Props) {
  // A video rule less strict than `audio` is disabled among the choices below. Pressing the rule
  // that already holds saves nothing.
  const { audio, video } = callRules(privacy)
  // Null while no picker is open.
  const [adding, setAdding] = useState<Mode | null>(null)
  // Adds, moves and removes: `mode` is the list where the person should end up, null for neither.
  // While one request runs, the remove buttons of both lists are disabled.
  const [except, excepting] = useAction(async (user: User, mode: Mode | null) => {
    // The server comes first: if it refuses, the lists stay as they were and the picker stays
    // open.
    await api(`/api/privacy/exceptions/${user.id}`, { method: "PUT", body: { mode } })
    // Builds on `old`, not on the `privacy` of the render that began the request, which may be out
    // of date when the reply comes.
    take((old) => {
      const lists = { always: old.always ?? [], never: old.never ?? [] }
      // Taken out of both lists before being put into one, so nobody stands in both or twice in
      // the same one. With 3, 7 always allowed and 5 never, moving 7 to "never" gives 3 and 7, 5.
      for (const name of ["always", "never"] as const) lists[name] = lists[name].filter(({ id }) => id !== user.id)
      if (mode) lists[mode] = [user, ...lists[mode]]
      return { ...old, ...lists }
    })
    setAdding(null)
  })
  // Undefined when `adding` is null, which keeps the search picker from being rendered.
  const picker = LISTS.find(({ mode }) => mode === adding)
  return (
    <Sheet open tall title="Кто может мне звонить" onClose={onClose}>
      <div className="list">
        <Row icon="phone" title="Звонки">
          <div className={css.choices}>
            <Segments
              label="Звонки"
              choices={CALL_RULES}
              value={audio}
              onChange={(rule) => rule !== audio && void save(audioChange(privacy, rule))}
            />
          </div>
        </Row>
        <Row icon="video" title="Видеозвонки" sub="Не свободнее, чем обычные звонки">
          <div className={css.choices}>
            <Segments
              label="Видеозвонки"
              choices={CALL_RULES.map((rule) => ({ ...rule, disabled: strictness(rule.key) < strictness(audio) }))}
              value={video}
              onChange={(rule) => rule !== video && void save({ calls_video: rule })}
            />
          </div>
        </Row>
      </div>
      <p className="hint">
        Контакты — те, кого вы сами добавили: карточка собеседника → «В контакты». Звонки всегда идут через сервер
        Vellomirk — ваш IP-адрес собеседнику не виден.
      </p>
      {LISTS.map(({ mode, title }) => {
        // The reply may lack a list; it then counts as empty, and only the row for adding is
        // shown.
        const people = privacy[mode] ?? []
        return (
          <Fragment key={mode}>
            <h2 className="section-h">
              {title} {people.length > 0 && <span className="chip">{people.length}</span>}
            </h2>
            <div className="list">
              {people.map((user) => (
                <Row
                  key={user.id}
                  left={<Avatar user={user} size={30} />}
                  title={peerName(user)}
                  sub={`@${user.username}`}
                  right={
                    <IconBtn
                      name="close"
                      size={18}
                      title="Убрать"
                      disabled={excepting}
                      onClick={() => void except(user, null)}
                    />
                  }
                />
              ))}
              <Row icon="plus" title="Добавить" onClick={() => setAdding(mode)} />
            </div>
          </Fragment>
        )
      })}
      <p className="hint">
        Кому нельзя, тот увидит, что вы не принимаете звонки, и сможет отправить запрос — вы разрешите или отклоните его
        прямо в чате. Звонок до вас при этом не доходит. Чёрный список сильнее этих настроек.
      </p>
      {picker && (
        <UserSearchPicker
          title={picker.picker}
          onPick={(user) => void except(user, picker.mode)}
          onClose={() => setAdding(null)}
        />
      )}
    </Sheet>
  )
}
