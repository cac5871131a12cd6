import { Empty } from "@/core/ui/kit.ts"

/** In the app's place, which must not open without its lock. Names no app: the lock may disguise it. */
export function NoStorage() {
  return (
    <Empty
      icon="warn"
      title="Данные не открываются"
      text="Браузер не даёт их прочитать. Так бывает в приватном окне, когда на диске нет места или когда данные заняты другой вкладкой."
    >
      <button type="button" className="btn primary" onClick={() => location.reload()}>
        Перезагрузить
      </button>
    </Empty>
  )
}
