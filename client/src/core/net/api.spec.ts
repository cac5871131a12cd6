/*
 * Tests the client's API layer in real tabs, against a test service reached through two mirrors.
 * The tabs share one browser context, and so its storage, which lets a test play several tabs of
 * one person. Trouble is made by spoiling tokens, by routes that abort, hang or drop answers, and
 * by orders to the service through `service.tell`. Results are checked together with the recorded
 * requests: their number shows the repeats, and their idempotency keys show which of them belong
 * to one operation.
 */
import type { BrowserContext, Page, Request } from "playwright/test"
import { test as base, expect, openTab } from "../../../../tests/harness/page.ts"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { newKey, sealFor } from "../base/crypto.ts"

interface Fixtures {
  ann: Person
  /** Tabs of one browser, signed in as her. */
  tab: Page
  second: Page
  /** What the browser sends to that path from now on. */
  watch: (path: string) => Request[]
}

async function openAs(person: Person, context: BrowserContext): Promise<Page> {
  // A session would send requests of its own.
  await context.addInitScript(() => Object.assign(window, { idle: true }))
  // Opened after the init script is registered, since a page runs only the scripts known when it
  // loads.
  const tab = await context.newPage()
  await tab.goto("/")
  // The page must be loaded first: `core` and the storage of its origin exist only then.
  await tab.evaluate((tokens) => core.session.saveSession(tokens), person.tokens)
  return tab
}

const test = base.extend<Fixtures>({
  ann: async ({ service }, use) => use(await newPerson(service.origin)),
  tab: async ({ ann, context }, use) => use(await openAs(ann, context)),
  second: async ({ ann, context }, use) => use(await openAs(ann, context)),
  // Listens on the whole context, so requests of both tabs count, whichever mirror they go to. The
  // returned array keeps growing; requests made before the call aren't in it.
  watch: ({ context }, use) =>
    use((path) => {
      const seen: Request[] = []
      context.on("request", (request) => {
        // Preflights are left out, or a cross-origin post would count twice. Comparing the path
        // alone ignores host and query.
        if (request.method() !== "OPTIONS" && new URL(request.url()).pathname === path) seen.push(request)
      })
      return seen
    }),
})
// Two mirrors let one die while the other lives, and the limit of 2 MB lets a form of 3 MB be
// refused.
test.use({ screens: "none", mirrorCount: 2, maxFileMb: 2 })

/**
 * Leaves the tab no working access token, neither its own nor the shared one, so its next call has
 * to refresh. The refresh token isn't touched, and the tests rely on that.
 */
const expire = (tab: Page) =>
  tab.evaluate(() => {
    core.session.saveSession({ access_token: "out.of.date" })
    localStorage.removeItem("vm_access_shared")
  })

/**
 * A group with its creator as the only member: the fresh key is sealed for that person alone. It
 * is built outside the page and passed in as plain data.
 */
function groupOf(person: Person, name: string) {
  const sealed_key = sealFor(person.identity.priv, person.user.identity_pub!, newKey())
  return { name, member_ids: [], keys: [{ user_id: person.user.id, sealed_key, key_version: 1 }] }
}

const createGroup = (tab: Page, body: object) =>
  tab.evaluate((body) => core.api.api("/api/chats/group", { method: "POST", body }), body)

const groupNames = (tab: Page) =>
  tab.evaluate(async () => {
    const { chats } = await core.api.api<{ chats: { type: string; name: string }[] }>("/api/chats")
    // Only groups are compared, so other kinds of chat can't disturb the expected names.
    return chats.filter(({ type }) => type === "group").map(({ name }) => name)
  })

const keysOf = (requests: Request[]) => requests.map((request) => request.headers()["idempotency-key"])

test("tabs that start together, or whose tokens ran out together, take one new token for all of them", async ({
  ann,
  second,
  tab,
  watch,
}) => {
  const refreshes = watch("/api/auth/refresh")
  const posts = watch("/api/chats/group")
  // Both tabs lose their tokens before any call starts; otherwise one could still work with a good
  // token and the refresh wouldn't be contested.
  await Promise.all([expire(tab), expire(second)])
  await Promise.all([
    createGroup(tab, groupOf(ann, "A")),
    groupNames(tab),
    createGroup(second, groupOf(ann, "B")),
    groupNames(second),
  ])
  // Sorted because the two groups are created at the same time, in no fixed order.
  expect((await groupNames(tab)).sort()).toEqual(["A", "B"])
  expect(refreshes).toHaveLength(1)
  // Refused and repeated: two posts for each group, each pair under one key.
  expect(posts).toHaveLength(4)
  expect(new Set(keysOf(posts)).size).toBe(2)

  // A kill takes the browser back to a token that it stored minutes ago: each new one more would end the session.
  const more = await Promise.all([openTab(tab), openTab(tab)])
  await Promise.all(more.map(groupNames))
  expect(refreshes).toHaveLength(1)
})

test("an answer lost on its way is fetched again, not the work done again", async ({ ann, service, tab }) => {
  // The service does the work but its answer is lost. The repeated post must bring back the first
  // result: a second run would list "A" twice.
  await service.tell("lose-next", { method: "POST", path: "/api/chats/group" })
  await createGroup(tab, groupOf(ann, "A"))
  expect(await groupNames(tab)).toEqual(["A"])

  // Two rounds, because the second must refresh with what the first one recovered after its lost
  // answer.
  for (const _ of [1, 2]) {
    await expire(tab)
    await service.tell("lose-next", { method: "POST", path: "/api/auth/refresh" })
    expect(await groupNames(tab)).toEqual(["A"])
  }
})

test("a tab that finds another account signed in starts anew and repeats nothing as that person", async ({
  ann,
  second,
  service,
  tab,
}) => {
  const ben = await newPerson(service.origin)
  await tab.evaluate(async (tokens) => {
    // Read before `clearSession`, since the logout needs it in its body; `auth: false` sends the
    // call without the access token.
    const refresh_token = core.session.getRefreshToken()
    await core.api.api("/api/auth/logout", { method: "POST", auth: false, body: { refresh_token } })
    core.session.clearSession()
    core.session.saveSession(tokens)
  }, ben.tokens)
  // Waiting starts before the call that causes the reload, or the event could pass unnoticed.
  const reloaded = second.waitForEvent("load")
  // The outcome of this call is left open, as the reload may cut it off. What counts is checked
  // below: nothing was created under the new account.
  await createGroup(second, groupOf(ann, "Для Анны")).catch(() => {})
  await reloaded
  // A loaded page may not have set up `core` yet.
  await second.waitForFunction(() => "core" in window)
  expect(await second.evaluate(() => core.api.api("/api/me"))).toMatchObject({ user: { id: ben.user.id } })
  expect(await groupNames(second)).toEqual([])
  expect(await tab.evaluate(() => core.session.isSignedIn())).toBe(true)
})

test("what one person sent is not sent again as the next, nor does its refusal end the next one's session", async ({
  ann,
  context,
  service,
  tab,
  watch,
}) => {
  const ben = await newPerson(service.origin)
  const posts = watch("/api/chats/group")
  // Resolves once the post has arrived, with a function that refuses it. Until that function is
  // called the request hangs, which leaves time to change the account.
  const answer = new Promise<() => void>((resolve) => {
    const body = { error: "Сеанс завершён", code: "SESSION_TERMINATED" }
    void context.route("**/api/chats/group", (route) => resolve(() => route.fulfill({ status: 401, json: body })))
  })
  const late = createGroup(tab, groupOf(ann, "Для Анны"))
  const refuse = await answer
  // The account changes while the first person's post is still on its way.
  await tab.evaluate((tokens) => core.session.saveSession(tokens), ben.tokens)
  refuse()
  await expect(late).rejects.toThrow("Сеанс завершён")
  // One post in all: after the refusal it isn't repeated with the new person's token.
  expect(posts).toHaveLength(1)
  expect(await tab.evaluate(() => core.api.api("/api/me"))).toMatchObject({ user: { id: ben.user.id } })
})

test("a session ended by the server ends here; one that only can't be reached stays", async ({
  ann,
  context,
  second,
  service,
  tab,
}) => {
  // Picks plain fields inside the page, because an error thrown out of `evaluate` loses its own
  // ones, such as `status` and `code`.
  const failure = (tab: Page) =>
    tab.evaluate(() => core.api.api("/api/me").catch(({ message, status, code }) => ({ message, status, code })))
  await expire(tab)
  // A 502 says nothing about the session, so the failure has status 0 and the tab stays signed in.
  await context.route("**/api/auth/refresh", (route) => route.fulfill({ status: 502, body: "" }))
  expect(await failure(tab)).toEqual({
    message: "Нет связи с сервером — попробуйте ещё раз",
    status: 0,
    code: "OFFLINE",
  })
  expect(await tab.evaluate(() => core.session.isSignedIn())).toBe(true)
  await context.unroute("**/api/auth/refresh")

  // Sent from the test itself, so the tabs learn of the logout only from the server's next
  // refusal.
  await fetch(`${service.origin}/api/auth/logout`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ refresh_token: ann.tokens.refresh_token }),
  })
  expect(await failure(second)).toMatchObject({ status: 401, code: "SESSION_TERMINATED" })
  expect(await second.evaluate(() => core.session.isSignedIn())).toBe(false)
  // The session that it had in common with the other tab is gone from the storage.
  expect(await failure(tab)).toMatchObject({ status: 401 })
  expect(await tab.evaluate(() => core.session.getAccessToken())).toBeNull()
})

test("a dead mirror is left for the other one; with none alive the failure can be read", async ({
  ann,
  context,
  mirrors,
  tab,
  watch,
}) => {
  const before = await tab.evaluate(() => core.mirrors.getBase())
  const posts = watch("/api/chats/group")
  await context.route(`${before}/**`, (route) => route.abort())
  await createGroup(tab, groupOf(ann, "A"))
  expect(await tab.evaluate(() => core.mirrors.getBase())).not.toBe(before)
  expect(await groupNames(tab)).toEqual(["A"])
  // Checked before group "B" is tried, whose posts would bring a key of their own. One key here
  // means that the move to the other mirror repeated the same operation.
  expect(new Set(keysOf(posts)).size).toBe(1)

  // Now both mirrors abort, so a post and a GET alike must end in a readable error.
  for (const mirror of mirrors) await context.route(`${mirror.origin}/**`, (route) => route.abort())
  await expect(createGroup(tab, groupOf(ann, "B"))).rejects.toThrow("Нет соединения с сервером")
  await expect(groupNames(tab)).rejects.toThrow("Нет соединения с сервером")
})

test("a GET without an answer moves with the mirror, and is given up after three tries", async ({
  ann,
  context,
  tab,
  watch,
}) => {
  const [silent, alive] = await tab.evaluate(() => {
    const now = core.mirrors.getBase()
    return [now, core.mirrors.apiBases.find((base) => base !== now)!]
  })
  // A handler that does nothing leaves the request hanging, with neither an answer nor an error.
  await context.route(`${silent}/api/me`, () => {})
  const asked = tab.waitForRequest(`${silent}/api/me`)
  const answer = tab.evaluate(() => core.api.api("/api/me"))
  await asked
  // The mirror changes while the GET hangs. Its old address never answers, so the result can only
  // come from a repeat at the new one.
  await tab.evaluate((base) => {
    localStorage.setItem("vm_api_base", base)
    window.dispatchEvent(new CustomEvent("vm:base-changed", { detail: base }))
  }, alive)
  expect(await answer).toMatchObject({ user: { id: ann.user.id } })

  // From here both mirrors are silent for this path. `watch` starts after the first part, so the
  // count of three covers this call alone.
  await context.route(`${alive}/api/me`, () => {})
  const requests = watch("/api/me")
  const late = tab.evaluate(() => core.api.api("/api/me", { timeout: 200 }))
  await expect(late).rejects.toThrow("Сервер не отвечает")
  expect(requests).toHaveLength(3)
})

test("beside a healthy mirror nothing waits for a silent tab, nor is it done twice", async ({
  ann,
  context,
  tab,
  watch,
}) => {
  const silent = await tab.evaluate(() => core.mirrors.getBase())
  const posts = watch("/api/chats/group")
  // What it was told arrives; its answers don't.
  await context.route(`${silent}/**`, (route) => route.fetch().catch(() => {}))
  const made = tab.evaluate(
    (body) => {
      const { signal } = new AbortController()
      return core.api.api("/api/chats/group", { method: "POST", body, signal, timeout: 6000 })
    },
    groupOf(ann, "A"),
  )
  expect(await made).toMatchObject({ chat: { name: "A" } })
  expect(new Set(keysOf(posts)).size).toBe(1)
  // More than one post under one key: the silent mirror had passed the work on, and the repeat
  // elsewhere fetched its result. The list below shows a single "A".
  expect(posts.length).toBeGreaterThan(1)

  // Puts the silent mirror back as the stored choice, so that the loads start from a bad one
  // again.
  await tab.evaluate((base) => localStorage.setItem("vm_api_base", base), silent)
  const load = (wait: number) =>
    tab.evaluate(async (wait) => {
      const stop = new AbortController()
      const answer = core.api.api("/api/chats", { signal: stop.signal, timeout: 6000 })
      // With `wait` 0 the call is aborted at once and must fail as "AbortError", not move on to
      // another mirror. With 1 it runs until the healthy mirror answers.
      if (!wait) stop.abort()
      return answer.catch(({ name }) => name)
    }, wait)
  expect(await load(0)).toBe("AbortError")
  expect(await load(1)).toMatchObject({ chats: [{ name: "A" }] })
})

test("a press after lost answers does nothing again, the password's question between them, declined or mistyped", async ({
  ann,
  context,
  mirrors,
  tab,
  watch,
}) => {
  const path = "/api/auth/recovery-code"
  const posts = watch(path)
  // One loss for each mirror: with two, the first two posts that carry `auth_key` are lost, and
  // the third finds 0 and passes.
  let losses = mirrors.length
  await context.route(`**${path}`, async (route) => {
    const response = await route.fetch()
    // The server has already done the work when the answer is dropped. The order of the test
    // matters too: posts without `auth_key` don't use up a loss.
    if (route.request().postData()?.includes("auth_key") && losses-- > 0) await route.abort()
    else await route.fulfill({ response })
  })
  await tab.evaluate(() => {
    // Made once and kept in the page, so that the presses of separate `evaluate` calls share its
    // memory of the key.
    const once = core.effect.oneEffect()
    Object.assign(window, {
      press: (password: string | null) => {
        core.api.setPasswordPrompt(async () => password)
        return once("code", (idemKey) => core.api.api("/api/auth/recovery-code", { method: "POST", body: {}, idemKey }))
      },
    })
  })
  const press = (password: string | null) =>
    tab.evaluate((password) => (window as unknown as { press(p: string | null): object }).press(password), password)
  await expect(press(ann.password)).rejects.toThrow("Нет соединения с сервером")
  await expect(press(null)).rejects.toThrow("Операция отменена")
  expect(await press(ann.password)).toMatchObject({ recovery_code: expect.any(String) })
  // Three presses, lost, declined and successful, used two keys between them, so the last one got
  // the result of work already done.
  expect(new Set(keysOf(posts)).size).toBe(2)
  await expect(press("не тот")).rejects.toThrow("Неверный пароль")
  await press(ann.password)
  // Success ended the first effect, so the next press brings new keys. The mistyped press and the
  // right one after it add two together, which makes four.
  expect(new Set(keysOf(posts)).size).toBe(4)
})

test("a demand for the password is met once; declined, it does nothing", async ({ ann, tab }) => {
  const ask = (password: string | null) =>
    tab.evaluate(async (password) => {
      const asked: unknown[] = []
      // Stands in for the dialog: it notes each question and answers at once, with null for a
      // person who declines.
      core.api.setPasswordPrompt(async (text, options) => {
        asked.push([text, options.money])
        return password
      })
      const reply = await core.api
        .api<object>("/api/auth/recovery-code", { method: "POST", body: {} })
        .catch(({ message, code }) => ({ message, code }))
      return { asked, reply }
    }, password)
  // A list of exactly one entry, so the comparison also proves that a wrong password doesn't bring
  // the question up again.
  const question = [["Подтвердите операцию паролем", false]]
  expect(await ask(ann.password)).toEqual({
    asked: question,
    reply: expect.objectContaining({ recovery_code: expect.any(String) }),
  })
  expect(await ask("не тот")).toMatchObject({ asked: question, reply: { message: "Неверный пароль" } })
  expect(await ask(null)).toEqual({
    asked: question,
    reply: { message: "Операция отменена: без пароля её нельзя выполнить", code: "PASSWORD_CANCELLED" },
  })
})

test("a form reports its progress, moves to a living mirror, and is never sent when cancelled or too large", async ({
  ann,
  context,
  service,
  tab,
  watch,
}) => {
  const { chat } = (await createGroup(tab, groupOf(ann, "A"))) as { chat: { id: number } }
  const path = `/api/chats/${chat.id}/messages`
  const posts = watch(path)
  // Sends a form with a file of that many megabytes and returns the failure, or null, with the
  // last progress reported.
  const upload = (mb: number, cancelled = false) =>
    tab.evaluate(
      async ({ path, mb, cancelled }) => {
        const formData = new FormData()
        formData.set("type", "e2e")
        formData.set("content", btoa("x".repeat(72)))
        formData.set("client_id", crypto.randomUUID())
        formData.set("file", new Blob([new Uint8Array(mb * 1_048_576)]), "x.bin")
        const steps: number[] = []
        const stop = new AbortController()
        // Aborted before the call starts, so not a single post may leave the tab.
        if (cancelled) stop.abort()
        const options = { method: "POST", formData, signal: stop.signal, onUpload: (done: number) => steps.push(done) }
        const failure = await core.api.api(path, options).then(
          () => null,
          ({ message, status, code, cancelled }) => ({ message, status, code, cancelled }),
        )
        // Stays undefined when no progress was reported, and `toEqual` treats that as absent: the
        // cancelled upload below therefore also proves that none was.
        return { failure, last: steps.at(-1) }
      },
      { path, mb, cancelled },
    )
  expect(await upload(1, true)).toEqual({
    failure: { message: "Отправка отменена", status: 499, code: "CANCELLED", cancelled: true },
  })
  expect((await upload(3)).failure).toEqual({
    message: "Файл 3\u00a0МБ — можно до 2\u00a0МБ (с Premium — до 500\u00a0МБ)",
    status: 413,
    code: "FILE_TOO_BIG",
    cancelled: false,
  })
  // Covers both refusals above: the cancelled form and the one of 3 MB were stopped in the client.
  expect(posts).toHaveLength(0)

  const before = await tab.evaluate(() => core.mirrors.getBase())
  await context.route(`${before}/**`, (route) => route.abort())
  // The current mirror is dead, yet the form arrives by the other one and its progress ends at 1,
  // the whole.
  expect(await upload(1)).toEqual({ failure: null, last: 1 })
  expect(new Set(keysOf(posts)).size).toBe(1)

  await service.tell("premium", { user_id: ann.user.id, on: true })
  // The same 3 MB that were refused before now pass, without a reload of the tab.
  expect((await upload(3)).failure).toBeNull()
})

test("a form is given up when the connection falls silent", async ({ context, tab }) => {
  // The fake clock has to be in place before the call sets its timers, or `runFor` couldn't move
  // them.
  await tab.clock.install()
  let isAsked = () => {}
  const asked = new Promise<void>((resolve) => {
    isAsked = resolve
  })
  // The PATCH is noted and never answered; other methods on this path go on as usual.
  await context.route("**/api/me", (route) => (route.request().method() === "PATCH" ? isAsked() : route.fallback()))
  const saving = tab.evaluate(() => {
    const formData = new FormData()
    formData.set("display_name", "Анна")
    return core.api.api("/api/me", { method: "PATCH", formData }).catch(({ message }) => message)
  })
  // Time may run only once the request is out, so that the silence falls on a form already being
  // sent.
  await asked
  await tab.clock.runFor(60_000)
  expect(await saving).toBe("Сервер не отвечает")
})

test("a full disk costs nobody the session", async ({ tab }) => {
  await expire(tab)
  await tab.evaluate(() => {
    // From now on nothing can be stored, and the call below has to work with a new token that it
    // can't save.
    Storage.prototype.setItem = () => {
      throw new DOMException("full", "QuotaExceededError")
    }
  })
  expect(await groupNames(tab)).toEqual([])
  // The reload removes the broken `setItem` and the page's memory. What follows rests on what the
  // storage held before, which must still be good for a refresh.
  await tab.reload()
  await tab.waitForFunction(() => "core" in window)
  await expire(tab)
  expect(await groupNames(tab)).toEqual([])
})

test("a file is fetched as the signed-in user, and its refusal can be read", async ({ ann, tab, watch }) => {
  const refreshes = watch("/api/auth/refresh")
  await expire(tab)
  const text = await tab.evaluate(async () => (await core.uploads.apiBlob("/api/me")).text())
  expect(JSON.parse(text)).toMatchObject({ user: { id: ann.user.id } })
  expect(refreshes).toHaveLength(1)
  const gone = tab.evaluate(() => core.uploads.apiBlob("/api/users/999999"))
  // The server's own message comes through although the caller asked for a blob.
  await expect(gone).rejects.toThrow("Пользователь не найден")
})

test("how the mirrors answered is reported once", async ({ mirrors, tab, watch }) => {
  const reports = watch("/api/net/report")
  await tab.evaluate(async () => {
    await core.report.reportNetProbe()
    await core.report.reportNetProbe()
  })
  expect(reports).toHaveLength(1)
  const { results, platform } = reports[0]!.postDataJSON()
  // Both lists are sorted, so the order in which the mirrors answered doesn't matter.
  expect(results.map(({ base }: { base: string }) => base).sort()).toEqual(mirrors.map(({ origin }) => origin).sort())
  expect([results.every(({ ok }: { ok: boolean }) => ok), platform]).toEqual([true, "web"])
})
