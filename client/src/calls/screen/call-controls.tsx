/*
 * Draws the controls of a call. CallButton is the base for SpeakerButton and for the picker when
 * it isn't a menu row, and CallPad lays out the buttons it is given. The "more" menu and the voice
 * mask picker open in the same Popup, which closes on a press beside it or through useDismiss. The
 * state of the call comes in through props and changes go out through callbacks; kept here are
 * just the open picker and the "always" tick.
 */
import { type CSSProperties, type ReactNode, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Beside } from "@/core/ui/backdrop.tsx"
import { cls } from "@/core/ui/cls.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { useToast } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import type { AudioRoute } from "../media/native-audio.ts"
import {
  canMaskVoice,
  getVoiceMaskPref,
  type MaskKind,
  saveVoiceMaskPref,
  VOICE_MASKS,
  voiceMaskLabel,
} from "../shared/voice-mask.ts"
import css from "./controls.module.css"

interface CallButtonProps {
  label: string
  icon: IconName
  iconSize?: number
  iconStyle?: CSSProperties
  title?: string
  disabled?: boolean
  /** Looks switched on. */
  on?: boolean
  /** For a name that stays the same: one that changes says it already. */
  pressed?: boolean
  look?: "hang" | "accept"
  onClick?: () => void
}

export function CallButton({
  label,
  icon,
  iconSize = 24,
  iconStyle,
  title,
  disabled,
  on,
  pressed,
  look,
  onClick,
}: CallButtonProps) {
  // A title takes the place of the label for screen readers, so a short visible word can go with a
  // fuller sentence.
  return (
    <button
      type="button"
      className={cls(css.button, on && css.on, look && css[look])}
      title={title}
      aria-label={title ?? label}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={onClick}
    >
      <i>
        <Icon name={icon} size={iconSize} style={iconStyle} />
      </i>
      <span>{label}</span>
    </button>
  )
}

/** The phone, put down. */
export const HANG_UP = { icon: "phone", iconSize: 28, iconStyle: { transform: "rotate(135deg)" } } as const

export function CallPad({ children, menu }: { children: ReactNode; menu?: ReactNode }) {
  return (
    <div className={css.pad}>
      {menu}
      <div className={css.row}>{children}</div>
    </div>
  )
}

export function SpeakerButton({ call, onToggle }: { call: AudioRoute; onToggle?: () => void }) {
  const { speaker, wired, bluetooth } = call
  // The order decides the name: the loudspeaker wins over a headset, and Bluetooth over a wired
  // one. With speaker false and both headsets true the button reads "Bluetooth". With no headset
  // it keeps the loudspeaker's name, and the look of the button tells whether it is on.
  const [label, icon]: [string, IconName] = speaker
    ? ["Динамик", "volume"]
    : bluetooth
      ? ["Bluetooth", "bluetooth"]
      : wired
        ? ["Наушники", "headphones"]
        : ["Динамик", "volume"]
  // While speaker is undefined, or without a handler, the button is visible but can't be pressed.
  return (
    <CallButton
      label={label}
      icon={icon}
      on={speaker === true}
      title={speaker ? "Громкая связь включена — нажмите, чтобы слушать у уха" : "Включить громкую связь"}
      disabled={speaker === undefined || !onToggle}
      onClick={onToggle}
    />
  )
}

interface PopupProps {
  label: string
  onClose: () => void
  children: ReactNode
}

function Popup({ label, onClose, children }: PopupProps) {
  // Worked out once on mounting, so that useDismiss gets the same level at each render.
  const [level] = useState(() => levelAbove(LEVELS.overCall))
  useDismiss(level, onClose)
  return (
    <>
      <Beside className={css.backdrop} onPress={onClose} />
      <div className={cls("floating", css.popup)} role="dialog" aria-label={label}>
        {children}
      </div>
    </>
  )
}

export interface MenuItem {
  /**
   * Also the React key, so it must differ between the items of one menu.
   */
  key: string
  icon: IconName
  label: string
  onClick: () => void
}

export function CallMoreMenu({ items, extra, onClose }: { items: MenuItem[]; extra?: ReactNode; onClose: () => void }) {
  return (
    <Popup label="Ещё" onClose={onClose}>
      {items.map(({ key, icon, label, onClick }) => (
        <button
          key={key}
          type="button"
          className={css.item}
          onClick={() => {
            // Closing goes first, so the action has the last word on any state that both of them
            // set.
            onClose()
            onClick()
          }}
        >
          <Icon name={icon} size={20} />
          {label}
        </button>
      ))}
      {extra}
    </Popup>
  )
}

interface PickerProps {
  /**
   * Null and undefined both stand for the ordinary voice.
   */
  value: MaskKind | null | undefined
  onSet?: (kind: MaskKind | null) => Promise<unknown>
  /** As a row of the menu. */
  row?: boolean
  /**
   * Called after a choice, even of the mask already on, and without waiting for onSet to finish.
   */
  onPicked?: () => void
}

/**
 * Lets a caller know beforehand whether the picker will render anything.
 */
export const canPickMask = (onSet: unknown) => onSet !== undefined && canMaskVoice()

export function VoiceMaskPicker({ value = null, onSet, row, onPicked }: PickerProps) {
  const toast = useToast()
  const [open, setOpen] = useState(false)
  const [always, setAlways] = useState(() => getVoiceMaskPref().always)
  // The toast waits for onSet, so a rejected change is not announced as done.
  const [choose, busy] = useAction(async (kind: MaskKind | null) => {
    await onSet?.(kind)
    toast(kind ? `Голос изменён: ${voiceMaskLabel(kind).toLowerCase()}` : "Ваш обычный голос")
  })
  // Must stay below the hooks: React needs the same hooks in each render, also when there is
  // nothing to show.
  if (!canPickMask(onSet)) return null
  const label = value ? voiceMaskLabel(value) : ""
  const pick = (kind: MaskKind | null) => {
    setOpen(false)
    // Choosing what is already on just closes the popup, with no call to onSet and no toast.
    if (kind !== value) void choose(kind)
    onPicked?.()
  }
  // The text serves as the key, because the ordinary voice has null for its kind. Two masks with
  // one label would clash.
  const option = (kind: MaskKind | null, text: string) => (
    <button key={text} type="button" aria-pressed={value === kind} className={css.item} onClick={() => pick(kind)}>
      <span className={css.grow}>{text}</span>
      {value === kind && <Icon name="check" size={18} />}
    </button>
  )
  return (
    <>
      {row ? (
        <button
          type="button"
          className={cls(css.item, value && css.chosen)}
          disabled={busy}
          onClick={() => setOpen(true)}
        >
          <Icon name="mask" size={20} />
          {value ? `Маска голоса: ${label.toLowerCase()}` : "Маска голоса"}
        </button>
      ) : (
        <CallButton
          label={label || "Голос"}
          icon="mask"
          title="Маска голоса"
          on={value !== null}
          pressed={value !== null}
          disabled={busy}
          onClick={() => setOpen(true)}
        />
      )}
      {open && (
        <Popup label="Маска голоса" onClose={() => setOpen(false)}>
          <h3 className={css.heading}>Маска голоса</h3>
          {option(null, "Обычный")}
          {VOICE_MASKS.map((mask) => option(mask.id, mask.label))}
          <label className={css.always}>
            <input
              type="checkbox"
              checked={always}
              onChange={({ target }) => {
                // Saves the preference for later and moves the tick; the mask of the present call
                // is left as it is.
                setAlways(target.checked)
                saveVoiceMaskPref({ always: target.checked })
              }}
            />
            Включать сразу в каждом звонке
          </label>
          <p className={css.note}>Собеседник слышит изменённый голос, ваш настоящий не уходит.</p>
        </Popup>
      )}
    </>
  )
}
