import { APP_SCHEME } from "@/core/base/config.ts"
import { checkDigits } from "@/core/base/crypto.ts"
import { fmtLoginCode, type QrLogin } from "@/core/links/qr-login.ts"
import { Icon } from "@/core/ui/kit.ts"

/** For a phone's browser that has opened a computer's QR code: the app is where the person is signed in. */
export function OpenInAppCard({ code, pub }: QrLogin) {
  return (
    <section className="card">
      <h2>
        <Icon name="monitor" size={14} /> Вход на компьютере
      </h2>
      <p>
        Откройте ссылку в приложении Vellomirk, где вы уже вошли, и подтвердите вход. Код: <b>{fmtLoginCode(code)}</b>,
        цифры проверки: <b>{checkDigits(pub)}</b>.
      </p>
      <a
        className="btn primary block"
        href={`${APP_SCHEME}://qr?c=${encodeURIComponent(code)}&k=${encodeURIComponent(pub)}`}
      >
        Открыть в приложении
      </a>
    </section>
  )
}
