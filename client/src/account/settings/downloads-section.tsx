/*
 * Lists the downloads for Windows, Android and iPhone, each only if there is something to get. The
 * first two depend on an availability check of their download path, the last on a configured store
 * address. With none of them the section disappears, heading included.
 */
import { IOS_STORE_URL } from "@/core/base/config.ts"
import { isDesktop } from "@/core/base/platform.ts"
import { Icon, Row } from "@/core/ui/kit.ts"
import {
  APK_DOWNLOAD_PATH,
  downloadAndroidApk,
  downloadWindowsApp,
  useAvailable,
  WINDOWS_DOWNLOAD_PATH,
} from "../shared/downloads.ts"

/** The app for the person's other devices, as far as it is published. */
export function DownloadsSection() {
  // The hook stands before `!isDesktop` so that it runs on every render; with the order reversed,
  // && would skip it on desktop. The desktop app doesn't offer itself.
  const windows = useAvailable(WINDOWS_DOWNLOAD_PATH) && !isDesktop
  const android = useAvailable(APK_DOWNLOAD_PATH)
  // This return must stay below both hooks, since their number may not change between renders.
  if (!windows && !android && !IOS_STORE_URL) return null
  const right = <Icon name="download" size={18} />
  return (
    <>
      <h2 className="section-h">На других устройствах</h2>
      <div className="list">
        {windows && (
          <Row
            icon="windows"
            title="Скачать для Windows"
            sub="Windows 10 и 11 · обновляется само"
            right={right}
            onClick={() => void downloadWindowsApp()}
          />
        )}
        {android && (
          <Row
            icon="android"
            title="Скачать для Android"
            sub="APK · установка напрямую"
            right={right}
            onClick={() => void downloadAndroidApk()}
          />
        )}
        {IOS_STORE_URL && (
          <Row
            icon="apple"
            title="Скачать для iPhone"
            sub="App Store · бесплатно"
            right={right}
            onClick={() => window.open(IOS_STORE_URL, "_blank", "noopener")}
          />
        )}
      </div>
    </>
  )
}
