/*
 * Runs the session module against the browser's real storage, which is emptied before each test.
 * The module itself is loaded once, so its token and listeners in memory outlast that clearing.
 * Tests therefore save or clear through the module, or write damaged values straight into storage
 * to see how they are read.
 */
import type { User } from "@contract/user.ts"
import { beforeEach, expect, test } from "vitest"
import {
  clearSession,
  deviceLabel,
  getAccessToken,
  getCachedUser,
  getInstallId,
  getTrustTokens,
  isSignedIn,
  onAuthChange,
  readSiteOrigin,
  saveSession,
  saveSiteOrigin,
  setTrustToken,
} from "./session.ts"

const user = { id: 7, username: "ann", display_name: "Анна" } as User

beforeEach(() => localStorage.clear())

test("signing out forgets the tokens and every draft, and nothing else", () => {
  const heard: boolean[] = []
  const off = onAuthChange((held) => heard.push(held))
  saveSession({ access_token: "a", refresh_token: "r", session_id: "s", user })
  saveSession({ access_token: "b", user: { ...user, display_name: "Аня" } })
  expect([getAccessToken(), getCachedUser()?.display_name, isSignedIn()]).toEqual(["b", "Аня", true])
  // Without an access token this tab loses its own, but the stored refresh token still counts as
  // signed in.
  saveSession({ user })
  expect([getAccessToken(), sessionStorage.getItem("vm_access"), isSignedIn()]).toEqual([null, null, true])

  const kept = ["vm_trust", "vm_install", "vm_site", "vm_api_base", "vm_api_hosts"]
  for (const key of [...kept, "vm_draft_1", "vm_draft_reply_2", "vm_chats_cache"]) localStorage.setItem(key, "x")
  clearSession()
  off()
  clearSession()
  expect(Object.keys(localStorage).sort()).toEqual(kept.sort())
  // Two saves with a token, one without and the first sign-out are heard; the second sign-out
  // comes after `off`.
  expect(heard).toEqual([true, true, false, false])
})

test("the five trust tokens of the lowest user ids are sent", () => {
  localStorage.setItem("vm_trust", "[broken")
  // Objects list integer keys in ascending order, whatever the order of insertion, so 60 is the
  // sixth and is left out.
  for (const id of [60, 5, 40, 30, 20, 10]) setTrustToken(id, `t${id}`)
  expect(getTrustTokens()).toEqual(["t5", "t10", "t20", "t30", "t40"])
  // An empty token removes the entry, and 60 moves up into the five.
  setTrustToken(5, "")
  expect(getTrustTokens()).toEqual(["t10", "t20", "t30", "t40", "t60"])
})

test("a damaged install id is replaced, a good one stays", () => {
  // The length of 19 would do, but "+" is outside the allowed characters. The new id is 18 random
  // bytes, which make 24 characters.
  localStorage.setItem("vm_install", "abc+abcabcabcabcabc")
  const id = getInstallId()
  expect(id).toMatch(/^[\w-]{24}$/)
  expect(getInstallId()).toBe(id)
})

test("only a bare https origin becomes the site's", () => {
  // A refused value writes nothing, so the origin stays empty.
  for (const site of ["http://a.example", "https://a.example/path", "https://a.example@b.example", ""]) {
    saveSiteOrigin(site)
  }
  expect(readSiteOrigin()).toBe("")
  saveSiteOrigin("https://A.example:8443")
  expect(readSiteOrigin()).toBe("https://A.example:8443")
})

// Edge and Yandex agents also contain "Chrome/" and "Safari/", so the more specific names have to
// be looked for first. The model "K" is a placeholder and is left out.
test.each([
  ["Mozilla/5.0 (Linux; Android 10; K) AppleWebKit/537.36 Chrome/125.0 Mobile Safari/537.36", "Android 10 · Chrome"],
  [
    "Mozilla/5.0 (Linux; Android 14; Pixel 7 Build/UQ1A; wv) AppleWebKit/537.36 Version/4.0 Chrome/125.0 Safari/537.36",
    "Android 14 · Pixel 7 · Chrome",
  ],
  ["Mozilla/5.0 (iPad; CPU OS 17_2 like Mac OS X) AppleWebKit/605.1 Version/17.2 Safari/604.1", "iPadOS 17 · Safari"],
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 16_0 like Mac OS X) AppleWebKit/605.1 Safari/604.1", "iOS 16 · Safari"],
  ["Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/125.0 Safari/537.36 Edg/125.0", "Windows · Edge"],
  ["Mozilla/5.0 (Windows NT 10.0) Chrome/124.0 YaBrowser/24.6 Safari/537.36", "Windows · Яндекс"],
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 14.5; rv:126.0) Gecko/20100101 Firefox/126.0", "macOS · Firefox"],
  ["curl/8.0", "Web · браузер"],
])("the device is named: %s", (agent, label) => expect(deviceLabel(agent)).toBe(label))
