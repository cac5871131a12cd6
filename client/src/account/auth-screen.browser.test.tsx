/*
 * Tests registration and sign-in through the real screen against the test service, mostly in the
 * moments when something goes wrong: an answer is lost or late, the layer is closed, the storage
 * is full. The helpers wrap `window.fetch` for one path, so that the service does its part while
 * the page hears nothing or hears it later. Many tests then count the account's sessions on the
 * service, because a session that nobody uses can't be seen on the screen. `newPerson` already has
 * one session, which is part of each such count.
 */
import type { SessionsReply } from "@contract/auth.ts"
import { afterEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { cleanup, render } from "vitest-browser-react"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { clearSession, isSignedIn, saveSession } from "@/core/net/session.ts"
import { myIdentityPub } from "@/core/vault/key-store.ts"
import { newPerson } from "../../../tests/harness/people.ts"
import { AuthScreen } from "./auth-screen.tsx"

// The form needs the captcha's script, so no test starts before it has loaded.
await new Promise((resolve) => {
  const captcha = Object.assign(document.createElement("script"), { src: `${getBase()}/captcha.js`, onload: resolve })
  document.head.append(captcha)
})
// A saved session would sign in the next test.
afterEach(clearSession)

const button = (name: string) => page.getByRole("button", { name, exact: true })
const field = (name: string | RegExp) => page.getByLabelText(name)

/**
 * The service handles the request, and only then the page gets the TypeError that fetch throws
 * without a connection. The caller has to restore the spy.
 */
function loseAnswer(path: string) {
  // Taken before the spy is set, or the replacement would call itself.
  const send = window.fetch.bind(window)
  return vi.spyOn(window, "fetch").mockImplementation(async (...request) => {
    const answer = await send(...request)
    if (String(request[0]).endsWith(path)) throw new TypeError("lost")
    return answer
  })
}

/** The next answer comes when it is let through. */
function holdBack(path: string) {
  const send = window.fetch.bind(window)
  let arrive = () => {}
  const isThere = new Promise<void>((done) => {
    arrive = done
  })
  // The request itself waits here, so the service hears of it only after the release.
  const slow = vi.spyOn(window, "fetch").mockImplementation(async (...request) => {
    if (String(request[0]).endsWith(path)) await isThere
    return send(...request)
  })
  // Later requests go straight through, and the one held back goes on with the `send` it already
  // has.
  return () => {
    slow.mockRestore()
    arrive()
  }
}

/**
 * The login is random, so that accounts of different tests don't collide. The captcha is ticked
 * first and can be solved while the rest is typed.
 */
async function fillForm() {
  await field("Я не робот").click()
  await field("Почта").fill("anna@example.com")
  await field("Логин для входа").fill(`in.${crypto.randomUUID().slice(0, 8)}`)
  await field(/^Пароль/).fill("Дождь в Туле")
  await field("Повторите пароль").fill("Дождь в Туле")
  await field("Я принимаю").click()
}

test("what is wrong with the form comes into sight each time", async () => {
  // A low window, in which the message and the name field may not fit together.
  await page.viewport(390, 500)
  await render(<AuthScreen initialTab="register" onAuth={() => {}} />)
  await fillForm()
  // Both names are refused. The second round shows that the message is scrolled to again and not
  // just when it first appears.
  for (const name of ["ab", "a"]) {
    await field(/^@имя/).fill(name)
    await userEvent.keyboard("{Enter}")
    await expect.element(page.getByRole("alert")).toBeInViewport()
  }
})

test("nothing but the person's word takes a new recovery code away", async () => {
  const onAuth = vi.fn()
  const onClose = vi.fn()
  // Left by an invitation; the end of this test checks that the registration has used it up.
  localStorage.setItem("vm_ref", "masha")
  await render(<AuthScreen initialTab="register" onAuth={onAuth} onClose={onClose} />)
  // Set before the form is filled, as ticking the box is what starts the captcha's request.
  const arrive = holdBack("/api/captcha")
  await fillForm()
  await button("Создать аккаунт").click()
  await expect.element(page.getByRole("alert")).toHaveTextContent("Подтвердите, что вы не робот")
  // The press counts all the same.
  arrive()
  await expect.element(page.getByText("Сохраните код восстановления")).toBeVisible()

  await userEvent.keyboard("{Escape}")
  // The corner of the backdrop, away from the sheet in front of it.
  await userEvent.click(document.querySelector(".sheet-backdrop")!, { position: { x: 2, y: 2 } })
  expect(onClose).not.toHaveBeenCalled()
  // The account exists, but the session is not in force until the person confirms having saved the
  // code.
  expect(isSignedIn()).toBe(false)
  await button("Я сохранил код").click()
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
  expect(isSignedIn()).toBe(true)
  // Whoever registers here next was invited by somebody else.
  expect(localStorage.getItem("vm_ref")).toBeNull()
})

test("a page left at the recovery code leaves no device behind, and comes back to the sign-in", async () => {
  const onAuth = vi.fn()
  await render(<AuthScreen initialTab="register" onAuth={onAuth} />)
  await fillForm()
  await button("Создать аккаунт").click()
  await expect.element(page.getByText("Сохраните код восстановления")).toBeVisible()
  // What a browser fires when it puts a page into its back/forward cache and takes it out again.
  for (const type of ["pagehide", "pageshow"]) dispatchEvent(new PageTransitionEvent(type, { persisted: true }))
  // More than one button has this name, and the last one submits the form. Login and password are
  // still filled in.
  await button("Войти").last().click()
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
  // Just the session of this sign-in: the one from the registration has been ended.
  expect((await api<SessionsReply>("/api/sessions")).sessions).toHaveLength(1)
})

test("an account whose answer was lost is there at the next press, with its recovery code", async () => {
  const onAuth = vi.fn()
  await render(<AuthScreen initialTab="register" onAuth={onAuth} />)
  await fillForm()
  // The account is made on the service, but the page believes that the connection failed.
  const lossy = loseAnswer("/api/auth/register")
  await button("Создать аккаунт").click()
  await expect.element(page.getByRole("alert")).toHaveTextContent("Нет соединения с сервером")
  lossy.mockRestore()
  // The captcha has to be solved again for the second attempt.
  await field("Я не робот").click()
  await button("Создать аккаунт").click()
  await button("Я сохранил код").click()
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
  // The service holds the public key that belongs to the key on this device. A key made anew at
  // the second press would not match the account from the first.
  expect(await api("/api/me")).toMatchObject({ user: { identity_pub: myIdentityPub() } })
})

test("a layer that was closed goes on where it was: with what was typed, and with the account that it had made", async () => {
  const onAuth = vi.fn()
  // Closing takes the whole screen out of the page, so what is still there later was kept outside
  // of it.
  const open = () => render(<AuthScreen initialTab="register" onAuth={onAuth} onClose={() => void cleanup()} />)
  await open()
  await fillForm()
  const lossy = loseAnswer("/api/auth/register")
  await button("Создать аккаунт").click()
  await expect.element(page.getByRole("alert")).toHaveTextContent("Нет соединения с сервером")
  lossy.mockRestore()
  await button("Закрыть").click()

  await open()
  // The address is kept, while the passwords have to be typed again.
  await expect.element(field("Почта")).toHaveValue("anna@example.com")
  for (const name of [/^Пароль/, "Повторите пароль"]) {
    await expect.element(field(name)).toHaveValue("")
    await field(name).fill("Дождь в Туле")
  }
  await field("Я не робот").click()
  // The login is the same as before and already taken on the service, so this works only if the
  // account is recognised as the one just made.
  await button("Создать аккаунт").click()
  await button("Я сохранил код").click()
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
})

test("a sign-in whose answer was lost leaves no second session behind, nor does one made anew", async () => {
  const { login, password } = await newPerson(getBase())
  const onAuth = vi.fn()
  const enter = async () => {
    await render(<AuthScreen onAuth={onAuth} />)
    await field("Логин").fill(login)
    await field(/^Пароль/).fill(password)
    await userEvent.keyboard("{Enter}")
  }
  const countSessions = async () => (await api<SessionsReply>("/api/sessions")).sessions.length
  // The service opens a session that the page never learns of.
  const lossy = loseAnswer("/api/auth/login")
  await enter()
  await expect.element(page.getByRole("alert")).toHaveTextContent("Нет соединения с сервером")
  lossy.mockRestore()
  await userEvent.keyboard("{Enter}")
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
  // The one from `newPerson` and the one from the second press: the session of the lost answer is
  // gone.
  expect(await countSessions()).toBe(2)

  // The device is still signed in when it enters again, and the new session has to replace the old
  // one instead of being added to it.
  await cleanup()
  await enter()
  await expect.poll(() => onAuth).toHaveBeenCalledTimes(2)
  await expect.poll(countSessions).toBe(2)
})

test("a layer can be closed while its sign-in is on the way, which leaves no session behind", async () => {
  const { login, password } = await newPerson(getBase())
  const onAuth = vi.fn()
  const enter = async () => {
    await render(<AuthScreen onAuth={onAuth} onClose={() => void cleanup()} />)
    await field("Логин").fill(login)
    await field(/^Пароль/).fill(password)
    await userEvent.keyboard("{Enter}")
  }
  const send = window.fetch.bind(window)
  let arrive = () => {}
  const late = vi.spyOn(window, "fetch").mockImplementation(async (...request) => {
    const answer = await send(...request)
    // The service has answered, so its session exists, but the page doesn't get the answer until
    // `arrive` is called.
    if (String(request[0]).endsWith("/login")) await new Promise<void>((done) => (arrive = done))
    return answer
  })
  await enter()
  // The layer must not be closed before the request has left.
  await expect.poll(() => late.mock.calls.some(([url]) => String(url).endsWith("/login"))).toBe(true)
  await button("Закрыть").click()
  // The second sign-in goes through undisturbed, while the first answer is still held.
  late.mockRestore()

  await enter()
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
  const countSessions = async () => (await api<SessionsReply>("/api/sessions")).sessions.length
  // The session from `newPerson`, the one whose answer is held, and the new one.
  expect(await countSessions()).toBe(3)
  arrive()
  // The late answer belongs to a closed layer: its session is ended, and `onAuth` is not called a
  // second time.
  await expect.poll(countSessions).toBe(2)
  expect(onAuth).toHaveBeenCalledOnce()
})

test("a sign-in that waits for another device gives way to the recovery code", async () => {
  const { login, password, tokens, user } = await newPerson(getBase())
  // Signed in just long enough to turn the approval on.
  saveSession(tokens)
  await api("/api/me/login-approval", { method: "POST", body: { on: true } })
  clearSession()

  const onAuth = vi.fn()
  await render(<AuthScreen onAuth={onAuth} />)
  // Spaces around the login and capital letters must not matter.
  await field("Логин").fill(` ${login.toUpperCase()} `)
  await field(/^Пароль/).fill(password)
  await userEvent.keyboard("{Enter}")
  await button("У меня есть код восстановления").click()
  await field("Код восстановления").fill(tokens.recovery_code!)
  await expect.element(button("Войти").last()).toBeEnabled()
  // Turning to the code ends the waiting by choice, so it is not shown as an error.
  expect(page.getByRole("alert").query()).toBeNull()
  await button("Войти").last().click()
  await expect.poll(() => onAuth).toHaveBeenCalledWith(expect.objectContaining({ id: user.id }))
})

test("who gives up waiting for another device is not let in by a late answer", async () => {
  const { login, password, tokens } = await newPerson(getBase())
  // This session stays, as it is what allows the waiting sign-in and counts the sessions below.
  saveSession(tokens)
  await api("/api/me/login-approval", { method: "POST", body: { on: true } })

  const onAuth = vi.fn()
  const send = window.fetch.bind(window)
  let arrive = () => {}
  // At the first poll the sign-in is allowed, and the answer that grants it is fetched but held
  // back. The call to decide passes through this same spy, which lets it go because its path
  // doesn't end in /poll.
  const late = vi.spyOn(window, "fetch").mockImplementation(async (url, init) => {
    if (!String(url).endsWith("/poll")) return send(url, init)
    // The id stands just before the last part: /pending/7/poll gives 7.
    const id = String(url).split("/").at(-2)
    await api(`/api/auth/pending/${id}/decide`, { method: "POST", body: { allow: true } })
    const answer = await send(url, init)
    await new Promise<void>((done) => (arrive = done))
    return answer
  })
  await render(<AuthScreen onAuth={onAuth} />)
  await field("Логин").fill(login)
  await field(/^Пароль/).fill(password)
  await userEvent.keyboard("{Enter}")
  const countSessions = async () => (await api<SessionsReply>("/api/sessions")).sessions.length
  // The service has already let the new device in, though the screen still shows it as waiting.
  await expect.poll(countSessions).toBe(2)
  await button("Отмена").click()
  await expect.element(page.getByRole("alert")).toHaveTextContent("Вход отменён")
  await expect.element(button("Войти").last()).toBeEnabled()
  await expect.poll(() => late.mock.calls.some(([url]) => String(url).endsWith("/poll"))).toBe(true)
  arrive()
  // The answer that comes after the cancellation is used only to end its session again.
  await expect.poll(countSessions).toBe(1)
  late.mockRestore()
  expect(onAuth).not.toHaveBeenCalled()
})

test("a device that can't keep the session says so, and lets the person in once it can", async () => {
  const { login, password } = await newPerson(getBase())
  const onAuth = vi.fn()
  // The real method, which the replacement needs for every other key.
  const { setItem } = Storage.prototype
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(function (this: Storage, key, value) {
    // Only this key fails, so the session is stored in part, as on a device that runs full in
    // between.
    if (key === "vm_user") throw new DOMException("full", "QuotaExceededError")
    setItem.call(this, key, value)
  })
  await render(<AuthScreen onAuth={onAuth} />)
  await field("Логин").fill(login)
  await field(/^Пароль/).fill(password)
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("alert")).toHaveTextContent("на устройстве нет места")
  // What was stored before the failure must not count as being signed in.
  expect(isSignedIn()).toBe(false)
  full.mockRestore()
  // The form still holds what was typed, so pressing Enter again is enough.
  await userEvent.keyboard("{Enter}")
  await expect.poll(() => onAuth).toHaveBeenCalledOnce()
})
