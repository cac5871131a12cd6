import { Capacitor } from "@capacitor/core"
import { isAndroidNative } from "@/core/base/platform.ts"
import { plugin } from "@/core/native/plugin.ts"

// The service writes the inviter's name into the APK that it hands out: into the signing block, which a signature leaves
// out. The installed app finds it in its own file.

const APK_TAIL_BYTES = 4 * 1024 * 1024
const APK_SIG_MAGIC = "APK Sig Block 42"
/** In the file "FMLV": numbers stand there backwards. */
const APK_REF_BLOCK_ID = 0x564c4d46
const END_RECORD = 22

/** The address under which the web view reads a file of the phone. */
function nativeFileUrl(path: string): string {
  const converted = Capacitor.convertFileSrc(path)
  return converted === path ? `${location.origin}/_capacitor_file_${path}` : converted
}

async function findBaseApkPath(): Promise<string | null> {
  const info = await plugin<{ getInfo(): Promise<{ id: string }> }>("App")?.getInfo()
  const maps = await fetch(nativeFileUrl("/proc/self/maps"))
  if (!info || !maps.ok) return null
  // The sixth field of a line is the file that lies there in memory.
  const paths = (await maps.text()).split("\n").map((line) => line.trim().split(/\s+/).slice(5).join(" "))
  return paths.find((path) => path.endsWith("/base.apk") && path.includes(`/${info.id}-`)) ?? null
}

/** The end of the file: the whole of it doesn't fit into the memory of a cheap phone. */
async function readApkTail(path: string): Promise<{ tail: Uint8Array; size: number } | null> {
  const { ok, body } = await fetch(nativeFileUrl(path))
  if (!ok || !body) return null
  const parts: Uint8Array<ArrayBuffer>[] = []
  let held = 0
  let size = 0
  const reader = body.getReader()
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    parts.push(part.value)
    held += part.value.length
    size += part.value.length
    while (parts.length > 1 && held - parts[0]!.length >= APK_TAIL_BYTES) held -= parts.shift()!.length
  }
  return { tail: new Uint8Array(await new Blob(parts).arrayBuffer()), size }
}

/** `tail`: the last bytes of an APK of that size. */
export function findApkReferral(tail: Uint8Array, size: number): string | null {
  const view = new DataView(tail.buffer, tail.byteOffset, tail.length)
  const uint64 = (at: number) => Number(view.getBigUint64(at, true))
  const text = (from: number, to: number) => new TextDecoder().decode(tail.subarray(from, to))
  try {
    // The comment behind the archive's end record may be as long as two bytes can tell.
    let end = tail.length - END_RECORD
    const isEnd = (at: number) =>
      view.getUint32(at, true) === 0x06054b50 && at + END_RECORD + view.getUint16(at + 20, true) === tail.length
    while (!isEnd(end)) if (end-- <= Math.max(0, tail.length - END_RECORD - 0xffff)) return null

    // The signing block stands right before the directory, with its length at both of its ends.
    const foot = view.getUint32(end + 16, true) - (size - tail.length) - 24
    if (text(foot + 8, foot + 24) !== APK_SIG_MAGIC) return null
    for (let at = foot + 24 - uint64(foot); at < foot; ) {
      const length = uint64(at)
      const next = at + 8 + length
      if (length < 4 || next > foot) return null
      if (view.getUint32(at + 8, true) === APK_REF_BLOCK_ID) {
        const name = text(at + 12, next)
        return /^[a-z0-9_]{3,32}$/.test(name) ? name : null
      }
      at = next
    }
  } catch {
    // Something pointed outside of the tail.
  }
  return null
}

/** Who invited the person that installed this Android app. */
export async function readApkInviter(): Promise<string | null> {
  if (!isAndroidNative) return null
  try {
    const path = await findBaseApkPath()
    const apk = path && (await readApkTail(path))
    return apk ? findApkReferral(apk.tail, apk.size) : null
  } catch {
    return null
  }
}
