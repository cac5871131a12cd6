import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { callKit, setCallKit } from "@/core/notifications/callkit.ts"
import { Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { isNoiseSuppressionOn, setNoiseSuppression } from "../shared/noise-suppression.ts"

/** Calls on the iPhone's own call screen. */
export function CallKitRow() {
  const toast = useToast()
  const [on, setOn] = useState<boolean | null>(null)
  useEffect(() => {
    let wanted = true
    const show = (enabled = false) => wanted && setOn(enabled)
    callKit?.state().then(
      ({ enabled }) => show(enabled),
      () => show(),
    )
    return () => {
      wanted = false
    }
  }, [])
  const [change, busy] = useAction(async (next: boolean) => {
    setOn(next)
    try {
      if ((await setCallKit(next)) !== next) throw new Error("Не получилось")
    } catch (error) {
      setOn(!next)
      throw error
    }
    toast(
      next ? "Готово: входящий звонок будет звонить и на заблокированном экране" : "Звонки снова приходят уведомлением",
      "success",
    )
  })
  return (
    <Row
      icon="phone"
      title={
        <>
          Звонки на экране блокировки <span className="chip">бета</span>
        </>
      }
      sub="Входящий звонит как обычный телефонный — даже когда iPhone заблокирован. «Ответить» откроет звонок в приложении"
      right={on !== null && <Toggle checked={on} disabled={busy} onChange={(next) => void change(next)} />}
    />
  )
}

export function NoiseSuppressionRow() {
  const [on, setOn] = useState(isNoiseSuppressionOn)
  return (
    <Row
      icon="mic"
      title="Шумоподавление в звонках"
      sub={
        on
          ? "Включено: шум вокруг (вентилятор, улица, клавиатура) убирается на устройстве. Действует со следующего звонка"
          : "Выключено: собеседник слышит всё вокруг вас"
      }
      right={
        <Toggle
          checked={on}
          onChange={(next) => {
            setNoiseSuppression(next)
            setOn(next)
          }}
        />
      }
    />
  )
}
