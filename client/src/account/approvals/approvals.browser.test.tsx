/*
 * Tests the sign-in questions and the password dialog in a browser, with a real account on the
 * test service. Requests go over the network, while the socket is replaced by a small map of
 * handlers through which a test emits events itself. That lets a test choose the order in which a
 * loaded list, an event and a decision arrive. The account and its session are made once and
 * shared, so a setting that one test turns on is still on in the next.
 */
import type { AuthReply, LoginApprovalRequest, PendingLogin } from "@contract/auth.ts"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import { raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { api, authKeyFor } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { saveSession } from "@/core/net/session.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { isTooSoon } from "@/core/ui/too-soon.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { LoginApprovals } from "./login-approvals.tsx"
import { PasswordConfirmHost } from "./password-confirm-host.tsx"

/**
 * Runs before any test. The saved session is what signs the `api` calls below, except those with
 * `auth: false`.
 */
const { tokens, user, login, password } = await newPerson(getBase())
saveSession(tokens)
// The page counts as focused whichever window is really in front.
beforeEach(() => void vi.spyOn(document, "hasFocus").mockReturnValue(true))
afterEach(() => void vi.useRealTimers())

/**
 * One handler per event: a later `on` for the same name replaces the earlier one. An event without
 * a handler is dropped silently by `emit`.
 */
const handlers = new Map<string, (payload: unknown) => void>()
const on = (event: string, handler: (payload: unknown) => void) => {
  handlers.set(event, handler)
  return () => handlers.delete(event)
}
const emit = (event: string, payload: object) => handlers.get(event)?.(payload)

async function showApprovals() {
  // Only the two fields that the component reads, hence the cast.
  const app = createStore(() => ({ user, on })) as unknown as AppStore
  await render(
    <AppContext value={app}>
      <ToastProvider>
        <LoginApprovals />
      </ToastProvider>
    </AppContext>,
  )
}

/**
 * The server's form of a time: UTC, without zone or milliseconds. A time ending in T09:05:07.250Z
 * becomes one ending in " 09:05:07".
 */
const stamp = (inMs: number) => new Date(Date.now() + inMs).toISOString().slice(0, 19).replace("T", " ")
/**
 * Open for ten minutes unless a test says otherwise: `more` comes last and wins.
 */
const request = (more: Partial<LoginApprovalRequest>): LoginApprovalRequest => ({
  id: "1",
  user_id: user.id,
  username: user.username,
  device: "Windows",
  ip: "",
  at: stamp(0),
  expires_at: stamp(600_000),
  trust: false,
  ...more,
})
const heading = (name: string) => page.getByRole("heading", { name })
const button = (name: string) => page.getByRole("button", { name })
/** As a person does who has read what appeared. */
async function press(name: string) {
  // Presses right after something has appeared are ignored, so an honest one has to wait until
  // that is over.
  await expect.poll(isTooSoon).toBe(false)
  await button(name).click()
}

test("a press that was meant for something else lets nobody in, and leaves the question", async () => {
  // Timeouts stand still, so nothing that waits on one can run out between the question's
  // appearance and the press, however slow the browser is.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  await showApprovals()
  for (const id of ["first", "second"]) {
    emit("login:pending", request({ id, device: id }))
    await expect.element(page.getByText(id)).toBeVisible()
    // `force` skips the checks that would otherwise delay the click.
    await button("Разрешить вход").click({ force: true })
    await userEvent.keyboard("{Escape}")
    // Had the press or the key only been delayed, the question would be gone after this second.
    await vi.advanceTimersByTimeAsync(1000)
    await expect.element(page.getByText(id)).toBeVisible()
    // Takes the question away, so that the next round starts with an empty queue.
    emit("login:decided", { id })
  }
})

test("a waiting sign-in is asked about once, whichever way it comes, and not after it was decided", async () => {
  const auth_key = await authKeyFor(password)
  // From now on a correct password alone gives a waiting sign-in instead of a session. It stays so
  // until the last test turns it off.
  await api("/api/me/login-approval", { method: "POST", body: { on: true } })
  const enter = (device: string) =>
    api<PendingLogin>("/api/auth/login", { method: "POST", auth: false, body: { login, auth_key, device } })
  // Both wait before the component is there, so they can reach it only through the list it loads.
  const first = await enter("Первый")
  const second = await enter("Второй")
  await showApprovals()
  await expect.element(page.getByText("Первый")).toBeVisible()
  // The same id as in the loaded list: the question on the screen has to change, not be asked a
  // second time.
  emit("login:pending", request({ id: first.login_id, device: "Первый", trust: true }))
  await expect.element(page.getByText("Если разрешите, устройство станет доверенным")).toBeVisible()

  await press("Разрешить вход")
  await expect.element(page.getByText("Второй")).toBeVisible()
  // The waiting device asks with its own secret. That it gets a user proves that the decision
  // reached the service, not just the screen.
  const answer = await api<AuthReply>(`/api/auth/login/pending/${first.login_id}/poll`, {
    method: "POST",
    auth: false,
    body: { secret: first.secret },
  })
  expect(answer.user.id).toBe(user.id)

  // Only the event says so: on the service this request is still open, so each list loaded from
  // now on contains it.
  emit("login:decided", { id: second.login_id })
  await expect.element(heading("Кто-то входит в ваш аккаунт")).not.toBeInTheDocument()
  // The list that is loaded now still holds the second request: it may be on its way when the answer comes.
  raise("vm:socket-connect")
  const third = await enter("Третий")
  raise("vm:socket-connect")
  await expect.element(page.getByText("Третий")).toBeVisible()
  // If the second request had come back, it would still be in the queue after this press and the
  // heading would stay.
  await press("Отклонить")
  await expect.element(heading("Кто-то входит в ваш аккаунт")).not.toBeInTheDocument()
  const body = { secret: third.secret }
  const path = `/api/auth/login/pending/${third.login_id}/poll`
  expect(await api(path, { method: "POST", auth: false, body })).toEqual({ status: "denied" })
})

test("another account's sign-in says whose it is; what has run out goes by itself", async () => {
  // Only the interval is faked: Date goes on as usual, and the expiry check runs when the test
  // moves the time.
  vi.useFakeTimers({ toFake: ["setInterval"] })
  await showApprovals()
  // It begins and ends at the same moment, so it has run out at once but stays visible until the
  // next check.
  emit("login:pending", request({ id: "old", device: "Просроченный", expires_at: stamp(0) }))
  // This device's clock is an hour ahead.
  const times = { at: stamp(-3_600_000), expires_at: stamp(-3_000_000) }
  // Its end is 50 minutes ago by this clock, yet it was given 3,600,000 - 3,000,000 ms, which is
  // ten minutes. It must survive the check that removes the other one.
  emit("login:pending", request({ id: "new", user_id: user.id + 1, username: "boris", ...times }))
  await expect.element(page.getByText("Просроченный")).toBeVisible()
  vi.advanceTimersByTime(15_000)
  await expect.element(heading("@boris входит в аккаунт")).toBeVisible()
  await expect.element(page.getByText("поэтому решает владелец")).toBeVisible()
})

test("a request that needs the password goes on with it, and none waits for ever", async () => {
  const { unmount } = await render(<PasswordConfirmHost />)
  // A refusal becomes its code, so that a test can compare it like an answer.
  const ask = () =>
    api("/api/me/login-approval", { method: "POST", body: { on: false } }).catch(({ code }: { code: string }) => code)
  const field = page.getByPlaceholder("Пароль от аккаунта")
  const first = ask()
  await expect.element(field).toBeVisible()
  await expect.element(page.getByText("с открытого чужими руками приложения")).toBeVisible()
  // The dialog has room for one question, so the second one cancels the first.
  const second = ask()
  expect(await first).toBe("PASSWORD_CANCELLED")

  // With an empty field this press does nothing: the dialog stays and the request keeps waiting.
  await press("Подтвердить")
  await field.fill(password)
  await userEvent.keyboard("{Enter}")
  expect(await second).toMatchObject({ on: false })
  await expect.element(field).not.toBeInTheDocument()

  // The password typed for the request before must not be left in the field.
  const left = ask()
  await expect.element(field).toHaveValue("")
  // Without the dialog nobody could answer any more, so leaving has to count as a refusal.
  await unmount()
  expect(await left).toBe("PASSWORD_CANCELLED")
})
