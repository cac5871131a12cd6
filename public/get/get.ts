/*
 * Fits a download page to the visitor's device and to the person or promo code the link came with.
 * The device is read once from the user agent, and blocks and buttons are shown, hidden or ranked
 * by it. An invitation in the query is handled before that: it changes the links' addresses, adds
 * its own text and may start the Android download. The answers about which packages exist come
 * later and hide the offers of those that turned out to be absent.
 */
import { copyToClipboard } from "../../client/src/core/base/clipboard.ts"
import { IOS_STORE_URL } from "../../client/src/core/base/config.ts"
import { screenKey } from "../../client/src/core/base/screen-key.ts"
import { writeKey } from "../../client/src/core/base/storage.ts"
import type { PromoReply } from "../../contract/referral.ts"

const agent = navigator.userAgent
const isIphone = /iphone|ipad|ipod/i.test(agent)
const isAndroid = /android/i.test(agent)
const isWindows = /windows nt/i.test(agent)

const link = (id: string) => document.getElementById(id) as HTMLAnchorElement
const toggle = (hidden: boolean, ids: string[]) => {
  for (const id of ids) document.getElementById(id)!.hidden = hidden
}
const show = (...ids: string[]) => toggle(false, ids)
const hide = (...ids: string[]) => toggle(true, ids)

/** Undefined when the question got no answer. */
const isThere = (path: string) =>
  fetch(path, { method: "HEAD" }).then(
    ({ ok }) => ok,
    () => undefined,
  )
/**
 * Asked once and shared by the invitation and the last statement, so both go by the same answer.
 */
const apkThere = isThere("/download/vellomirk.apk")

function add(box: HTMLElement, tag: string, ...content: (string | Node)[]): HTMLElement {
  const element = document.createElement(tag)
  element.append(...content)
  box.append(element)
  return element
}

function addCode(box: HTMLElement, code: string) {
  add(box, "p", "Ваш промокод")
  add(box, "strong", code)
  const copy = add(box, "button", "Скопировать")
  copy.onclick = async () => {
    if (await copyToClipboard(code)) copy.textContent = "Скопировано"
  }
}

async function addWheel(box: HTMLElement, name: string) {
  const response = await fetch(`/api/ref/promo/${name}`, { cache: "no-store" })
  const { code, wheel } = (await response.json()) as Partial<PromoReply>
  // A promo without a wheel adds nothing, and a failed request is swallowed in invite: the code is
  // on the page by then.
  if (!code || !wheel) return
  const prizes = `до ${wheel.top} USDT VLM бонусом или до ${wheel.spins_top} фриспинов`
  const when = `Крутится один раз, в первые ${wheel.days} дней после регистрации.`
  add(box, "p", `🎡 В казино — приветственное колесо: ${prizes}. ${when}`)
}

const PROMO_STEPS = {
  android:
    "Скачивание началось. Установите приложение, зарегистрируйтесь и откройте Казино — код подставится сам, если нет — введите его.",
  iphone: "Установите приложение по кнопке ниже и зарегистрируйтесь.",
  other:
    "Откройте эту ссылку на телефоне (Android или iPhone), установите приложение, зарегистрируйтесь и введите код в Казино.",
}
const inviteSteps = (name: string) => ({
  android: "Скачивание началось — установите и откройте приложение, пригласивший подставится сам.",
  iphone: `Поставьте приложение по кнопке ниже и откройте — пригласивший подставится сам. Если нет, впишите @${name} при регистрации.`,
  other: "Откройте эту ссылку на телефоне (Android или iPhone) и установите приложение — аккаунт создаётся там.",
})

function invite(name: string, isPromo: boolean) {
  const mark = `${name.toLowerCase()}?s=${encodeURIComponent(screenKey())}`
  const apk = `/api/ref/apk/${mark}`
  writeKey("vm_ref", name)
  link("web").href = `/?ref=${name}`
  link("apk").href = apk

  const box = document.getElementById("invite")!
  if (isPromo) addCode(box, name.toUpperCase())
  else add(box, "p", "Вас пригласил @", add(box, "b", name))
  const steps = isPromo ? PROMO_STEPS : inviteSteps(name)
  const step = add(box, "p", steps[isAndroid ? "android" : isIphone ? "iphone" : "other"])
  show("invite")
  if (isPromo) addWheel(box, name).catch(() => {})

  if (isAndroid) {
    // Without a package the visitor would land on an error page.
    step.className = "waiting"
    void apkThere.then((there) => {
      // No answer counts as a no here, unlike at the end of the file: the text says that the
      // download has started, so it stays only for a package known to exist.
      if (!there) return step.remove()
      step.className = ""
      setTimeout(() => location.assign(apk), 600)
    })
  }
  if (isIphone) {
    // The text speaks of a button that is shown only with a store address.
    if (!IOS_STORE_URL) step.remove()
    fetch(`/api/ref/note/${mark}`, { cache: "no-store" }).catch(() => {})
  }
}

const query = new URLSearchParams(location.search)
const name = /^@?(\w{3,32})$/.exec(query.get("ref") ?? "")?.[1]
if (name) invite(name, query.get("promo") === "1")

link("web").addEventListener("click", () => writeKey("vm_welcome_seen", "1"))

const setPrimary = (id: string) => {
  for (const other of ["win", "apk", "ios"]) link(other).classList.toggle("plain", other !== id)
}

if (IOS_STORE_URL) {
  link("ios").href = IOS_STORE_URL
  if (!isAndroid) show("ios")
  if (isIphone) show("ios-steps")
}
if (isIphone) {
  hide("apk")
  setPrimary("ios")
} else if (isAndroid) show("android-steps")
else {
  show("win")
  if (isWindows) setPrimary("win")
  // Only a definite no hides the button. A lost question gives undefined and leaves it, and the
  // same goes for the package below.
  void isThere("/download/win/Vellomirk-Setup.exe").then((there) => there === false && hide("win"))
}
void apkThere.then((there) => there === false && hide("apk", "android-steps"))
