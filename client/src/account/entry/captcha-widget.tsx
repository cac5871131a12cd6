import { useEffect, useEffectEvent, useRef } from "react"
import { sleep } from "@/core/base/async.ts"
import { CAPTCHA_SCRIPT, CAPTCHA_SITE_KEY } from "@/core/base/config.ts"
import css from "./auth.module.css"

interface CaptchaService {
  render(place: HTMLElement, options: Record<string, unknown>): string
  remove(id: string): void
}
declare global {
  interface Window {
    turnstile?: CaptchaService
  }
}

const RETRY_MS = 3000

let loading: Promise<void> | undefined

/** Loads the script once for the whole page; after a failure it can be tried again. */
function loadCaptcha(): Promise<void> {
  if (window.turnstile) return Promise.resolve()
  loading ??= new Promise((resolve, reject) => {
    const script = Object.assign(document.createElement("script"), { src: CAPTCHA_SCRIPT, async: true, defer: true })
    script.onload = () => resolve()
    script.onerror = () => {
      loading = undefined
      script.remove()
      reject(new Error("turnstile script"))
    }
    document.head.append(script)
  })
  return loading
}

/**
 * `onToken` gets an empty text when the token has run out, or went with the widget: the next one starts unticked. A used
 * token needs a widget with another `key`.
 */
export function CaptchaWidget({ onToken }: { onToken: (token: string) => void }) {
  const place = useRef<HTMLDivElement>(null)
  const tell = useEffectEvent(onToken)

  useEffect(() => {
    let id: string | undefined
    let gone = false
    const clear = () => tell("")
    const show = async () => {
      // Without the widget the form can't be sent, and nothing on the page would ask for it again.
      while (
        !gone &&
        !(await loadCaptcha().then(
          () => true,
          () => false,
        ))
      )
        await sleep(RETRY_MS)
      if (gone || !place.current) return
      id = window.turnstile?.render(place.current, {
        sitekey: CAPTCHA_SITE_KEY,
        callback: (token: string) => tell(token),
        "expired-callback": clear,
        "error-callback": clear,
        theme: document.documentElement.dataset.theme === "light" ? "light" : "dark",
        appearance: "always",
      })
    }
    void show()
    return () => {
      gone = true
      clear()
      try {
        if (id !== undefined) window.turnstile?.remove(id)
      } catch {}
    }
  }, [])

  return <div ref={place} className={css.captcha} />
}
