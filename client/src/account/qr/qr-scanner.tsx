import { decodeQR } from "qr/decode.js"
import { useEffect, useEffectEvent, useRef, useState } from "react"
import { parseQrLogin, type QrLogin } from "@/core/links/qr-login.ts"
import css from "./qr-scanner.module.css"

/** One that led to nothing is told again after this time: the connection may be back. */
const SAME_AGAIN_MS = 3000

/** The text of the QR code in the picture; null when there is none. */
function readQr(video: HTMLVideoElement, canvas: HTMLCanvasElement): string | null {
  const { videoWidth: width, videoHeight: height } = video
  if (!width || !height) return null
  Object.assign(canvas, { width, height })
  const context = canvas.getContext("2d", { willReadFrequently: true })
  context?.drawImage(video, 0, 0)
  try {
    return decodeQR(context!.getImageData(0, 0, width, height))
  } catch {
    return null
  }
}

interface Props {
  /** Null when there is no camera to scan with. */
  onCode: (login: QrLogin | null) => void
}

/** Scans until it is taken off the screen. */
export function QrScanner({ onCode }: Props) {
  const video = useRef<HTMLVideoElement>(null)
  const [hint, setHint] = useState("Наведите камеру на QR-код")
  const tell = useEffectEvent(onCode)

  useEffect(() => {
    const canvas = document.createElement("canvas")
    let camera: MediaStream | undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    let wanted = true
    let last = { text: "", at: 0 }

    const scan = () => {
      const text = video.current && readQr(video.current, canvas)
      if (text && (text !== last.text || Date.now() - last.at > SAME_AGAIN_MS)) {
        last = { text, at: Date.now() }
        const login = parseQrLogin(text)
        if (login) tell(login)
        else setHint("Это не код входа Vellomirk")
      }
      timer = setTimeout(scan, 250)
    }
    const stop = () => {
      for (const track of camera?.getTracks() ?? []) track.stop()
    }
    const start = async () => {
      const wish = { facingMode: "environment", width: { ideal: 1280 }, height: { ideal: 720 } }
      camera = await navigator.mediaDevices.getUserMedia({ video: wish })
      if (!wanted || !video.current) return stop()
      video.current.srcObject = camera
      await video.current.play()
      if (wanted) timer = setTimeout(scan, 300)
    }
    start().catch(() => wanted && tell(null))
    return () => {
      wanted = false
      clearTimeout(timer)
      stop()
    }
  }, [])

  return (
    <div className={css.scanner}>
      <video ref={video} playsInline muted />
      <p role="status">{hint}</p>
    </div>
  )
}
