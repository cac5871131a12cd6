import type { Page } from "playwright/test"
import { enter, expect, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"

// What an old browser does with the client: it can't read it.
const UNREADABLE = { contentType: "text/javascript", body: "const = 1" }
const CLIENT = "/assets/index-*.js"

/** Time stands still but for `runFor`. Returns the reports that the page has sent. */
async function watch(page: Page) {
  await page.clock.install({ time: 0 })
  // Far ahead: a slow machine may not pass it before.
  await page.clock.pauseAt(60_000)
  const sent: { kind: string; errs: string[] }[] = []
  await page.route("/api/diag/client", (route) => {
    sent.push(route.request().postDataJSON())
    return route.fulfill({ json: { ok: true } })
  })
  return sent
}
const box = (page: Page) => page.getByRole("heading", { name: "Приложение не запустилось" })

test("says so when the client can't start, and starts it afresh without signing anybody out", async ({ page }) => {
  const sent = await watch(page)
  await page.route(CLIENT, (route) => route.fulfill(UNREADABLE))
  await page.goto("/settings?a=1#b")
  await page.evaluate(() => {
    for (const key of ["vm_api_base", "vm_chats_cache", "vm_refresh"]) localStorage.setItem(key, "x")
    for (let i = 0; i < 10; i++) dispatchEvent(new ErrorEvent("error", { message: "x".repeat(500) }))
  })
  await page.clock.runFor(9_900)
  await expect(box(page)).toBeHidden()
  await page.clock.runFor(200)
  await expect(box(page)).toBeVisible()
  await expect(page.getByText("Загрузка…")).toBeHidden()
  await expect(page.getByText(/^Uncaught SyntaxError.* @index-.*\.js:1:\d+ · $/)).toBeVisible()
  await expect.poll(() => sent).toMatchObject([{ kind: "black-screen", base: "x", sw: false }])
  expect(sent[0]!.errs.map(({ length }) => length).slice(1)).toEqual(new Array(9).fill(300))

  await page.unroute(CLIENT)
  // The client that starts now would learn that this session is none.
  await page.route("/api/auth/refresh", () => {})
  await page.getByRole("button", { name: "Очистить и перезагрузить" }).click()
  await page.waitForURL(/\/settings\?r=\d+$/)
  expect(await page.evaluate(() => [localStorage.vm_refresh, localStorage.vm_chats_cache])).toEqual(["x", undefined])
})

test("whatever gets lost on the way is asked for again, and nothing typed is lost for it", async ({ page }) => {
  const lost = new Map<string, number>()
  await page.route(/\.(js|css)$/, (route) => {
    const url = route.request().url()
    const times = lost.get(url) ?? 0
    lost.set(url, times + 1)
    // What the start needs may well get lost twice.
    return times > (/\/(index|base)-/.test(url) ? 1 : 0) ? route.fallback() : route.abort()
  })
  await page.goto("/")
  await page.getByRole("button", { name: "Войти", exact: true }).click()
  await page.getByRole("button", { name: "Регистрация" }).click()
  const login = page.getByLabel("Логин для входа")
  await expect(login).toHaveCSS("border-top-style", "solid")
  await login.fill("anna")
  // What tells how good it is comes only now.
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await expect(page.getByText("Надёжный · ")).toBeVisible()
  await expect(login).toHaveValue("anna")
})

test("keeps quiet about a client that is only late", async ({ page }) => {
  const sent = await watch(page)
  await page.route(CLIENT, (route) => route.fulfill(UNREADABLE))
  await page.goto("/")
  await page.clock.runFor(5_000)
  await page.evaluate(() => {
    document.getElementById("root")!.innerHTML = "<p><svg></svg></p>"
  })
  await page.clock.runFor(60_000)
  await expect.poll(() => sent).toMatchObject([{ kind: "errors", errs: [/SyntaxError/] }])
  await expect(box(page)).toBeHidden()
})

test("does not wait for ever for a script that hangs", async ({ page }) => {
  await watch(page)
  let arrive = () => {}
  const isThere = new Promise<void>((done) => {
    arrive = done
  })
  await page.route(CLIENT, async (route) => {
    await isThere
    await route.fallback()
  })
  await page.goto("/", { waitUntil: "commit" })
  // Everything before the script that hangs has run.
  await page.waitForFunction(() => document.readyState === "interactive")
  await expect(page.getByText("Загрузка…")).toBeVisible()
  await page.clock.runFor(8_100)
  await expect(page.getByText("Медленная связь — ещё немного…")).toBeVisible()
  await page.clock.runFor(27_800)
  await expect(box(page)).toBeHidden()
  await page.clock.runFor(200)
  await expect(page.getByText("пустой экран · ")).toBeVisible()
  await expect(page.getByText("Отчёт об ошибке уже отправлен")).toBeHidden()
  // The line is back: what has started doesn't stay below.
  arrive()
  await expect(page.getByRole("button", { name: "Войти" }).first()).toBeVisible()
  await page.clock.runFor(1000)
  await expect(box(page)).toBeHidden()
})

test("an iPhone that stays on iOS 16 opens a chat by its link", async ({ page, service }) => {
  await page.addInitScript(
    "delete URL.canParse; delete URL.parse; delete Promise.withResolvers; delete AbortSignal.any",
  )
  const [anna, boris] = await Promise.all([newPerson(service.origin), newPerson(service.origin)])
  await enter(page, anna)
  await page.goto(`/@${boris.user.username}`)
  await expect(page.getByRole("textbox", { name: "Сообщение" })).toBeVisible()
})
