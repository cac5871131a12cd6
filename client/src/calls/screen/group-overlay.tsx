import type { User } from "@contract/user.ts"
import { type ReactNode, useEffect, useState } from "react"
import { useStore } from "zustand"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Icon, Layer } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import type { GroupCallEngine } from "../group/group-engine.ts"
import { nameOf } from "../group/group-state.ts"
import css from "./call.module.css"
import { CallButton } from "./call-controls.tsx"
import { CallRoom, Frame, PillButtons, Safe, useCallWindow } from "./call-frame.tsx"
import group from "./group.module.css"
import type { FullProps, GroupOverlayProps, Tile, ViewProps } from "./group-view.ts"
import { joinNames } from "./join-names.ts"
import { ParticipantTile, Voice } from "./participant-tile.tsx"
import { TalkTop, useProblem, useTalkPad } from "./talk-pad.tsx"
import { isMirrored, liveVideo, useHiddenButtons } from "./video.ts"
import { VoiceRoom } from "./voice-room.tsx"

const MOST_PEOPLE = 8

/** Everybody else: first as the server lists them, then whoever it doesn't list yet. */
function useTiles(gc: GroupCallEngine, me: User) {
  const { call, peers, rooms } = useStore(gc)
  const room = call ? rooms[call.chat_id] : undefined
  const listed = (room?.participants ?? []).filter(({ id }) => id !== me.id)
  const tiles: Tile[] = listed.map((user) => ({ user, ...peers[user.id] }))
  for (const peer of Object.values(peers)) {
    if (!listed.some(({ id }) => id === peer.user.id)) tiles.push(peer)
  }
  const ringing = (room?.ringing ?? []).filter(({ id }) => id !== me.id && !tiles.some(({ user }) => user.id === id))
  return { room, tiles, ringing }
}

export function GroupCallOverlay(props: GroupOverlayProps) {
  const { gc, me } = props
  const { call } = useStore(gc)
  const { room, tiles, ringing } = useTiles(gc, me)
  const { level, clock, minimised, setMinimised } = useCallWindow(call)
  const isActive = call?.status === "active"
  if (!call) return null

  const isPill = minimised && isActive && !call.pip
  const video = call.call_type === "video" || tiles.some(({ stream }) => liveVideo(stream))
  const names = joinNames(tiles.map(({ user }) => user))
  const title = call.adhoc
    ? room?.title || names || (room?.link ? "Звонок по ссылке" : "Звонок")
    : call.chat_name || "Групповой звонок"
  // Going back while it connects must not make it small later on.
  const onMinimise = () => setMinimised(isActive)
  const shared = { ...props, call, tiles, ringing, title, clock, video, isActive, hands: room?.hands ?? [] }

  let content: ReactNode
  if (call.status === "ringing-in") content = <Incoming {...shared} inside={room?.participants ?? []} />
  else if (call.pip || isPill) content = <SmallView {...shared} pip={call.pip === true} />
  else if (call.voice) content = <VoiceRoom {...shared} onMinimise={onMinimise} />
  else content = <Talk {...shared} onMinimise={onMinimise} />
  return (
    <Layer overLock>
      {/* Outside all views: a picture that comes or goes must not interrupt what is said. */}
      {tiles
        .flatMap(({ stream }) => stream?.getAudioTracks() ?? [])
        .map((track) => (
          <Voice key={track.id} track={track} />
        ))}
      <Frame isPill={isPill} pip={call.pip} level={level} onRestore={() => setMinimised(false)}>
        {content}
      </Frame>
    </Layer>
  )
}

function Incoming({ gc, me, call, video, inside, title, onJoin }: ViewProps & { inside: User[] }) {
  const { adhoc, from_user: caller } = call
  const kind = video ? "видеозвонок" : "звонок"
  const others = inside.filter(({ id }) => id !== me.id && id !== caller?.id)
  return (
    <CallRoom label={`Входящий ${kind}`}>
      <div className={css.who}>
        <div className={cls(css.face, css.calling)}>
          <Avatar user={caller ?? { display_name: title }} size={168} />
        </div>
        <h2>{adhoc ? nameOf(caller, "Вас") : call.chat_name}</h2>
        <Safe />
        <p className={cls(css.status, group.invitation)}>
          <Icon name="users" size={16} />
          {adhoc ? `приглашает вас в ${kind}` : `${nameOf(caller, "Вас")} начал(а) групповой ${kind}`}
        </p>
        {adhoc && others.length > 0 && <p>В звонке: {joinNames(others)}</p>}
      </div>
      <div ref={unasked} className={css.answer}>
        <CallButton label="Отклонить" look="hang" icon="close" iconSize={28} onClick={() => gc.decline()} />
        <CallButton
          label={adhoc ? "Принять" : "Войти"}
          title="Присоединиться"
          look="accept"
          icon={video ? "video" : "phone"}
          iconSize={28}
          onClick={onJoin}
        />
      </div>
    </CallRoom>
  )
}

function SmallView({ gc, call, tiles, title, clock, video, pip }: ViewProps & { pip: boolean }) {
  const seen = video ? tiles.find(({ stream }) => liveVideo(stream)) : undefined
  const other = tiles.length === 1 ? tiles[0]!.user : undefined
  const people = tiles.length + 1
  const picture = seen && (
    <ParticipantTile
      className={pip ? group.whole : group.thumb}
      stream={seen.stream ?? null}
      user={seen.user}
      picture={seen.picture}
      label={pip ? nameOf(seen.user, "") : undefined}
      avatarSize={28}
      video
    />
  )
  if (pip) {
    return (
      <>
        {picture}
        <div className={css.pipLine}>
          {!seen && (
            <>
              <Avatar user={other ?? { display_name: title }} size={56} />
              <b>{other ? nameOf(other) : title}</b>
            </>
          )}
          <span>
            {people} · {clock}
          </span>
        </div>
      </>
    )
  }
  return (
    <>
      {picture ?? <Icon name="users" size={22} />}
      <span className={css.pillText}>
        <b>{seen || !other ? title : nameOf(other)}</b>
        <span>
          {people}
          {!seen && " в звонке"} · {clock}
        </span>
      </span>
      <PillButtons muted={call.muted} hangUp="Выйти" onToggleMute={gc.toggleMute} onHangup={gc.leave} />
    </>
  )
}

function usePad(props: FullProps, tell: (text: string) => void) {
  const { gc, call, tiles, ringing, video, isActive, locked } = props
  const { localStream } = useStore(gc)
  const hasRoom = call.adhoc && isActive && tiles.length + 1 + ringing.length < MOST_PEOPLE
  const onAdd = locked || !hasRoom ? undefined : props.onAdd
  const hasCamera = localStream?.getVideoTracks().some(({ readyState }) => readyState === "live") === true
  const isVideoCall = call.call_type === "video"
  return useTalkPad({
    call,
    actions: gc,
    localStream,
    isActive,
    camera: {
      isOn: isVideoCall && !call.camOff,
      isShownOff: video && call.camOff,
      isSlow: true,
      canFlip: video && hasCamera,
      disabled: !isActive,
    },
    onAdd,
    items: onAdd ? [{ key: "add", icon: "contact", label: "Добавить в звонок", onClick: onAdd }] : [],
    leave: { label: "Выйти", onClick: gc.leave },
    tell,
  })
}

/** Two people, or a grid of more. */
function Talk(props: FullProps) {
  const { gc, me, call, tiles, ringing, title, clock, video, isActive, locked, onMinimise } = props
  const { localStream } = useStore(gc)
  const [problem, tell] = useProblem(locked)
  const { pad, add, moreOpen } = usePad(props, tell)
  const [swapped, setSwapped] = useState(false)
  const other = tiles.length === 1 ? tiles[0] : undefined
  const isDuo = other !== undefined
  useEffect(() => {
    if (!isDuo) setSwapped(false)
  }, [isDuo])
  const [hidden, toggleUi] = useHiddenButtons(video && isActive && !moreOpen)
  const calling = ringing.length > 0 ? ` · вызов: ${joinNames(ringing)}` : ""
  const people = tiles.length + 1
  const top = <TalkTop onMinimise={isActive ? onMinimise : undefined}>{add}</TalkTop>

  const mine = (more: Partial<Parameters<typeof ParticipantTile>[0]>) => (
    <ParticipantTile
      key="me"
      stream={localStream}
      user={me}
      mirror={isMirrored(localStream)}
      video={call.call_type === "video" && !call.camOff}
      {...more}
    />
  )
  const theirs = (tile: Tile, more: Partial<Parameters<typeof ParticipantTile>[0]>) => (
    <ParticipantTile
      key={tile.user.id}
      stream={tile.stream ?? null}
      user={tile.user}
      picture={tile.picture}
      reconnecting={tile.reconnecting}
      connecting={!tile.stream && isActive}
      video={video}
      {...more}
    />
  )

  if (other) {
    const sharing = call.screen ? "Вы показываете экран · " : other.screen ? "Показывает экран · " : ""
    const where = !call.adhoc && call.chat_name && (
      <>
        <span className={group.where}>{call.chat_name}</span>
        {"\u00a0· "}
      </>
    )
    const status = !isActive ? (
      "Подключение…"
    ) : other.reconnecting ? (
      "Переподключение…"
    ) : other.stream ? (
      <>
        {sharing}
        {where}
        {clock}
        {calling}
      </>
    ) : (
      "Подключаем…"
    )
    const line = (
      <p className={css.status} role="status">
        {problem || status}
      </p>
    )
    if (!video) {
      return (
        <CallRoom label={`Звонок: ${nameOf(other.user)}`} onBack={onMinimise}>
          {top}
          <div className={css.who}>
            <div className={css.face}>
              <Avatar user={other.user} size={168} />
            </div>
            <h2>{nameOf(other.user)}</h2>
            <Safe />
            {line}
          </div>
          {pad}
        </CallRoom>
      )
    }
    const [large, small] = [cls(group.whole), group.corner]
    return (
      <>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: any key brings the buttons back */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
        <div className={css.stage} onClick={toggleUi}>
          {theirs(other, {
            className: cls(swapped ? small : large, other.screen && group.screen),
            avatarSize: swapped ? 44 : 150,
            onClick: swapped ? () => setSwapped(false) : undefined,
          })}
          {mine({
            className: swapped ? large : small,
            avatarSize: swapped ? 150 : 44,
            onClick: swapped ? undefined : () => setSwapped(true),
          })}
        </div>
        <CallRoom
          label={`Звонок: ${nameOf(other.user)}`}
          className={cls(css.overPicture, hidden && css.uiHidden)}
          onBack={onMinimise}
        >
          {top}
          <div className={css.who}>
            <h2>{nameOf(other.user)}</h2>
            {line}
          </div>
          {isActive && <p className={css.hint}>Нажмите на маленькое окно, чтобы поменять местами</p>}
          <footer className={css.bottom}>{pad}</footer>
        </CallRoom>
      </>
    )
  }

  const screens = tiles.filter(({ screen }) => screen)
  return (
    <CallRoom label={title} className={cls(hidden && group.bare)} onBack={onMinimise}>
      {top}
      <div className={group.head}>
        <b>{title}</b>
        <span role="status">
          {problem ||
            (isActive ? (
              <>
                {call.screen && "Вы показываете экран · "}
                {people} в звонке · {clock}
                {calling}
              </>
            ) : (
              "Подключение…"
            ))}
        </span>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: any key brings the buttons back */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div
        className={cls(group.grid, screens.length > 0 && group.withScreen)}
        data-people={Math.min(9, people)}
        onClick={toggleUi}
      >
        {screens.map((tile) =>
          theirs(tile, { className: group.screen, label: nameOf(tile.user), note: "экран", video: true }),
        )}
        {mine({ label: "Вы" })}
        {tiles.filter(({ screen }) => !screen).map((tile) => theirs(tile, { label: nameOf(tile.user) }))}
      </div>
      <footer className={group.foot}>{pad}</footer>
    </CallRoom>
  )
}
