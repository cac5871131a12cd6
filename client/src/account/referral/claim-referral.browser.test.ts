/*
 * Checks how a freshly installed Android app learns who invited it. Packages built by hand go
 * straight to the reader of the signing block; then the whole claim runs on a fake phone, whose
 * files come through a stubbed `fetch`, once with a package and once without, when the service has
 * to answer. Two storage keys decide whether anything is asked again, so they are cleared after
 * each test.
 */
import { afterEach, expect, test, vi } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

/**
 * The shell must stand before the modules load, because `isAndroidNative` is a plain value and not
 * a call. Static imports would run ahead of this line, hence the awaited ones below.
 */
const shell = installPhoneShell({ platform: "android", answers: { "App.getInfo": { id: "com.vellomirk" } } })
const { getBase } = await import("@/core/net/mirrors.ts")
const { screenKey } = await import("@/core/base/screen-key.ts")
const { findApkReferral } = await import("./apk-inviter.ts")
const { claimReferral } = await import("./claim-referral.ts")

/**
 * Lowest byte first, by division, as shifts in JavaScript end at 32 bits: `little(4, 300)` gives
 * 44, 1, 0, 0.
 */
const little = (bytes: number, value: number) =>
  Uint8Array.from({ length: bytes }, (_, i) => Math.floor(value / 256 ** i) % 256)
const bytesOf = async (...parts: BlobPart[]) => new Uint8Array(await new Blob(parts).arrayBuffer())

interface Apk {
  name?: string
  id?: number
  comment?: number
  /** Bytes between the block and the end. */
  directory?: number
}

/** A package that holds nothing but what the reader looks at. */
async function makeApk({ name = "anna", id = 0x564c4d46, comment = 0, directory = 50 }: Apk = {}) {
  // The length counts the four bytes of the id but not its own eight: "anna" is stored with length
  // 8.
  const pair = (id: number, value: Uint8Array<ArrayBuffer>) => [little(8, 4 + value.length), little(4, id), value]
  // The inviter stands between two other entries, so the reader has to step over the first one to
  // find it.
  const pairs = await bytesOf(
    ...pair(0x7109871a, new Uint8Array(300)),
    ...pair(id, new TextEncoder().encode(name)),
    ...pair(0x42726577, new Uint8Array(9)),
  )
  // Counted are the pairs, the closing length (8) and the magic text (16), but not the opening
  // length. With "anna" the pairs take 312 + 16 + 21 = 349 bytes, so both lengths say 373.
  const length = little(8, pairs.length + 24)
  const files = new Uint8Array(1000)
  const block = await bytesOf(files, length, pairs, length, "APK Sig Block 42")
  const end = [little(4, 0x06054b50), new Uint8Array(12), little(4, block.length), little(2, comment)]
  return bytesOf(block, new Uint8Array(directory), ...end, new Uint8Array(comment))
}

test.each<[string, Apk, string | null]>([
  ["its inviter", {}, "anna"],
  ["its inviter before the longest comment", { comment: 65_535 }, "anna"],
  ["none without the entry", { id: 1 }, null],
  ["none with a capital letter", { name: "Anna" }, null],
  ["none with 33 letters", { name: "a".repeat(33) }, null],
])("a package tells %s", async (_, options, name) => {
  const apk = await makeApk(options)
  expect(findApkReferral(apk, apk.length)).toBe(name)
  // Only its end is held: offsets in the file are not those in memory.
  expect(findApkReferral(apk.subarray(900), apk.length)).toBe(name)
})

test("what is no package, or has no signing block, tells nothing", async () => {
  const apk = await makeApk()
  const unsigned = apk.slice()
  // The last 72 bytes, 50 of directory and 22 of end record, stay as they are: the end is still
  // found, but no magic text stands before the directory.
  unsigned.fill(0, 1000, apk.length - 72)
  for (const bytes of [unsigned, apk.subarray(0, -1), apk.subarray(-60), new Uint8Array(5)])
    expect(findApkReferral(bytes, apk.length)).toBeNull()
})

/**
 * Kept from before any stub, so that requests for no file of the phone still reach the service.
 */
const { fetch } = globalThis
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.removeItem("vm_ref")
  localStorage.removeItem("vm_ref_checked")
})

/** The phone's files, as the web view reads them; every other request goes its way. */
function putFiles(files: Record<string, BodyInit>) {
  const asked: string[] = []
  vi.stubGlobal("fetch", (address: string, options?: RequestInit) => {
    const [, path] = address.split("/_capacitor_file_")
    if (path === undefined) asked.push(new URL(address).pathname)
    else return Promise.resolve(new Response(files[path], { status: path in files ? 200 : 404 }))
    return fetch(address, options)
  })
  return asked
}

test("the app finds its inviter in its own package, and asks nobody", async () => {
  const path = "/data/app/~~x==/com.vellomirk-y==/base.apk"
  const maps = `7f0-7f1 r--p 00000000 fd:05 1   /system/lib64/libc.so\n7f2-7f3 r--s 0000 fd:05 2   ${path}\n`
  // Five million bytes after the block push it out of the 4 MiB that are held; the last line
  // expects null for that, not an error.
  const apk = await makeApk({ directory: 5_000_000 })
  const asked = putFiles({ "/proc/self/maps": maps, [path]: await makeApk() })
  expect(await claimReferral()).toBe("anna")
  expect(asked).toEqual([])
  expect(shell.callsOf("App.getInfo")).toHaveLength(1)
  expect(await claimReferral()).toBe("anna")
  expect(shell.callsOf("App.getInfo")).toHaveLength(1)
  expect(findApkReferral(apk.subarray(-4 * 1024 * 1024), apk.length)).toBeNull()
})

test("else the service is asked until it has answered", async () => {
  const asked = putFiles({})
  // This covers the phone's files as well, so neither the package nor the service can answer. No
  // mark may be left then, or the next start wouldn't ask again.
  const offline = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("offline"))
  expect(await claimReferral()).toBeNull()
  offline.mockRestore()
  expect(localStorage.getItem("vm_ref_checked")).toBeNull()

  await fetch(`${getBase()}/api/ref/note/Boris?s=${encodeURIComponent(screenKey())}`)
  expect(await claimReferral()).toBe("boris")
  // The name is gone but the mark of an answered claim remains, and that alone must keep the app
  // from asking.
  localStorage.removeItem("vm_ref")
  asked.length = 0
  expect(await claimReferral()).toBeNull()
  expect(asked).toEqual([])
})
