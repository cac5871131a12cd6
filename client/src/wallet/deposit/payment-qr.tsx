import encodeQr from "qr"
import { useMemo } from "react"
import css from "./deposit.module.css"

interface PaymentQrProps {
  link: string
  /** px */
  size: number
  alt: string
}

/** A payment's link for the camera of a phone. Nothing when it doesn't fit: the button beside it opens it too. */
export function PaymentQr({ link, size, alt }: PaymentQrProps) {
  const picture = useMemo(() => {
    try {
      return `data:image/svg+xml,${encodeURIComponent(encodeQr(link, "svg", { border: 1 }))}`
    } catch {
      return null
    }
  }, [link])
  return picture && <img className={css.qr} src={picture} width={size} height={size} alt={alt} />
}
