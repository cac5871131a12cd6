import { IOS_STORE_URL } from "@/core/base/config.ts"
import { Icon } from "@/core/ui/kit.ts"
import { onAndroid, onIphone, useApkAvailable } from "../shared/downloads.ts"
import css from "./auth.module.css"

/** Only where this device is offered a phone's app. Until that is known, the link keeps its place. */
export function GetAppLink({ disabled, onClick }: { disabled: boolean; onClick: () => void }) {
  const apk = useApkAvailable()
  const inStore = IOS_STORE_URL !== "" && !onAndroid
  if (!inStore && (onIphone || apk === false)) return null
  return (
    <button
      type="button"
      className={css.link}
      style={inStore || apk ? undefined : { visibility: "hidden" }}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon name="download" size={12} /> Скачать приложение для Android / iPhone
    </button>
  )
}
