import { useAction } from "@/core/hooks/use-action.ts"
import { Icon, Sheet, useToast } from "@/core/ui/kit.ts"
import { clearDuressPin, disableLock, type PinResult, selfDestruct, setDuressPin, setPin } from "@/core/vault/lock.ts"
import { type LockConfig, saveLockConfig } from "@/core/vault/lock-config.ts"
import { LockScreen, pinLengthOf } from "../shared/pin/lock-screen.tsx"
import { PinSetup } from "./pin-setup.tsx"
import css from "./pin-sheets.module.css"
import type { LockSettings } from "./use-lock-settings.ts"

/** What a PIN is being typed for. The last three change something that only who knows the current one may change. */
export type PinFlow =
  | { kind: "pin" | "duress" | "verify-disable" | "verify-duress" }
  | { kind: "verify-disguise"; disguise: LockConfig["disguise"] }

interface Props extends LockSettings {
  flow: PinFlow
  onClose: () => void
}

export function PinSheet(props: Props) {
  const { flow, onClose } = props
  if (flow.kind === "duress") return <DuressSheet {...props} />
  if (flow.kind !== "pin") return <CheckSheet {...props} />
  return (
    <Sheet open onClose={onClose} title="Новый PIN-код">
      <NewPin {...props} />
    </Sheet>
  )
}

function NewPin({ reloadLock, onClose }: Props) {
  const toast = useToast()
  const onDone = async (pin: string) => {
    await setPin(pin)
    await reloadLock()
    onClose()
    toast("PIN включён", "success")
  }
  return <PinSetup onDone={onDone} onCancel={onClose} />
}

function DuressSheet({ config, reloadLock, onClose }: Props) {
  const toast = useToast()
  const [save] = useAction(async (pin: string) => {
    await setDuressPin(pin)
    await reloadLock()
    onClose()
    const biometrics = config.biometrics ? ". Биометрия выключена: вход теперь только по коду" : ""
    toast(`Тревожный PIN включён${biometrics}`, "success")
  })
  return (
    <Sheet open onClose={onClose} title="Тревожный PIN">
      <div className={`notice ${css.warning}`}>
        <Icon name="warn" size={20} />
        <p>
          Ввод этого PIN на экране блокировки (или в калькуляторе/заметках) мгновенно и без предупреждения стирает все
          данные на устройстве и удаляет аккаунт на сервере. Восстановить ничего нельзя. Биометрия при этом выключается:
          вход только по коду, чтобы тревожный PIN всегда можно было ввести.
        </p>
      </div>
      <PinSetup title="Придумайте тревожный PIN" length={pinLengthOf(config)} onDone={save} onCancel={onClose} />
    </Sheet>
  )
}

function CheckSheet({ flow, config, reloadLock, onClose }: Props) {
  const toast = useToast()
  const [finish] = useAction(async (result: Exclude<PinResult, "bad">) => {
    if (result === "duress") {
      await selfDestruct()
      location.reload()
      return
    }
    if (flow.kind === "verify-disguise") {
      await saveLockConfig({ disguise: flow.disguise })
      const off = flow.disguise === "none"
      toast(off ? "Маскировка выключена" : "Маскировка включена. Она применится при следующем запуске", "success")
    } else if (flow.kind === "verify-duress") {
      await clearDuressPin()
      toast("Тревожный PIN выключен")
    } else {
      await disableLock()
      toast("PIN выключен")
    }
    await reloadLock()
    onClose()
  })
  return (
    <Sheet open onClose={onClose} title="Подтвердите PIN">
      <LockScreen compact config={config} title="Введите текущий PIN" onResult={finish} onCancel={onClose} />
    </Sheet>
  )
}
