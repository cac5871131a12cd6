import { devices, type Page } from "playwright/test"
import { expect, test } from "../harness/page.ts"

const ANDROID = devices["Pixel 7"].userAgent
const IPHONE = devices["iPhone 14"].userAgent
const WINDOWS = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/140.0.0.0"

/** The requests to the service, as the page sends them. */
function record(page: Page): string[] {
  const sent: string[] = []
  page.on("request", (request) => {
    const { pathname, search } = new URL(request.url())
    if (pathname.startsWith("/api/")) sent.push(`${request.method()} ${pathname}${decodeURIComponent(search)}`)
  })
  return sent
}
const stored = (page: Page) => page.evaluate(() => localStorage.vm_ref as string | undefined)
const link = (page: Page, name: string) => page.getByRole("link", { name })

test.describe("an Android phone", () => {
  test.use({ userAgent: ANDROID, viewport: { width: 412, height: 915 }, deviceScaleFactor: 2.625 })
  const STAMPED = "/api/ref/apk/name_1?s=412x915@2.63|Europe/Moscow"

  test("gets the app with the inviter's name in it", async ({ page }) => {
    await page.route("/download/vellomirk.apk", (route) => route.fulfill({ body: "apk" }))
    await page.route("/api/ref/apk/**", (route) =>
      route.fulfill({ body: "apk", headers: { "Content-Disposition": "attachment; filename=vellomirk.apk" } }),
    )
    const download = page.waitForEvent("download")
    await page.goto("/get/?ref=@Name_1")
    await expect(page.getByText("Вас пригласил @Name_1")).toBeVisible()
    await expect(page.getByText("Скачивание началось — установите")).toBeVisible()
    expect(decodeURIComponent((await download).url())).toMatch(STAMPED)
    expect(decodeURIComponent((await link(page, "Скачать для Android").getAttribute("href"))!)).toBe(STAMPED)
    await expect(link(page, "Открыть в браузере")).toHaveAttribute("href", "/?ref=Name_1")
    expect(await stored(page)).toBe("Name_1")
  })

  test("is told of no download while there is no app", async ({ page }) => {
    const sent = record(page)
    await page.clock.install()
    const asked = page.waitForResponse("/download/vellomirk.apk")
    await page.goto("/get/?ref=name_1")
    await asked
    await expect(link(page, "Скачать для Android")).toBeHidden()
    await page.clock.runFor(5000)
    await expect(page.getByText("Вас пригласил")).toBeVisible()
    await expect(page.getByText("Скачивание началось")).toHaveCount(0)
    expect([page.url(), sent]).toEqual([expect.stringMatching(/\/get\/\?ref=name_1$/), []])
  })
})

test.describe("an iPhone", () => {
  test.use({ userAgent: IPHONE, viewport: { width: 844, height: 390 }, deviceScaleFactor: 3 })
  test("leaves a mark for the app to find", async ({ page }) => {
    const sent = record(page)
    await page.goto("/get/?ref=Anna")
    await expect(link(page, "Скачать для Android")).toBeHidden()
    await expect.poll(() => sent).toEqual(["GET /api/ref/note/anna?s=390x844@3|Europe/Moscow"])
  })
})

test.describe("a computer", () => {
  test.use({ userAgent: WINDOWS })
  test("shows a promo code with what it opens", async ({ page, context }) => {
    await context.grantPermissions(["clipboard-read", "clipboard-write"])
    await page.goto("/get/?ref=spring24&promo=1")
    await expect(page.getByText("приветственное колесо: до 250 USDT VLM бонусом или до 200 фриспинов")).toBeVisible()
    await page.getByRole("button", { name: "Скопировать" }).click()
    await expect(page.getByRole("button", { name: "Скопировано" })).toBeVisible()
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("SPRING24")
  })

  test("a name that nobody can have is no invitation", async ({ page }) => {
    for (const ref of ["ab", "a-bc", "@", "x".repeat(33)]) {
      await page.goto(`/get/?ref=${ref}`)
      await expect(link(page, "Открыть в браузере")).toHaveAttribute("href", "/")
      expect(await stored(page)).toBeUndefined()
    }
  })
})

test("the link in the letter says what has come of it", async ({ page }) => {
  const confirm = "/api/auth/email/confirm"
  const open = async (query: string, title: string, text: string) => {
    await page.goto(`/email/confirm/${query}`)
    await expect(page.getByRole("heading")).toHaveText(title)
    await expect(page.getByText(text)).toBeVisible()
  }
  const sent = record(page)
  await open("", "Ссылка неполная", "Откройте ссылку из письма целиком.")
  expect(sent).toEqual([])
  await open("?token=x", "Не получилось подтвердить", "Ссылка недействительна или уже использована.")
  await page.route(confirm, (route) => route.fulfill({ status: 502, body: "<h1>Bad gateway</h1>" }))
  await open("?token=x", "Нет связи", "Проверьте интернет и откройте ссылку ещё раз.")
  await page.route(confirm, (route) => route.fulfill({ json: { ok: true } }))
  await open("?token=x", "Почта подтверждена", "Можно закрыть эту страницу и пользоваться аккаунтом.")
})
