/*
 * A checkbox without state of its own: the caller passes in checked and gets each change back
 * through onChange as a boolean.
 */
import css from "./entry/auth.module.css"

export function TrustDeviceBox({ checked, onChange }: { checked: boolean; onChange: (on: boolean) => void }) {
  return (
    <label className={css.check}>
      <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
      <span>
        Это моё устройство — сделать доверенным. Дальше вход с него только по паролю, без подтверждения и без кода.
        Убрать — «Настройки» → «Устройства».
      </span>
    </label>
  )
}
