import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { request } from "node:http"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type RunningService, startService } from "./start.ts"

const dir = mkdtempSync(join(tmpdir(), "vm-site-"))
let service: RunningService

beforeAll(async () => {
  for (const folder of ["assets", "get", "pay"]) mkdirSync(join(dir, "site", folder), { recursive: true })
  writeFileSync(join(dir, "site/index.html"), "<!doctype html><title>client</title>")
  writeFileSync(join(dir, "site/get/index.html"), "<!doctype html><title>get</title>")
  writeFileSync(join(dir, "site/pay/index.html"), "<!doctype html><title>pay</title>")
  writeFileSync(join(dir, "site/assets/main-1a2b.js"), `"${"x".repeat(5000)}"`)
  writeFileSync(join(dir, "secret.txt"), "secret")
  service = await startService({ ports: [0], siteDir: join(dir, "site") })
})
afterAll(async () => {
  await service.close()
  rmSync(dir, { recursive: true, force: true })
})

/** Sends the path as it stands; fetch would tidy it up. */
const get = (path: string, method = "GET", headers = {}) =>
  new Promise<{ status?: number; type?: string; headers: Record<string, unknown>; text: string }>((done, fail) => {
    const sent = request(`${service.origins[0]}/`, { path, method, headers }, (answer) => {
      let text = ""
      answer.on("data", (part) => (text += part))
      answer.on("end", () =>
        done({ status: answer.statusCode, type: answer.headers["content-type"], headers: answer.headers, text }),
      )
    })
    sent.on("error", fail)
    sent.end()
  })

test("addresses of the client get its page, missing files stay missing", async () => {
  for (const path of ["/", "/c/12", "/@anna", "/join/abc", "/p/1", "/call/x", "/qr", "/casino/games"]) {
    expect(await get(path), path).toMatchObject({ status: 200, type: expect.stringMatching("text/html") })
    expect((await get(path)).text).toContain("client")
  }
  expect((await get("/get/")).text).toContain("<title>get")
  const missing = [
    "/download/vellomirk.apk",
    "/assets/gone.js",
    "/api/gone",
    "/..%2fsecret.txt",
    "/../secret.txt",
    "/%E0",
  ]
  for (const path of missing) {
    const answer = await get(path)
    expect(answer.text, path).not.toMatch("secret")
    if (!path.includes("..")) expect(answer.status, path).toBe(404)
  }
  expect((await get("/download/vellomirk.apk", "HEAD")).status).toBe(404)
  const page = await get("/download/vellomirk.apk", "GET", { accept: "text/html,*/*;q=0.8" })
  expect(page).toMatchObject({ status: 404, type: expect.stringMatching("text/html") })
  // Test routes exist for tests only.
  expect((await get("/test/clock", "POST")).status).toBe(404)
})

test("built files travel packed and are kept for good, pages are asked for again", async () => {
  const script = await get("/assets/main-1a2b.js", "GET", { "accept-encoding": "gzip, br" })
  expect(script.type).toMatch("text/javascript")
  expect(script.headers).toMatchObject({
    "content-encoding": "br",
    "cache-control": expect.stringMatching("immutable"),
  })
  expect(script.text.length).toBeLessThan(200)
  const page = await get("/")
  expect(page.headers["cache-control"]).toBe("no-cache")
  expect((await get("/", "GET", { "if-none-match": page.headers.etag })).status).toBe(304)
})

test("only the payment page can be framed, whatever address leads to the client", async () => {
  const guarded = {
    "content-security-policy": "frame-ancestors 'none'",
    "cross-origin-opener-policy": "same-origin",
  }
  for (const path of ["/", "/c/12", "/get/", "/pay/..%2f", "/pay/../index.html"]) {
    expect((await get(path)).headers, path).toMatchObject(guarded)
  }
  for (const path of ["/pay/", "/pay/1a2b?embed=1"]) {
    const { text, headers } = await get(path)
    expect(text).toContain("<title>pay")
    expect(Object.keys(headers)).not.toContain("content-security-policy")
  }
})
