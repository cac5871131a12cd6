import { StrictMode, useEffect, useState } from "react"
import { createRoot } from "react-dom/client"
import { applyAppearance, THEMES, WALLPAPERS } from "@/core/session/appearance.ts"
import { iconNamed } from "@/core/ui/icon.tsx"
import { ICON_PATHS } from "@/core/ui/icon-paths.ts"
import {
  Avatar,
  askConfirm,
  askText,
  Chevron,
  Confirm,
  Empty,
  Field,
  Icon,
  IconBtn,
  PremiumStar,
  Row,
  Screen,
  Segments,
  Sheet,
  Spinner,
  ToastProvider,
  Toggle,
  useToast,
  Waiting,
} from "@/core/ui/kit.ts"
import { Logo } from "@/core/ui/logo.tsx"
import { MORE_ICON_PATHS } from "@/core/ui/more-icon-paths.ts"
import { encodeQr, qrSvgPath } from "@/core/ui/qr.ts"
import { ZoomImage } from "@/core/ui/zoom-image.tsx"
import css from "./kit-page.module.css"

// Every piece of the kit on one page, for whoever changes one. Not part of the built site.

const COLOURS =
  "bg surface surface-2 surface-3 line text text-2 text-3 accent accent-2 accent-soft danger danger-soft amber amber-soft gold bubble-in bubble-out".split(
    " ",
  )
const LONG = "Константин Константинопольский-Заречный из соседнего подъезда"
const qr = encodeQr("https://vellomirk.example/u/anna")

function Buttons() {
  return (
    <section>
      <h2 className="section-h">Кнопки</h2>
      <div className="card">
        <div className={css.line}>
          {["primary", "ghost", "danger", "amber", "outline"].map((kind) => (
            <button key={kind} type="button" className={`btn ${kind}`}>
              {kind}
            </button>
          ))}
        </div>
        <div className={css.line}>
          <button type="button" className="btn primary sm">
            Подписаться
          </button>
          <button type="button" className="btn ghost sm">
            <Icon name="share" size={16} />
            Поделиться
          </button>
          <button type="button" className="btn primary sm" disabled>
            Недоступно
          </button>
        </div>
        <div className={css.line}>
          <button type="button" className="btn primary block">
            Создать аккаунт
          </button>
        </div>
        <div className={css.line}>
          <IconBtn name="search" title="Поиск" />
          <IconBtn name="phone" title="Позвонить" />
          <IconBtn name="trash" title="Удалить" danger />
          <IconBtn name="more" title="Ещё" disabled />
          <span className="chip">обычная</span>
          <span className="chip green">в сети</span>
          <span className="chip amber">ждёт</span>
          <span className="chip red">спор</span>
          <span className="badge">7</span>
          <span className="badge muted">128</span>
          <Spinner />
        </div>
        <div className="chips">
          <button type="button" aria-pressed="true">
            Все
          </button>
          <button type="button" aria-pressed="false">
            Новости
          </button>
          <button type="button" aria-pressed="false">
            Музыка
          </button>
        </div>
      </div>
      <p className="hint">Пояснение к тому, что стоит рядом.</p>
    </section>
  )
}

function Rows() {
  const [on, setOn] = useState(true)
  const [off, setOff] = useState(false)
  const [theme, setTheme] = useState("dark")
  const nothing = () => {}
  return (
    <section>
      <h2 className="section-h">Строки</h2>
      <div className="list">
        <Row icon="bell" title="Уведомления" sub="Звук, тихие часы" right={<Chevron />} onClick={nothing} />
        <Row icon="lock" title="Код-пароль" right={<Toggle checked={on} onChange={setOn} />} />
        <Row icon="eye" title="Не показывать, когда я был в сети" right={<Toggle checked={off} onChange={setOff} />} />
        <Row icon="moon" title="Тема">
          <Segments label="Тема" choices={THEMES} value={theme} onChange={setTheme} />
        </Row>
        <Row icon="globe" title="Язык" right="Русский" onClick={nothing} />
        <Row icon="logout" title="Выйти" danger onClick={nothing} />
      </div>
      <div className="list">
        <Row title="Версия" right="1.0.0" />
        <Row
          title={LONG}
          sub="Очень длинная вторая строка, которая переносится и не ломает соседние строки"
          right={<Chevron />}
          onClick={nothing}
        />
      </div>
    </section>
  )
}

function Faces() {
  return (
    <section>
      <h2 className="section-h">Лица</h2>
      <div className="card">
        <div className={css.line}>
          <Avatar user={{ display_name: "Анна Ковалёва" }} online />
          <Avatar user={{ display_name: "Борис" }} online={false} />
          <Avatar user={{ name: "Дачный посёлок" }} />
          <Avatar user={{ name: "😀 Котики" }} />
          <Avatar user={{ display_name: "Погода", is_bot: true }} />
          <Avatar user={{ saved: true }} />
        </div>
        <div className={css.line}>
          <Avatar user={{ username: "vellomirk_help", display_name: "Поддержка" }} size={72} online />
          <Avatar user={{ username: "vellomirk_help", display_name: "Поддержка" }} />
          <Avatar user={{ display_name: "Мария Лис" }} size={32} />
          <Avatar size={24} />
          <b>
            Мария Лис
            <PremiumStar user={{ premium: true }} />
          </b>
        </div>
      </div>
    </section>
  )
}

function Form() {
  const [text, setText] = useState("")
  return (
    <section>
      <h2 className="section-h">Форма</h2>
      <div className="card">
        <Field label="Логин" hint="Латиница, цифры и подчёркивание">
          <input
            className="input"
            value={text}
            onChange={(event) => setText(event.target.value)}
            placeholder="anna_k"
          />
        </Field>
        <Field label="Пароль" error="Слишком короткий пароль">
          <input className="input" type="password" defaultValue="12345" />
        </Field>
        <Field label="О себе">
          <textarea className="input" rows={2} defaultValue="Люблю горы, чай и тишину" />
        </Field>
        <Field label="Валюта">
          <select className="input">
            <option>USDT VLM</option>
            <option>Рубли</option>
          </select>
        </Field>
      </div>
      <div className="card">
        <div className="error">Неверный логин или пароль</div>
        <div className="notice">Ссылка похожа на чужой сайт. Не вводите пароли и данные карты.</div>
      </div>
    </section>
  )
}

function Asking() {
  const toast = useToast()
  const [sheet, setSheet] = useState<"short" | "tall" | null>(null)
  const [confirm, setConfirm] = useState(false)
  const [inner, setInner] = useState(false)
  const [history, setHistory] = useState(false)
  const clear = async () => {
    const yes = await askConfirm({
      title: "Удалить историю?",
      text: "Сообщения исчезнут у вас и у собеседника. Вернуть их нельзя.",
      confirmLabel: "Удалить",
      danger: true,
    })
    toast(yes ? "История удалена" : "Ничего не изменилось", yes ? "success" : "info")
  }
  const rename = async () => {
    const name = await askText({ title: "Название папки", placeholder: "Работа", required: true, maxLength: 24 })
    if (name !== null) toast(`Папка «${name}»`, "ok")
  }
  return (
    <section>
      <h2 className="section-h">Листы, вопросы, сообщения</h2>
      <div className="list">
        <Row icon="list" title="Лист" onClick={() => setSheet("short")} right={<Chevron />} />
        <Row icon="notes" title="Высокий лист" onClick={() => setSheet("tall")} right={<Chevron />} />
        <Row icon="trash" title="Вопрос" onClick={clear} right={<Chevron />} />
        <Row icon="edit" title="Ввод" onClick={rename} right={<Chevron />} />
        <Row icon="info" title="Вопрос с полем" onClick={() => setConfirm(true)} right={<Chevron />} />
        <Row
          icon="warn"
          title="Сообщение об ошибке"
          onClick={() => toast("Нет соединения", "error")}
          right={<Chevron />}
        />
      </div>
      <Sheet open={sheet === "short"} onClose={() => setSheet(null)} title="Анна Ковалёва">
        <div className="list">
          <Row icon="pin" title="Закрепить" onClick={() => setSheet(null)} />
          <Row icon="bellOff" title="Выключить звук" onClick={() => setInner(true)} />
          <Row icon="trash" title="Удалить историю" danger onClick={clear} />
        </div>
        <Sheet open={inner} onClose={() => setInner(false)} title="На сколько?">
          <div className="list">
            {["На час", "На день", "Навсегда"].map((title) => (
              <Row key={title} title={title} onClick={() => setInner(false)} />
            ))}
          </div>
        </Sheet>
      </Sheet>
      <Sheet open={sheet === "tall"} onClose={() => setSheet(null)} title="Добавить участников" tall>
        <input className="input" placeholder="Поиск по имени или @имени" />
        <div className="list" style={{ marginTop: 12 }}>
          {Array.from({ length: 24 }, (_, index) => `Участник ${index + 1}`).map((name) => (
            <Row
              key={name}
              title={name}
              sub="был(а) недавно"
              onClick={() => {}}
              right={<Icon name="plus" size={18} />}
            />
          ))}
        </div>
      </Sheet>
      <Confirm
        open={confirm}
        title="Удалить чат?"
        text="Чат исчезнет из списка."
        confirmLabel="Удалить"
        danger
        onConfirm={() => setConfirm(false)}
        onCancel={() => setConfirm(false)}
      >
        <Row title="И у собеседника" right={<Toggle checked={history} onChange={setHistory} />} />
      </Confirm>
    </section>
  )
}

function Screens() {
  return (
    <>
      <section className={css.frame}>
        <Screen
          title="Анна Ковалёва"
          subtitle="в сети"
          onBack={() => {}}
          left={<Avatar user={{ display_name: "Анна Ковалёва" }} size={36} online />}
          right={
            <>
              <IconBtn name="phone" title="Позвонить" />
              <IconBtn name="more" title="Ещё" />
            </>
          }
        >
          <Empty title="Здесь пока пусто" text="Напишите первое сообщение — его прочитает только Анна.">
            <button type="button" className="btn primary" style={{ marginTop: 8 }}>
              Написать
            </button>
          </Empty>
        </Screen>
      </section>
      <section className={css.frame}>
        <Screen title="Кошелёк" className="static" bodyClass="pad nav" right={<IconBtn name="clock" title="История" />}>
          <Waiting error="Нет связи с сервером" onRetry={() => {}} />
        </Screen>
      </section>
    </>
  )
}

function Page() {
  const [theme, setTheme] = useState(new URLSearchParams(location.search).get("theme") ?? "dark")
  useEffect(() => applyAppearance({ theme, mediaStorage: "device" }), [theme])
  return (
    <div className={css.page}>
      <header className={css.bar}>
        <Logo size={30} />
        <span>Набор</span>
        {THEMES.map(({ key, label }) => (
          <button
            key={key}
            type="button"
            className={`btn sm ${theme === key ? "primary" : "ghost"}`}
            onClick={() => setTheme(key)}
          >
            {label}
          </button>
        ))}
      </header>
      <div className={css.grid}>
        <Buttons />
        <Rows />
        <Faces />
        <Form />
        <Asking />
        <section>
          <h2 className="section-h">Шрифты и знак</h2>
          <div className={`card ${css.type}`}>
            <h3 style={{ fontSize: "var(--fs-2xl)" }}>Приватные чаты</h3>
            <h3 style={{ fontSize: "var(--fs-xl)", margin: "4px 0 8px" }}>Баланс 1 250,40 ₽</h3>
            <p>Привет! Завтра в 19:30 у Дворцовой, билеты у меня. Съешь ещё этих мягких французских булок.</p>
            <p style={{ color: "var(--text-2)", fontSize: "var(--fs-s)" }}>был(а) сегодня в 14:05</p>
            <p style={{ fontFamily: "var(--font-mono)" }}>VLM-7F3A-91C0 · 0123456789</p>
            <div className={css.line} style={{ marginTop: 12 }}>
              {[96, 48, 32, 20].map((size) => (
                <Logo key={size} size={size} />
              ))}
              <img src="/pwa-192x192.png" width={64} height={64} alt="" />
            </div>
          </div>
        </section>
        <Screens />
        <section>
          <h2 className="section-h">Фоны чата</h2>
          <div className={css.walls}>
            {WALLPAPERS.map(({ key, label }) => (
              <div key={key} className={css.wall} data-wallpaper={key} style={{ background: "var(--wallpaper)" }}>
                <b>{label}</b>
                <i>Ага</i>
              </div>
            ))}
          </div>
          <h2 className="section-h">QR и картинка</h2>
          <div className={css.line}>
            <svg
              className={css.qr}
              width={148}
              height={148}
              viewBox={`0 0 ${qr.size + 8} ${qr.size + 8}`}
              shapeRendering="crispEdges"
              role="img"
              aria-label="QR"
            >
              <path d={qrSvgPath(qr)} />
            </svg>
            <div className={css.zoom} style={{ flex: 1, height: 148 }}>
              <ZoomImage src="/pwa-512x512.png" />
            </div>
          </div>
        </section>
        <section className={css.wide}>
          <h2 className="section-h">Цвета</h2>
          <div className={css.swatches}>
            {COLOURS.map((name) => (
              <span key={name}>
                <i style={{ background: `var(--${name})` }} />
                {name}
              </span>
            ))}
          </div>
        </section>
        <section className={css.wide} id="icons">
          <h2 className="section-h">Значки</h2>
          <div className={css.icons}>
            {Object.keys({ ...ICON_PATHS, ...MORE_ICON_PATHS })
              .map(iconNamed)
              .map((name) => (
                <div key={name}>
                  <Icon name={name} size={16} />
                  <Icon name={name} />
                  <Icon name={name} size={40} stroke={1.4} />
                  <span>{name}</span>
                </div>
              ))}
          </div>
        </section>
      </div>
    </div>
  )
}

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <ToastProvider>
      <Page />
    </ToastProvider>
  </StrictMode>,
)
