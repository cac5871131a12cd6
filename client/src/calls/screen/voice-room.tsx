/*
 * Draws the screen of a group voice chat from props alone: the status line, the raised hands, a
 * button for each person, the call pad and an administrator's sheet. Calls go out through `gc`,
 * and what they change comes back as new `call`, `tiles` and `hands`. The screen's own state is
 * the problem text and the person chosen for moderation. Pressing a person sets `chosen`, which
 * opens the sheet, and a row there hands that person to `act`.
 */
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Avatar, Icon, Row, Sheet } from "@/core/ui/kit.ts"
import { nameOf } from "../group/group-state.ts"
import { CallButton, CallPad, HANG_UP, SpeakerButton } from "./call-controls.tsx"
import { CallRoom } from "./call-frame.tsx"
import group from "./group.module.css"
import type { FullProps } from "./group-view.ts"
import { TalkTop, useProblem } from "./talk-pad.tsx"

/** Nobody is rung; hands go up, and administrators keep order. */
export function VoiceRoom(props: FullProps) {
  const { gc, me, call, tiles, hands, title, clock, isActive, canModerate, locked, onMinimise } = props
  const [problem, tell] = useProblem(locked)
  const [speaker] = useAction(gc.toggleSpeaker, tell)
  // Shares `tell` with the speaker action, so both have the one status line under the title to
  // report to.
  const [moderate] = useAction(gc.moderate, tell)
  const [chosen, setChosen] = useState<User | null>(null)
  // `tiles` holds the others only, as this person is drawn apart from `me`: three tiles make four
  // people.
  const people = tiles.length + 1
  const isUp = hands.includes(me.id)
  // `hands` carries bare ids, so the names are looked up among the tiles; the own id is not there
  // and is answered first.
  const handName = (id: number) => (id === me.id ? "Вы" : nameOf(tiles.find(({ user }) => user.id === id)?.user))
  // The sheet closes at once, without waiting for the answer. `user` still holds the choice after
  // the reset, and with nobody chosen no request is sent.
  const act = (action: "lower" | "mute") => {
    const user = chosen
    setChosen(null)
    if (user) void moderate(user.id, action)
  }
  // A function that is called, not a component: a component type made anew in each render would
  // make React mount every avatar again. The button works only for an administrator, on somebody
  // else, while the app isn't locked. The crossed-out microphone is drawn for this person alone,
  // from `call.muted`.
  const person = (user: User, name: string, reconnecting = false) => (
    <button
      key={user.id}
      type="button"
      className={group.person}
      disabled={!canModerate || user.id === me.id || locked}
      onClick={() => setChosen(user)}
    >
      <span className={group.face}>
        <Avatar user={user} size={64} />
        {hands.includes(user.id) && <i className={group.hand}>✋</i>}
        {user.id === me.id && call.muted && (
          <i className={group.quiet}>
            <Icon name="micOff" size={14} />
          </i>
        )}
      </span>
      <span>
        {name}
        {reconnecting && " · связь…"}
      </span>
    </button>
  )
  // In the status line a problem hides the clock, and the clock shows only in an active call.
  // Until then a hand can't be raised, but muting and leaving work already.
  return (
    <CallRoom label={title} onBack={onMinimise}>
      <TalkTop onMinimise={isActive ? onMinimise : undefined} />
      <div className={group.head}>
        <b>{title}</b>
        <span role="status">
          {problem ||
            (isActive ? (
              <>
                Голосовой чат · {people} · {clock}
              </>
            ) : (
              "Подключение…"
            ))}
        </span>
      </div>
      {hands.length > 0 && <p className={group.hands}>✋ Подняли руку: {hands.map(handName).join(", ")}</p>}
      <div className={group.people}>
        {person(me, "Вы")}
        {tiles.map(({ user, reconnecting }) => person(user, nameOf(user), reconnecting))}
      </div>
      {canModerate && (
        <p className={group.note}>
          Вы администратор: нажмите на участника, чтобы опустить ему руку или выключить микрофон
        </p>
      )}
      <CallPad>
        <SpeakerButton call={call} onToggle={() => void speaker()} />
        <CallButton
          label={call.muted ? "Микрофон выкл." : "Микрофон"}
          icon={call.muted ? "micOff" : "mic"}
          on={call.muted}
          title={call.muted ? "Включить микрофон" : "Выключить микрофон"}
          onClick={gc.toggleMute}
        />
        <CallButton
          label={isUp ? "Опустить руку" : "Поднять руку"}
          icon="hand"
          on={isUp}
          title={isUp ? "Опустить руку" : "Поднять руку — администратор увидит"}
          disabled={!isActive}
          onClick={() => gc.raiseHand(!isUp)}
        />
        <CallButton label="Выйти" look="hang" {...HANG_UP} onClick={gc.leave} />
      </CallPad>
      <Sheet
        open={chosen !== null}
        className="over-call"
        title={nameOf(chosen ?? undefined, "Участник")}
        onClose={() => setChosen(null)}
      >
        <div className="list">
          {chosen && hands.includes(chosen.id) && (
            <Row icon="check" title="Опустить руку" onClick={() => act("lower")} />
          )}
          <Row icon="micOff" title="Выключить микрофон" sub="Сможет включить снова сам" onClick={() => act("mute")} />
        </div>
      </Sheet>
    </CallRoom>
  )
}
