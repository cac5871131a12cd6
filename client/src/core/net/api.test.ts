/*
 * Runs the client's network core in real browser tabs against a service started here, and checks
 * what survives lost answers, dead mirrors and changes of account. A test creates its people,
 * opens two tabs with `openTabs`, bends the network by context routes or the service's test route,
 * then compares what the tabs got with the requests that `watch` saw. `openTabs` has to run before
 * `watch` or a route, because it sets the shared `device` that both hang on. Distinct idempotency
 * keys tell a repeat from new work: several posts under one key are one action.
 */
import type { BrowserContext, Page, Request } from "playwright"
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest"
import { type RunningService, startService } from "../../../../service/start.ts"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { callTestRoute } from "../../../../tests/harness/service.ts"
import { openBrowsers } from "../../../../tests/harness/session-browsers.ts"
import { newKey, sealFor } from "../base/crypto.ts"

vi.setConfig({ testTimeout: 30_000, hookTimeout: 60_000 })

/**
 * Service, browsers and mirrors live for the whole file; `device` is replaced by each `openTabs`
 * and closed after each test.
 */
let service: RunningService
let browsers: Awaited<ReturnType<typeof openBrowsers>>
let device: BrowserContext
let mirrors: string[]

// Port 0 lets the system choose a free port, and two of them give the two mirrors that tests move
// between. The upload test depends on the limit of 2 MB: its 3 MB file must exceed it.
beforeAll(async () => {
  // Of its own: moving its clock disturbs no other test.
  service = await startService({ ports: [0, 0], test: true, maxFileMb: 2 })
  mirrors = service.origins
  browsers = await openBrowsers(mirrors, "core-page.ts")
})
afterAll(async () => {
  // If `beforeAll` failed halfway, these may still be undefined; without `?.` a second error would
  // be added to the real one.
  await browsers?.close()
  await service?.close()
})
// Closing the context also drops its routes and listeners, so a mirror blocked in one test is
// reachable in the next.
afterEach(() => device.close())

const tell = (route: string, body: object) => callTestRoute(mirrors[0]!, route, body)

async function openTabs(person: Person): Promise<[Page, Page]> {
  const first = await browsers.newPage()
  device = first.context()
  const pair: [Page, Page] = [first, await browsers.openTab(first)]
  // Runs in every tab, not just the first, so that each page has taken the session in before a
  // test begins.
  for (const tab of pair) await tab.evaluate((tokens) => core.session.saveSession(tokens), person.tokens)
  return pair
}

/**
 * Spoils the access token but passes no refresh token; the tests count on the stored one
 * remaining, so that the next call can renew the session.
 */
const expire = (tab: Page) =>
  tab.evaluate(() => {
    core.session.saveSession({ access_token: "out.of.date" })
    localStorage.removeItem("vm_access_shared")
  })

/**
 * A group with no other members: its new key is sealed with the person's own private key to their
 * own public key.
 */
function groupOf(person: Person, name: string) {
  const sealed_key = sealFor(person.identity.priv, person.user.identity_pub!, newKey())
  return { name, member_ids: [], keys: [{ user_id: person.user.id, sealed_key, key_version: 1 }] }
}

/**
 * Passes no `idemKey`, so `api` makes one for each call and keeps it through its own repeats. The
 * number of distinct keys therefore equals the number of calls, however many posts went out.
 */
const createGroup = (tab: Page, body: object) =>
  tab.evaluate((body) => core.api.api("/api/chats/group", { method: "POST", body }), body)

/**
 * Doubles as a check that the tab can still make a signed-in request. Chats of other types are
 * left out.
 */
const groupNames = (tab: Page) =>
  tab.evaluate(async () => {
    const { chats } = await core.api.api<{ chats: { type: string; name: string }[] }>("/api/chats")
    return chats.filter(({ type }) => type === "group").map(({ name }) => name)
  })

/** What went out to that path since. */
function watch(path: string): Request[] {
  // Returned while still empty and filled as requests leave, so the same array can be checked
  // again later in a test.
  const seen: Request[] = []
  device.on("request", (request) => {
    // Comparing the path alone counts tries on either mirror together. Preflights are skipped,
    // since they would inflate the counts.
    if (request.method() !== "OPTIONS" && new URL(request.url()).pathname === path) seen.push(request)
  })
  return seen
}

const keysOf = (requests: Request[]) => requests.map((request) => request.headers()["idempotency-key"])

test("tabs that start together, or whose tokens ran out together, take one new token for all of them", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [one, two] = await openTabs(ann)
  const refreshes = watch("/api/auth/refresh")
  const posts = watch("/api/chats/group")
  await Promise.all([expire(one), expire(two)])
  await Promise.all([
    createGroup(one, groupOf(ann, "A")),
    groupNames(one),
    createGroup(two, groupOf(ann, "B")),
    groupNames(two),
  ])
  expect((await groupNames(one)).sort()).toEqual(["A", "B"])
  expect(refreshes).toHaveLength(1)
  // Refused and repeated: two posts for each group, each pair under one key.
  expect(posts).toHaveLength(4)
  expect(new Set(keysOf(posts)).size).toBe(2)

  // A kill takes the browser back to a token that it stored minutes ago: each new one more would end the session.
  const more = await Promise.all([browsers.openTab(one), browsers.openTab(one)])
  await Promise.all(more.map(groupNames))
  expect(refreshes).toHaveLength(1)
})

test("an answer lost on its way is fetched again, not the work done again", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  // The service does the work, but its answer to the next such request never arrives.
  await tell("lose-next", { method: "POST", path: "/api/chats/group" })
  await createGroup(tab, groupOf(ann, "A"))
  // One "A", not two: the repeat went out under the same key.
  expect(await groupNames(tab)).toEqual(["A"])

  // The second round starts from the session that the first recovery left, so that one must be
  // good for a further refresh.
  for (const _ of [1, 2]) {
    await expire(tab)
    await tell("lose-next", { method: "POST", path: "/api/auth/refresh" })
    expect(await groupNames(tab)).toEqual(["A"])
  }
})

test("a tab that finds another account signed in starts anew and repeats nothing as that person", async () => {
  const [ann, ben] = await Promise.all([newPerson(mirrors[0]!), newPerson(mirrors[0]!)])
  const [one, two] = await openTabs(ann)
  await one.evaluate(async (tokens) => {
    // Has to be read before `clearSession`.
    const refresh_token = core.session.getRefreshToken()
    await core.api.api("/api/auth/logout", { method: "POST", auth: false, body: { refresh_token } })
    core.session.clearSession()
    core.session.saveSession(tokens)
  }, ben.tokens)
  // Listening starts before the call that causes the reload; otherwise the event could pass
  // unseen.
  const reloaded = two.waitForEvent("load")
  // The reload can tear the page away under this call, so its failure is accepted; the checks
  // below decide.
  await createGroup(two, groupOf(ann, "Для Анны")).catch(() => {})
  await reloaded
  await two.waitForFunction(() => "core" in window)
  expect(await two.evaluate(() => core.api.api("/api/me"))).toMatchObject({ user: { id: ben.user.id } })
  expect(await groupNames(two)).toEqual([])
  expect(await one.evaluate(() => core.session.isSignedIn())).toBe(true)
})

test("what one person sent is not sent again as the next, nor does its refusal end the next one's session", async () => {
  const [ann, ben] = await Promise.all([newPerson(mirrors[0]!), newPerson(mirrors[0]!)])
  const [tab] = await openTabs(ann)
  const posts = watch("/api/chats/group")
  // Resolves when the post reaches the route, with a function that sends the refusal. Until that
  // is called, the request hangs.
  const answer = new Promise<() => void>((resolve) => {
    const body = { error: "Сеанс завершён", code: "SESSION_TERMINATED" }
    void device.route("**/api/chats/group", (route) => resolve(() => route.fulfill({ status: 401, json: body })))
  })
  // Not awaited: its answer is released further down, so waiting here would never end.
  const late = createGroup(tab, groupOf(ann, "Для Анны"))
  const refuse = await answer
  await tab.evaluate((tokens) => core.session.saveSession(tokens), ben.tokens)
  refuse()
  await expect(late).rejects.toThrow("Сеанс завершён")
  // The account changed while the post was under way, so `api` skips the repeat after a 401. It
  // doesn't end the session either, because the refused token is no longer the current one.
  expect(posts).toHaveLength(1)
  expect(await tab.evaluate(() => core.api.api("/api/me"))).toMatchObject({ user: { id: ben.user.id } })
})

test("a session ended by the server ends here; one that only can't be reached stays", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [one, two] = await openTabs(ann)
  // The error is taken apart inside the page, because a rejection that crosses to the test
  // wouldn't keep its `status` and `code`.
  const failure = (tab: Page) =>
    tab.evaluate(() => core.api.api("/api/me").catch(({ message, status, code }) => ({ message, status, code })))
  await expire(one)
  // The refresh fails without a verdict on the session: no new token, yet still signed in, which
  // `api` turns into `OFFLINE` with status 0.
  await device.route("**/api/auth/refresh", (route) => route.fulfill({ status: 502, body: "" }))
  expect(await failure(one)).toEqual({
    message: "Нет связи с сервером — попробуйте ещё раз",
    status: 0,
    code: "OFFLINE",
  })
  expect(await one.evaluate(() => core.session.isSignedIn())).toBe(true)
  await device.unroute("**/api/auth/refresh")

  // Sent from the test's own process, so neither tab learns of the logout until the server refuses
  // it.
  await fetch(`${mirrors[0]}/api/auth/logout`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ refresh_token: ann.tokens.refresh_token }),
  })
  expect(await failure(two)).toMatchObject({ status: 401, code: "SESSION_TERMINATED" })
  expect(await two.evaluate(() => core.session.isSignedIn())).toBe(false)
})

test("a dead mirror is left for the other one; with none alive the failure can be read", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const before = await tab.evaluate(() => core.mirrors.getBase())
  const posts = watch("/api/chats/group")
  await device.route(`${before}/**`, (route) => route.abort())
  await createGroup(tab, groupOf(ann, "A"))
  expect(await tab.evaluate(() => core.mirrors.getBase())).not.toBe(before)
  expect(await groupNames(tab)).toEqual(["A"])
  // The try on the dead mirror and the one on the living mirror carry the same key.
  expect(new Set(keysOf(posts)).size).toBe(1)

  for (const mirror of mirrors) await device.route(`${mirror}/**`, (route) => route.abort())
  await expect(createGroup(tab, groupOf(ann, "B"))).rejects.toThrow("Нет соединения с сервером")
  await expect(groupNames(tab)).rejects.toThrow("Нет соединения с сервером")
})

test("a GET without an answer moves with the mirror, and is given up after three tries", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const [silent, alive] = await tab.evaluate(() => {
    const now = core.mirrors.getBase()
    return [now, core.mirrors.apiBases.find((base) => base !== now)!]
  })
  // A handler that neither answers nor aborts leaves the request hanging.
  await device.route(`${silent}/api/me`, () => {})
  const asked = tab.waitForRequest(`${silent}/api/me`)
  const answer = tab.evaluate(() => core.api.api("/api/me"))
  // The base may change only once the request is out; earlier, the call would simply start on the
  // living mirror.
  await asked
  await tab.evaluate((base) => {
    localStorage.setItem("vm_api_base", base)
    window.dispatchEvent(new CustomEvent("vm:base-changed", { detail: base }))
  }, alive)
  expect(await answer).toMatchObject({ user: { id: ann.user.id } })

  await device.route(`${alive}/api/me`, () => {})
  const requests = watch("/api/me")
  const late = tab.evaluate(() => core.api.api("/api/me", { timeout: 200 }))
  await expect(late).rejects.toThrow("Сервер не отвечает")
  // Now both mirrors are silent. With 200 ms for each try the call gives up soon, and `watch`
  // counts the tries on both together.
  expect(requests).toHaveLength(3)
})

test("beside a healthy mirror nothing waits for a silent one, nor is it done twice", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const silent = await tab.evaluate(() => core.mirrors.getBase())
  const posts = watch("/api/chats/group")
  // What it was told arrives; its answers don't.
  await device.route(`${silent}/**`, (route) => route.fetch().catch(() => {}))
  const made = tab.evaluate(
    (body) => {
      // Never aborted: the call just has to run with a caller's signal present.
      const { signal } = new AbortController()
      return core.api.api("/api/chats/group", { method: "POST", body, signal, timeout: 2500 })
    },
    groupOf(ann, "A"),
  )
  expect(await made).toMatchObject({ chat: { name: "A" } })
  expect(new Set(keysOf(posts)).size).toBe(1)
  expect(posts.length).toBeGreaterThan(1)

  // The post above may have moved the tab to the other mirror, so the silent one is put back as
  // the stored base.
  await tab.evaluate((base) => localStorage.setItem("vm_api_base", base), silent)
  // 0 aborts right after the call has started, 1 lets it finish. The abort must surface under its
  // own name, not as a network failure.
  const load = (wait: number) =>
    tab.evaluate(async (wait) => {
      const stop = new AbortController()
      const answer = core.api.api("/api/chats", { signal: stop.signal, timeout: 2500 })
      if (!wait) stop.abort()
      return answer.catch(({ name }) => name)
    }, wait)
  expect(await load(0)).toBe("AbortError")
  expect(await load(1)).toMatchObject({ chats: [{ name: "A" }] })
})

test("a press after lost answers does nothing again, the password's question between them; a refusal ends its key", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const path = "/api/auth/recovery-code"
  const posts = watch(path)
  // One press tries each mirror, so two losses make the whole first press fail.
  let losses = mirrors.length
  await device.route(`**${path}`, async (route) => {
    const response = await route.fetch()
    // Requests without `auth_key` pass, so the demand for a password still arrives. The fetch
    // comes before the abort: the server has done the work whose answer is lost.
    if (route.request().postData()?.includes("auth_key") && losses-- > 0) await route.abort()
    else await route.fulfill({ response })
  })
  await tab.evaluate(() => {
    // Kept on `window` because the key must outlive a single press, and each press is a separate
    // `evaluate`.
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
  // Three presses, two keys: K for the request without a password and K-confirmed for the one with
  // it. The third press repeats both and gets the answer that was lost.
  expect(new Set(keysOf(posts)).size).toBe(2)
  await expect(press("не тот")).rejects.toThrow("Неверный пароль")
  await press(ann.password)
  // Success ended the first key, so the wrong password brings a second pair (4), and its refusal a
  // third (6).
  expect(new Set(keysOf(posts)).size).toBe(6)
})

test("a demand for the password is met once; declined, it does nothing", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const ask = (password: string | null) =>
    tab.evaluate(async (password) => {
      // Records each prompt; a single entry in the result shows that the person was asked once.
      const asked: unknown[] = []
      core.api.setPasswordPrompt(async (text, options) => {
        asked.push([text, options.money])
        return password
      })
      const reply = await core.api
        .api<object>("/api/auth/recovery-code", { method: "POST", body: {} })
        .catch(({ message, code }) => ({ message, code }))
      return { asked, reply }
    }, password)
  const question = [["Подтвердите операцию паролем", false]]
  expect(await ask(ann.password)).toEqual({
    asked: question,
    reply: expect.objectContaining({ recovery_code: expect.any(String) }),
  })
  // No second question: the repeated body already holds `auth_key`, so `api` passes the refusal
  // on.
  expect(await ask("не тот")).toMatchObject({ asked: question, reply: { message: "Неверный пароль" } })
  expect(await ask(null)).toEqual({
    asked: question,
    reply: { message: "Операция отменена: без пароля её нельзя выполнить", code: "PASSWORD_CANCELLED" },
  })
})

test("a form reports its progress, moves to a living mirror, and is never sent when cancelled or too large", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const { chat } = (await createGroup(tab, groupOf(ann, "A"))) as { chat: { id: number } }
  const path = `/api/chats/${chat.id}/messages`
  const posts = watch(path)
  const upload = (mb: number, cancelled = false) =>
    tab.evaluate(
      async ({ path, mb, cancelled }) => {
        const formData = new FormData()
        formData.set("type", "e2e")
        formData.set("content", btoa("x".repeat(72)))
        formData.set("client_id", crypto.randomUUID())
        // 3 gives 3,145,728 bytes, above the limit of 2,097,152; 1 stays below it.
        formData.set("file", new Blob([new Uint8Array(mb * 1_048_576)]), "x.bin")
        const steps: number[] = []
        const stop = new AbortController()
        if (cancelled) stop.abort()
        const options = { method: "POST", formData, signal: stop.signal, onUpload: (done: number) => steps.push(done) }
        const failure = await core.api.api(path, options).then(
          () => null,
          ({ message, status, code, cancelled }) => ({ message, status, code, cancelled }),
        )
        return { failure, last: steps.at(-1) }
      },
      { path, mb, cancelled },
    )
  // With no progress `last` is undefined, which `toEqual` treats as absent.
  expect(await upload(1, true)).toEqual({
    failure: { message: "Отправка отменена", status: 499, code: "CANCELLED", cancelled: true },
  })
  expect((await upload(3)).failure).toEqual({
    message: "Файл 3\u00a0МБ — можно до 2\u00a0МБ (с Premium — до 500\u00a0МБ)",
    status: 413,
    code: "FILE_TOO_BIG",
    cancelled: false,
  })
  // Both failures arose in the client, before anything was posted.
  expect(posts).toHaveLength(0)

  const before = await tab.evaluate(() => core.mirrors.getBase())
  await device.route(`${before}/**`, (route) => route.abort())
  expect(await upload(1)).toEqual({ failure: null, last: 1 })
  // Checked before the next upload, which brings a key of its own.
  expect(new Set(keysOf(posts)).size).toBe(1)

  await tell("premium", { user_id: ann.user.id, on: true })
  expect((await upload(3)).failure).toBeNull()
})

test("a full disk costs nobody the session", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  await expire(tab)
  // Comes after `expire`, which has to write to storage itself. From here the renewed tokens can't
  // be stored.
  await tab.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException("full", "QuotaExceededError")
    }
  })
  expect(await groupNames(tab)).toEqual([])
  // The reload restores the real `setItem` and drops what the page held in memory, so the session
  // must continue from what storage still has.
  await tab.reload()
  await tab.waitForFunction(() => "core" in window)
  await expire(tab)
  expect(await groupNames(tab)).toEqual([])
})

test("a file is fetched as the signed-in user, and its refusal can be read", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const refreshes = watch("/api/auth/refresh")
  await expire(tab)
  // Read as text in the page, since a Blob can't be handed over to the test.
  const text = await tab.evaluate(async () => (await core.uploads.apiBlob("/api/me")).text())
  expect(JSON.parse(text)).toMatchObject({ user: { id: ann.user.id } })
  expect(refreshes).toHaveLength(1)
  const gone = tab.evaluate(() => core.uploads.apiBlob("/api/users/999999"))
  await expect(gone).rejects.toThrow("Пользователь не найден")
})

test("how the mirrors answered is reported once", async () => {
  const ann = await newPerson(mirrors[0]!)
  const [tab] = await openTabs(ann)
  const reports = watch("/api/net/report")
  await tab.evaluate(async () => {
    await core.report.reportNetProbe()
    await core.report.reportNetProbe()
  })
  expect(reports).toHaveLength(1)
  const { results, platform } = reports[0]!.postDataJSON()
  // Copied before sorting: `sort` works in place, and the order of `mirrors` matters to the tests
  // that use its first entry.
  expect(results.map(({ base }: { base: string }) => base).sort()).toEqual([...mirrors].sort())
  expect([results.every(({ ok }: { ok: boolean }) => ok), platform]).toEqual([true, "web"])
})
