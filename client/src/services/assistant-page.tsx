/*
 * Presents a Windows program and offers its installer. On a computer the main button starts the
 * download; elsewhere it copies a link to open on one. The path, version, size and guide come from
 * the product record where it has them, and otherwise from the constants below. One path serves
 * both the check that the installer is there and the download, so the button can't be enabled for
 * a different file.
 */
import type { ProductRecord } from "@contract/products.ts"
import { Children, type ReactNode } from "react"
import { download, onWindows, useAvailable } from "@/account/shared/downloads.ts"
import { sleep } from "@/core/base/async.ts"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { isDesktop } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, Row, Spinner, useToast } from "@/core/ui/kit.ts"
import css from "./assistant-page.module.css"
import { AssistantLogo } from "./shared/assistant-logo.tsx"

/**
 * Used field by field where the product record has nothing. The size is in bytes: 172,296,374 /
 * 1,048,576 is about 164.3, shown as 164 МБ. Size and version are shown to the person, so they
 * have to change together with the file.
 */
const ASSISTANT_DOWNLOAD = {
  path: "/download/assistant/Vellomirk-Assistant-Setup.exe",
  version: "0.2.0",
  size: 172_296_374,
}
/**
 * A path without a host, because `openOutside` puts the current base in front of it.
 */
const ASSISTANT_GUIDE_PATH = "/get/assistant/"
const ASSISTANT_PAGE_LINK = `${SITE_ORIGIN}/get/assistant`
/**
 * The same address without the scheme, short enough to read off a phone and type on a computer.
 * `new URL` throws on a relative address, so `SITE_ORIGIN` has to be absolute or this module won't
 * load.
 */
const SHOWN_LINK = `${new URL(SITE_ORIGIN).host}/get/assistant`
const MB = 1_048_576
/** The browser says nothing of a download that begins. */
const STARTING_MS = 1500

/**
 * The icon is also the React key of its row, so no two entries may share one. `as const` keeps the
 * icon names as literal types instead of plain strings.
 */
const FEATURES = [
  [
    "mic",
    "Слушает и отвечает вслух",
    "Скажите «Велломирк» и команду. Перебить его можно в любой момент — просто заговорите.",
  ],
  ["monitor", "Управляет компьютером", "Открывает программы, пишет сообщения, включает музыку, ищет в интернете."],
  ["bell", "Напоминает и следит", "Напомнит через час, скажет о новом сообщении и о том, что курс изменился."],
  ["eye", "Видит вас в камеру", "Если разрешите: узнаёт жесты — большой палец вверх включает музыку."],
  [
    "shield",
    "Спрашивает разрешение",
    "Удалить, отправить сообщение или выключить компьютер он может только после вашего «да».",
  ],
] as const

/**
 * Each phrase is its own React key, so a phrase mustn't be repeated.
 */
const PHRASES = [
  "Открой мессенджер и напиши Ольге, что я опоздаю",
  "Включи «Сиреневый туман»",
  "Какая погода в Казани?",
  "Напомни через час позвонить маме",
  "Сделай игру в шахматы",
  "Сравни три смартфона",
  "Следи за курсом доллара и скажи, когда будет выше 90",
  "Иди сюда",
  "Иди спать",
]

const REQUIREMENTS = [
  "Компьютер с Windows 10 или 11, 64 бита (не Mac и не телефон)",
  "Интернет: при первом запуске скачается около 3,5 ГБ",
  "Около 5 ГБ на диске и от 8 ГБ памяти, лучше 16",
  "Микрофон и колонки или наушники; веб-камера — по желанию",
  "Ключ для «мозгов» — аккаунт в одном из облачных сервисов с языковой моделью, на ваш выбор. Как его получить, рассказано в инструкции",
]

/** A program for Windows beside the messenger: what it can do, and its installer. */
export function AssistantPage({ product }: { product?: ProductRecord }) {
  // Later fields win, so the record replaces only what it holds. Without a product, or without its
  // `download`, spreading undefined adds nothing and the constants stay.
  const { path, version, size } = { ...ASSISTANT_DOWNLOAD, ...product?.download }
  const toast = useToast()
  // Either one is enough for the download button; everyone else gets the link to copy.
  const onComputer = isDesktop || onWindows
  // Has three states: false shows the text that the program isn't out yet, true enables the
  // button, and while the answer isn't known the button is there but disabled.
  const isPublished = useAvailable(path)
  const guide = product?.guide ?? ASSISTANT_GUIDE_PATH
  // Base and path are simply joined, so `at` must begin with a slash. The base is asked for at
  // each press, so a change of mirror since the last render is respected. With "noopener" the
  // opened page gets no hold on this window.
  const openOutside = (at: string) => window.open(getBase() + at, "_blank", "noopener")
  // In the desktop program the address is opened outside and the action ends there. In a browser
  // it goes on for `STARTING_MS` after `download` is done, which keeps the spinner up and the
  // button disabled, so the person sees that the press worked and doesn't start a second download.
  const [start, isStarting] = useAction(async () => {
    if (isDesktop) return openOutside(path)
    await download(path)
    await sleep(STARTING_MS)
  })
  // Copies the full link, but on failure shows the short one, which then has to be typed by hand.
  const copy = () =>
    copyAndTell(
      toast,
      ASSISTANT_PAGE_LINK,
      "Ссылка скопирована — откройте её на компьютере",
      `Не получилось скопировать — адрес: ${SHOWN_LINK}`,
    )

  return (
    <div className={css.page}>
      <header className={css.head}>
        <AssistantLogo size={72} />
        <h2>Велломирк</h2>
        <p>
          Мультяшный жилец рабочего стола с характером: слушает голос, отвечает вслух и управляет компьютером по вашей
          команде.
        </p>
      </header>
      <div className="card">
        {onComputer ? (
          // Without an installer the address leads to an error page in the messenger's place.
          isPublished === false ? (
            <p>Программа ещё не выложена — загляните позже.</p>
          ) : (
            <button
              type="button"
              className="btn primary block"
              disabled={isStarting || !isPublished}
              onClick={() => void start()}
            >
              {isStarting ? <Spinner size={18} /> : <Icon name="download" size={18} />} Скачать для Windows
            </button>
          )
        ) : (
          <>
            <p className={css.note}>
              <Icon name="monitor" size={20} />
              <span>
                Это программа для компьютера с Windows. Откройте на компьютере <b>{SHOWN_LINK}</b> — и скачайте там.
              </span>
            </p>
            <button type="button" className="btn primary block" onClick={() => void copy()}>
              <Icon name="copy" size={18} /> Скопировать ссылку
            </button>
          </>
        )}
        <p>
          Версия {version} · {Math.round(size / MB)} МБ · Windows 10 и 11, 64 бит · сама программа бесплатная
        </p>
        <button type="button" className="btn ghost block" onClick={() => openOutside(guide)}>
          <Icon name="info" size={18} /> Как установить и начать — инструкция
        </button>
      </div>

      <h2 className="section-h">Что умеет</h2>
      <div className="list">
        {FEATURES.map(([icon, title, text]) => (
          <Row key={icon} icon={icon} title={title} sub={text} />
        ))}
      </div>

      <h2 className="section-h">Что ему можно сказать</h2>
      <ul className={css.phrases}>
        {PHRASES.map((phrase) => (
          <li key={phrase}>«{phrase}»</li>
        ))}
      </ul>

      <Points title="Что понадобится">{REQUIREMENTS}</Points>
      <Points title="Сколько стоит">
        {[
          <>
            <b>Бесплатно, на вашем компьютере:</b> слух, голос, камера, жесты, чтение текста с экрана, поиск в
            интернете.
          </>,
          <>
            <b>Платно, по тарифу выбранного сервиса:</b> «мозги» — облачная языковая модель. Простая команда обычно
            стоит 10–50 копеек, сложная задача — от рубля до нескольких десятков рублей.
          </>,
        ]}
      </Points>
      <Points title="Важно знать">
        {[
          "При установке Windows может показать синее окно защиты: нажмите «Подробнее», затем «Выполнить в любом случае». У программы пока нет платной подписи.",
          "Речь распознаётся и голос создаётся на компьютере, видео с камеры не записывается. В облако уходит только текст команды, а снимок экрана или кадр с камеры — лишь когда без него не выполнить задачу.",
          "Это отдельная программа: она ставится рядом с мессенджером, и аккаунт Vellomirk ей не нужен.",
        ]}
      </Points>
    </div>
  )
}

/**
 * Children must come as one array in braces, not as separate elements. `Children.map` gives the
 * items their keys, so the callers' fragments need none.
 */
function Points({ title, children }: { title: string; children: ReactNode[] }) {
  return (
    <>
      <h2 className="section-h">{title}</h2>
      <ul className={`card ${css.points}`}>
        {Children.map(children, (point) => (
          <li>{point}</li>
        ))}
      </ul>
    </>
  )
}
