/*
 * Runs the computer's sign-in panel in a real browser against a running service, with plain
 * requests playing the phone. The helpers share one registered person, and the session made in the
 * browser is cleared after the test.
 */
import type { QrRequestReply } from "@contract/auth.ts"
import { afterEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { base64url, encryptToBase64, newKey, sealFor } from "@/core/base/crypto.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { clearSession, isSignedIn } from "@/core/net/session.ts"
import { myIdentityPub } from "@/core/vault/key-store.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { QrLoginPanel } from "./qr-login-panel.tsx"

afterEach(clearSession)

const anna = await newPerson(getBase())

/** What Anna's phone asks of the service. */
async function ask<T>(method: string, path: string, body?: object): Promise<T> {
  const headers = { Authorization: `Bearer ${anna.tokens.access_token}`, "Content-Type": "application/json" }
  const answer = await fetch(getBase() + path, { method, headers, body: JSON.stringify(body) })
  expect(answer.status).toBe(200)
  return (await answer.json()) as T
}

/** The phone allows what the panel shows. */
async function approve(seal: (pub: string) => string) {
  const shown = page.getByText(/^Код: /)
  await expect.element(shown).toBeVisible()
  // Takes the code from the screen, as a person would, and drops the dash that is only for
  // display.
  const code = /Код: (\S+)/.exec(shown.element().textContent!)![1]!.replace("-", "")
  const { pub } = await ask<QrRequestReply>("GET", `/api/qr/${code}`)
  await ask("POST", `/api/qr/${code}/approve`, { pub, sealed: seal(pub) })
}

test("a key that doesn't open signs nobody in; the next code does, over a broken connection", async () => {
  const onAuth = vi.fn()
  await render(<QrLoginPanel onAuth={onAuth} />)
  // Random bytes under an unrelated random key: the service accepts the approval, but the panel
  // can't open what it gets.
  await approve(() => encryptToBase64(newKey(), newKey()))
  await expect.element(page.getByRole("alert"), { timeout: 15_000 }).toHaveTextContent("Ключ с телефона не открылся")
  expect(isSignedIn()).toBe(false)

  await page.getByRole("button", { name: "Новый QR-код" }).click()
  // Kept before the spy is set, since the mock would otherwise call itself.
  const { fetch } = globalThis
  let lost = 0
  const broken = vi.spyOn(globalThis, "fetch").mockImplementation(async (url, init) => {
    // `lost` counts polls alone, and the first one fails with a TypeError, as `fetch` does without
    // a network.
    if (String(url).endsWith("/poll") && lost++ === 0) throw new TypeError("offline")
    return fetch(url, init)
  })
  await approve((pub) => sealFor(anna.identity.priv, base64url.toStd(pub), anna.identity.priv))
  await vi.waitFor(() => expect(onAuth).toHaveBeenCalledOnce(), { timeout: 30_000 })
  // More than one poll means that the panel asked again after the failure.
  expect(lost).toBeGreaterThan(1)
  broken.mockRestore()
  expect([isSignedIn(), myIdentityPub()]).toEqual([true, anna.user.identity_pub])
})
