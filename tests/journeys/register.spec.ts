import { ballInHole, stepBall } from "../../client/src/account/entry/ball.ts"
import type { HumanChallenge } from "../../contract/auth.ts"
import { installPhoneShell } from "../fakes/phone-shell.ts"
import { expect, hasSaid, test } from "../harness/page.ts"

// Notifications come through it.
test.use({ serviceWorkers: "allow" })

test("a new user registers, keeps the recovery code, signs out and comes back", async ({ page }) => {
  const button = (name: string) => page.getByRole("button", { name, exact: true })
  const chats = page.getByRole("heading", { name: "Чаты" })
  const settings = page.getByRole("navigation").getByRole("button", { name: "Настройки" })
  const code = page.getByText(/^(\w{5}-){3}\w{5}$/)

  // The tests' browser gives out no subscriptions.
  await page.addInitScript(() => {
    let permission: NotificationPermission = "default"
    Object.defineProperty(Notification, "permission", { get: () => permission })
    Notification.requestPermission = async () => (permission = "granted")
    PushManager.prototype.subscribe = async () => ({ endpoint: "https://push.example/anna" }) as PushSubscription
  })
  await page.goto("/join/nobody-knows-it")
  await button("Регистрация").click()
  await page.getByLabel("Имя (как вас видят другие)").fill("Анна Соколова")
  await page.goBack()
  await button("Регистрация").last().click()
  await page.getByLabel("Почта").fill("anna@example.com")
  await page.getByLabel("Логин для входа").fill(" Anna.Secret ")
  await page.getByLabel("@имя (публичное").fill("@Anna_S")
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await page.getByLabel("Повторите пароль").fill("Дождь в Тулe")
  await page.getByLabel("Я принимаю").check()
  await page.getByLabel("Я не робот").check()
  await button("Создать аккаунт").click()
  await expect(page.getByText("Пароли не совпадают")).toBeVisible()
  await page.getByLabel("Повторите пароль").fill("Дождь в Туле")
  await button("Создать аккаунт").click()

  // It is shown only once: nothing but the person's word takes it away, and until then there is no session.
  await expect(code).toBeVisible()
  await page.keyboard.press("Escape")
  await expect(code).toBeVisible()
  expect(await page.evaluate(() => localStorage.vm_refresh)).toBeUndefined()
  await button("Я сохранил код").click()
  await button("Дальше").click()
  await expect(page.getByText("2 из 5")).toBeVisible()
  await button("Пропустить").click()
  // What the link led to waits for the end of the tour.
  await page.getByRole("dialog", { name: "Канал" }).getByRole("button", { name: "Закрыть" }).click()
  await button("Включить уведомления").click()
  await hasSaid(page, "Уведомления включены")

  await settings.click()
  await page.getByRole("button", { name: /^Выйти Только/ }).click()
  await page.getByRole("dialog").getByRole("button", { name: "Выйти" }).click()
  await page.getByLabel("Логин").fill("anna.secret")
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await button("Войти").last().click()
  await expect(chats).toBeVisible()
  await page.reload()
  await settings.click()
  await expect(page.getByText("Анна Соколова")).toBeVisible()
  await page.goBack()
  await expect(chats).toBeVisible()
})

test("who looks for the app in the middle of the form finds it again as it was", async ({ page }) => {
  const getApp = page.getByRole("button", { name: "Скачать приложение" })
  const login = page.getByLabel("Логин для входа")
  const checked = page.waitForResponse("**/download/vellomirk.apk")
  await page.goto("/?tab=register")
  await checked
  // Nothing is published.
  await expect(getApp).toHaveCount(0)

  await page.route("**/download/vellomirk.apk", (route) => route.fulfill({ status: 200 }))
  await page.reload()
  await login.fill("anna.secret")
  await getApp.click()
  await expect(page.getByText("Скачать для Android")).toBeVisible()
  await page.goBack()
  await expect(login).toHaveValue("anna.secret")
  await getApp.click()
  await page.getByRole("navigation").getByRole("button", { name: "Войти" }).click()
  await expect(page.getByLabel("Логин", { exact: true })).toHaveValue("anna.secret")
})

test("the keyboard doesn't cover the field that is typed in", async ({ page }) => {
  await page.goto("/?tab=register")
  const field = page.getByLabel("Промокод")
  await field.click()
  await page.evaluate(() => {
    Object.defineProperty(visualViewport, "height", { value: 400 })
    visualViewport?.dispatchEvent(new Event("resize"))
  })
  await expect.poll(async () => (await field.boundingBox())!.y).toBeLessThan(360)
})

test("in the phone app a person proves it by rolling a ball into a hole", async ({ page }) => {
  await page.addInitScript(installPhoneShell, {
    platform: "android" as const,
    answers: { "HumanCheck.finish": { sig: "signed" } },
  })
  const button = (name: string) => page.getByRole("button", { name, exact: true })
  const tilt = (ticks: object[]) =>
    page.evaluate(async (ticks) => {
      for (const tick of ticks) {
        window.phoneShell.raise("HumanCheck", "tick", tick)
        await new Promise(requestAnimationFrame)
      }
    }, ticks)
  const openGame = async (open: () => Promise<void>) => {
    const answer = page.waitForResponse("**/api/auth/human")
    await open()
    const game = (await (await answer).json()) as HumanChallenge
    await expect(page.getByText("закатите шарик в лунку")).toBeVisible()
    return game
  }

  await page.goto("/")
  await page.getByRole("tab", { name: "Регистрация" }).click()
  await page.getByLabel("Логин для входа").fill("anna.secret")
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await page.getByLabel("Повторите пароль").fill("Дождь в Туле")

  await openGame(() => button("Создать аккаунт").click())
  await tilt([{ ax: 0, ay: 0, i: 1499 }])
  await expect(page.getByText("Время вышло — попробуйте ещё раз")).toBeVisible()
  const { start, target, challenge } = await openGame(() => button("Попробовать ещё раз").click())

  // Steers as a hand does: towards the hole, and against too much speed.
  const ticks: object[] = []
  for (let ball = { ...start, vx: 0, vy: 0 }; !ballInHole(ball, target); ) {
    const ax = 20 * (ball.x - target.x) + 20 * ball.vx
    const ay = 20 * (target.y - ball.y) - 20 * ball.vy
    ticks.push({ ax, ay, i: ticks.length })
    ball = stepBall(ball, ax, ay)
  }
  const request = page.waitForRequest("**/api/auth/register")
  await tilt(ticks)
  expect((await request).postDataJSON()).toMatchObject({ human: { challenge, sig: "signed" } })
  await button("Я сохранил код").click()
  await expect(page.getByRole("heading", { name: "Чаты" })).toBeVisible()
})

test("a page left at the recovery code is no device of the account; a tab that waits goes on with the sign-in", async ({
  page,
}) => {
  const button = (name: string) => page.getByRole("button", { name, exact: true })
  page.on("dialog", (dialog) => dialog.accept())
  await page.goto("/?tab=register")
  await page.getByLabel("Почта").fill("vera@example.com")
  await page.getByLabel("Логин для входа").fill("vera.secret")
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await page.getByLabel("Повторите пароль").fill("Дождь в Туле")
  await page.getByLabel("Я принимаю").check()
  await page.getByLabel("Я не робот").check()
  await button("Создать аккаунт").click()
  await expect(page.getByRole("region", { name: "Сохраните код восстановления" })).toBeFocused()

  await page.goto("/")
  await page.evaluate(() => localStorage.setItem("vm_webpush_seen", "1"))
  const second = await page.context().newPage()
  await second.goto("/")
  await button("Войти").first().click()
  await page.getByLabel("Логин").fill("vera.secret")
  await page.getByLabel(/^Пароль/).fill("Дождь в Туле")
  await button("Войти").last().click()
  for (const tab of [page, second]) await expect(tab.getByRole("navigation")).toBeVisible()
  await button("Пропустить").click()
  await page.getByRole("navigation").getByRole("button", { name: "Настройки" }).click()
  await expect(page.getByRole("heading", { name: "Устройства" })).toContainText("1")
})
