/*
 * Shows the user's own contact as a card with a QR code, a link and ways to send an invitation.
 * Without a username there is no link to build, so a hint takes the card's place. One invitation
 * object supplies the code, the copied link, the shared text and the messenger targets, so they
 * all lead to the same address.
 */
import { useMemo } from "react"
import { APP_NAME } from "@/core/base/config.ts"
import { canShare, isNative, shareText } from "@/core/native/native.ts"
import { useApp } from "@/core/session/use-app.ts"
import { copyAndTell, LINK_NOT_COPIED } from "@/core/ui/copy-and-tell.ts"
import { Avatar, Icon, Sheet, useToast } from "@/core/ui/kit.ts"
import { encodeQr, qrSvgPath } from "@/core/ui/qr.ts"
import { invitationOf, inviteTargets } from "./invitation.ts"
import css from "./my-contact-sheet.module.css"

export function MyContactSheet({ onClose }: { onClose: () => void }) {
  const username = useApp((app) => app.user.username)
  return (
    <Sheet open onClose={onClose} title="Мой контакт">
      {username ? (
        <ContactCard />
      ) : (
        <p className="hint">Сначала задайте @имя в настройках — по нему вас найдут и откроют ссылку.</p>
      )}
    </Sheet>
  )
}

/**
 * Empty margin around the code, in modules; scanners need it to find the edges.
 */
const QUIET = 4

function QrOfLink({ link }: { link: string }) {
  // Encoding depends on the link alone, so other drawings reuse the result.
  const qr = useMemo(() => encodeQr(link), [link])
  // The margin counts on both sides: a code of 29 modules gives a view box of 37. The box is then
  // scaled to 196 pixels, whatever the length of the link.
  const side = qr.size + 2 * QUIET
  return (
    <svg
      className={css.qr}
      width={196}
      height={196}
      viewBox={`0 0 ${side} ${side}`}
      shapeRendering="crispEdges"
      role="img"
      aria-label="QR-код с вашим контактом"
    >
      <path d={qrSvgPath(qr, QUIET)} />
    </svg>
  )
}

function ContactCard() {
  const user = useApp((app) => app.user)
  const toast = useToast()
  const invitation = invitationOf(user)

  // All copying goes through here, so a failure gives the same message whether the link or the
  // whole invitation was being copied.
  const copy = (text: string, done: string) => copyAndTell(toast, text, done, LINK_NOT_COPIED)
  const copyLink = () => void copy(invitation.link, "Ссылка скопирована")
  const share = async () => {
    // False where sharing isn't available, and otherwise what shareText resolves to. Anything
    // falsy leads to copying, so the button still does something on a device without a share
    // dialog.
    const shared =
      canShare() && (await shareText({ title: `${user.display_name} в ${APP_NAME}`, text: invitation.whole }))
    if (!shared) await copy(invitation.whole, "Приглашение скопировано — вставьте его в любой мессенджер")
  }

  // The main button's icon and label ask canShare too, so they announce a copy where `share` would
  // go straight to copying. The SMS target depends on the user agent and on `isNative`, so the row
  // of targets differs between devices.
  return (
    <>
      <div className={`card ${css.card}`}>
        <Avatar user={user} size={64} />
        <h3 className={css.name}>{user.display_name}</h3>
        <span className={css.handle}>@{user.username}</span>
        <QrOfLink link={invitation.link} />
        <span className="hint">Рядом? Пусть наведёт камеру телефона на код.</span>
        <button type="button" className={css.link} onClick={copyLink}>
          {invitation.link}
        </button>
      </div>
      <button type="button" className={`btn primary block ${css.share}`} onClick={() => void share()}>
        <Icon name={canShare() ? "share" : "copy"} size={18} />
        {canShare() ? "Поделиться" : "Скопировать приглашение"}
      </button>
      <div className={css.targets}>
        {inviteTargets(invitation, navigator.userAgent, isNative).map(({ label, icon, href }) => (
          <a key={label} className={css.target} href={href} target="_blank" rel="noopener noreferrer">
            <Icon name={icon} size={22} />
            {label}
          </a>
        ))}
        <button type="button" className={css.target} onClick={copyLink}>
          <Icon name="copy" size={22} />
          Копировать
        </button>
      </div>
      <p className="hint">
        По ссылке откроется чат с вами. У кого ещё нет {APP_NAME}, сначала увидит страницу, где можно скачать приложение
        или открыть его в браузере — и подсказку, как вас найти.
      </p>
    </>
  )
}
