/*
 * Shows the page before the sign-in form: downloads that fit the visitor's device, ways to
 * register or sign in, and a card for an invitation. The server is asked whether each installer
 * exists; only a negative answer hides its button, not a pending one. Device and answers pick the
 * one highlighted choice, and registration takes that place where the device's own app is missing.
 * An inviter's name goes into the Android link, and a personal invitation opened on Android starts
 * that download by itself.
 */
import { type ReactNode, useEffect, useState } from "react"
import { APP_NAME, APP_SCHEME, IOS_STORE_URL } from "@/core/base/config.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { getBase } from "@/core/net/mirrors.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import { Logo } from "@/core/ui/logo.tsx"
import { AssistantLogo } from "@/services/shared/assistant-logo.tsx"
import { SiteBar } from "./entry/site-bar.tsx"
import {
  apkReferralUrl,
  apkUrl,
  downloadWindowsApp,
  onAndroid,
  onIphone,
  onWindows,
  useApkAvailable,
  useAvailable,
  WINDOWS_DOWNLOAD_PATH,
} from "./shared/downloads.ts"
import type { Invite } from "./shared/invite.ts"
import css from "./welcome-screen.module.css"

function inviterName(invite: Invite | null): string {
  // A personal invitation names the inviter itself; for a channel or a group, or without an
  // invitation, the name comes from vm_ref in storage.
  const name = invite?.contact ? invite.name : (readKey("vm_ref") ?? "")
  return /^@?([A-Za-z0-9_]{3,32})$/.exec(name)?.[1] ?? ""
}

/**
 * The icon doubles as the React key in the list, so no two entries may share one.
 */
const FEATURES = [
  ["lock", "Только для вас", "Сквозное шифрование: переписку читаете вы и собеседник."],
  ["video", "Звонки в HD", "Аудио и видео с любой точкой мира."],
  ["megaphone", "Каналы и эфиры", "Свой канал, посты, реакции и прямые трансляции."],
  ["user", "Без номера", "Вход по логину — ваш телефон никто не узнает."],
] as const

interface ChoiceProps {
  icon: IconName
  title: string
  sub: string
  primary?: boolean
  href?: string
  download?: string
  newWindow?: boolean
  onClick?: () => void
}

/**
 * newWindow is taken out of rest because it is no DOM attribute; download and onClick go on to the
 * element.
 */
function Choice({ icon, title, sub, primary, href, newWindow, ...rest }: ChoiceProps) {
  const className = `btn ${primary ? "primary" : "ghost"} ${css.choice}`
  const content: ReactNode = (
    <>
      <Icon name={icon} size={24} />
      <span>
        <b>{title}</b>
        <small>{sub}</small>
      </span>
    </>
  )
  // An empty href makes a button too: the action then has to come from onClick.
  if (!href)
    return (
      <button type="button" className={className} {...rest}>
        {content}
      </button>
    )
  return (
    <a className={className} href={href} {...(newWindow && { target: "_blank", rel: "noopener noreferrer" })} {...rest}>
      {content}
    </a>
  )
}

interface Props {
  /**
   * Null leaves out the card only: vm_ref can still name an inviter for the download link.
   */
  invite: Invite | null
  onContinue: () => void
  onRegister?: () => void
}

/** What a visitor of the site sees before the sign-in form. */
export function WelcomeScreen({ invite, onContinue, onRegister = onContinue }: Props) {
  // Undefined until the server answers, so the conditions below compare with false to keep a
  // button meanwhile, and with true before a download starts by itself.
  const apk = useApkAvailable()
  const setup = useAvailable(WINDOWS_DOWNLOAD_PATH)
  // Read once per mount: a later change of vm_ref doesn't alter the link while the page is open.
  const [inviter] = useState(() => inviterName(invite))
  // Built at each render from the base of that moment, so the link can change and restart the
  // timer below.
  const apkLink = inviter ? apkReferralUrl(getBase(), inviter) : apkUrl()

  /** The app for this device; where there is none, registering comes first. */
  const main = onIphone
    ? IOS_STORE_URL && "iphone"
    : onWindows
      ? setup !== false && "windows"
      : apk !== false && "android"
  // On an iPhone only the store counts, on Android only the APK, on a computer either one. An apk
  // that is still undefined counts as there.
  const hasApp = (!onIphone && apk !== false) || (!onAndroid && Boolean(IOS_STORE_URL))

  // Not before the file is known to be there: the visitor would land on an error page.
  const jumps = onAndroid && invite?.contact === true && inviter !== "" && apk === true
  useEffect(() => {
    if (!jumps) return
    // The page stays in view for 800 ms first. Leaving it, or a changed link, within that time
    // cancels the jump.
    const timer = setTimeout(() => {
      location.href = apkLink
    }, 800)
    return () => clearTimeout(timer)
  }, [jumps, apkLink])

  // Returns a handler instead of acting, hence the second pair of brackets in SiteBar's onTab. The
  // flag is written before next runs and makes shouldShowWelcome return false afterwards; the
  // downloads don't set it.
  const go = (next: () => void) => () => {
    writeKey("vm_welcome_seen", "1")
    next()
  }

  return (
    <div className={css.screen}>
      <SiteBar onTab={(tab) => go(tab === "login" ? onContinue : onRegister)()} />
      <main className={css.page}>
        <header className={css.brand}>
          <Logo size={132} />
          <h1>{APP_NAME}</h1>
          <p>
            Приватные чаты, звонки и каналы.
            <br />
            Работает в любой стране и в любой сети.
          </p>
        </header>

        {invite && <Invitation invite={invite} hasApp={hasApp} />}

        <div className={css.choices}>
          {!onIphone && !onAndroid && setup !== false && (
            <Choice
              icon="windows"
              title="Скачать для Windows"
              sub="Windows 10 и 11 · обновляется само"
              primary={main === "windows"}
              onClick={downloadWindowsApp}
            />
          )}
          {apk !== false && !onIphone && (
            <Choice
              icon="android"
              title="Скачать для Android"
              sub="APK · установка напрямую"
              primary={main === "android"}
              href={apkLink}
              download="vellomirk.apk"
            />
          )}
          {IOS_STORE_URL && (onIphone || !onAndroid) && (
            <Choice
              icon="apple"
              title="Скачать для iPhone"
              sub="App Store · бесплатно"
              primary={main === "iphone"}
              href={IOS_STORE_URL}
              newWindow
            />
          )}
          <Choice
            icon="user"
            title="Регистрация"
            sub="логин, пароль и почта"
            primary={!main}
            onClick={go(onRegister)}
          />
          <Choice icon="globe" title="Войти" sub="открыть аккаунт в браузере" onClick={go(onContinue)} />
          <Choice icon="play" title="Казино" sub="слоты, рулетка, краш · 18+" href="/casino" />
        </div>

        {!onIphone && !onAndroid && (
          <section>
            <h2 className="section-h">Продукты для Windows</h2>
            <a className={`btn ghost block ${css.choice}`} href="/get/assistant/">
              <AssistantLogo size={32} />
              <span>
                <b>Велломирк — голосовой помощник</b>
                <small>Слушает, отвечает вслух и управляет компьютером</small>
              </span>
            </a>
          </section>
        )}

        <ul className={css.features}>
          {FEATURES.map(([icon, title, text]) => (
            <li key={icon}>
              <Icon name={icon} />
              <b>{title}</b>
              <p>{text}</p>
            </li>
          ))}
        </ul>

        {onAndroid && apk !== false && (
          <p className="hint">После скачивания откройте файл и разрешите установку — один раз.</p>
        )}
        {onIphone && IOS_STORE_URL && (
          <p className="hint">Откроется App Store — нажмите «Загрузить». Обновления приходят оттуда же.</p>
        )}
      </main>
    </div>
  )
}

/** `hasApp`: there is one for phones to download. */
function Invitation({ invite: { name, contact }, hasApp }: { invite: Invite; hasApp: boolean }) {
  // Placed up to three times below: the field for the inviter is mentioned for a person's
  // invitation only, and only then does the link into the app carry ?ref=1.
  const handle = <b>@{name}</b>
  return (
    <section className={`card ${css.invite}`}>
      <h2>
        <Icon name="chat" /> Вас зовут в {APP_NAME}
      </h2>
      <p>
        {contact ? "Чтобы написать" : "Чтобы открыть"} {handle}:
      </p>
      <ol>
        {hasApp && <li>Скачайте приложение на телефон — кнопка ниже.</li>}
        <li>
          Создайте аккаунт: имя, пароль и короткая проверка, что вы человек. Номер телефона не нужен.
          {contact && <> В поле «Кто пригласил» подставится {handle} — проверьте.</>}
        </li>
        <li>
          Найдите {handle} в поиске. В браузере {contact ? "чат откроется" : "он откроется"} сам.
        </li>
      </ol>
      {onAndroid && (
        <a className="btn outline block" href={`${APP_SCHEME}://c/${name}${contact ? "?ref=1" : ""}`}>
          У меня уже есть {APP_NAME} — открыть
        </a>
      )}
    </section>
  )
}
