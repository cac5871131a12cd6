/*
 * Writes the account's stored media into one encrypted file and reads such a file back. A copy is
 * a magic text, a length-prefixed JSON header and then one sealed record per media file, each with
 * its own length and IV. Both directions first take the key and owner tag from the open vault, and
 * check again after each lookup that the same vault is still open. Records are handled one at a
 * time, so memory use follows the largest file, not the whole copy.
 */
import { type Bytes, base64, utf8 } from "../base/crypto.ts"
import { getStoredMedia, listMedia, openedVault, restoreMedia } from "./media-vault.ts"

interface ByteSink {
  write(bytes: Bytes): Promise<unknown>
}

/** Called with 0 to 1. */
export type Progress = (done: number) => void

/**
 * Stored as JSON inside the sealed part, so these names belong to the file format.
 */
interface RecordMeta {
  id: number
  chat: number | null
  mime: string
  at: number
}

/**
 * Plain ASCII, so its length in characters is also its length in bytes; the reader relies on that.
 */
const MAGIC = "VMBK1\n"
const IV = 12
const DAMAGED = "Файл копии повреждён"
const NO_KEY = "Ключ аккаунта недоступен — войдите заново"

const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

function uint32(value: number): Bytes {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value, true)
  return bytes
}

/**
 * The view may start in the middle of a larger buffer, hence the byteOffset.
 */
const readUint32 = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, 4).getUint32(0, true)

async function openVault() {
  const vault = await openedVault()
  if (!vault) throw new Error(NO_KEY)
  const hash = await crypto.subtle.digest("SHA-256", base64.dec(vault.id))
  // The tag is 22 characters of a hash, so the header can be matched to an account without
  // containing the vault's id.
  return {
    key: vault.backupKey,
    ownerTag: base64.enc(new Uint8Array(hash)).slice(0, 22),
    /** Once the person has signed out, nothing is found any more: the rest would pass for deleted. */
    async checkOpen() {
      if ((await openedVault())?.id !== vault.id) throw new Error(NO_KEY)
    },
  }
}

/** Writes one file after another: all of them together don't fit into memory. */
export async function writeMediaBackup(sink: ByteSink, progress?: Progress): Promise<{ count: number; bytes: number }> {
  const { key, ownerTag, checkOpen } = await openVault()
  // A copy would outlive what deletes itself.
  const entries = (await listMedia()).filter(({ until }) => !until)
  // The count is what was listed; a file that can't be read later is left out, so fewer records
  // may follow.
  const header = { v: 1, owner: ownerTag, created: new Date().toISOString(), count: entries.length }
  const headerBytes = utf8(JSON.stringify(header))
  await sink.write(utf8(MAGIC))
  await sink.write(uint32(headerBytes.length))
  await sink.write(headerBytes)

  const written = { count: 0, bytes: 0 }
  for (const [index, { id, chat, at }] of entries.entries()) {
    const file = await getStoredMedia(id)
    await checkOpen()
    if (file) {
      const meta = utf8(JSON.stringify({ id, chat, mime: file.type, at } satisfies RecordMeta))
      // Metadata of 47 bytes and a file of 8 give 4 + 47 + 8 = 59 bytes of plain content.
      const plain = await new Blob([uint32(meta.length), meta, file]).arrayBuffer()
      const iv = crypto.getRandomValues(new Uint8Array(IV))
      const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: "AES-GCM", iv }, key, plain))
      // AES-GCM adds a 16-byte tag: 59 plain bytes become 75, and the length written is 12 + 75 =
      // 87.
      await sink.write(uint32(IV + sealed.length))
      await sink.write(iv)
      await sink.write(sealed)
      written.count++
      written.bytes += file.size
    }
    progress?.((index + 1) / entries.length)
  }
  return written
}

function readerOf(file: Blob) {
  let at = 0
  return {
    position: () => at,
    /** Checked before any memory is taken: a damaged length may claim gigabytes. */
    async take(length: number): Promise<Bytes> {
      if (at + length > file.size) throw new Error(DAMAGED)
      const bytes = new Uint8Array(await file.slice(at, at + length).arrayBuffer())
      at += length
      return bytes
    },
  }
}

function parse<T>(bytes: Uint8Array): T {
  try {
    return JSON.parse(text(bytes)) as T
  } catch {
    throw new Error(DAMAGED)
  }
}

async function openRecord(key: CryptoKey, iv: Bytes, sealed: Bytes): Promise<{ meta: RecordMeta; file: Blob }> {
  const plain = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key, sealed).then(
    (bytes) => new Uint8Array(bytes),
    () => null,
  )
  // Content too short to hold the metadata length counts as damaged, just like metadata that would
  // run past the end.
  const metaEnd = plain && plain.length >= 4 ? 4 + readUint32(plain) : Number.POSITIVE_INFINITY
  if (!plain || metaEnd > plain.length) throw new Error(DAMAGED)
  const meta = parse<RecordMeta>(plain.subarray(4, metaEnd))
  return { meta, file: new Blob([plain.subarray(metaEnd)], { type: meta.mime || "application/octet-stream" }) }
}

/** What was restored before a failure stays restored. */
export async function readMediaBackup(file: Blob, progress?: Progress): Promise<{ restored: number; skipped: number }> {
  const { key, ownerTag, checkOpen } = await openVault()
  const reader = readerOf(file)
  // The size is compared first, so a tiny file is called no backup rather than a damaged one.
  if (file.size < MAGIC.length || text(await reader.take(MAGIC.length)) !== MAGIC) {
    throw new Error("Это не резервная копия медиа")
  }
  const headerLength = readUint32(await reader.take(4))
  if (headerLength > 65_536) throw new Error(DAMAGED)
  const header = parse<{ owner?: string } | null>(await reader.take(headerLength))
  // Compared before any record is opened: another account's key would only make the copy look
  // damaged.
  if (header?.owner !== ownerTag) {
    throw new Error("Эта копия сделана в другом аккаунте — войдите в него, чтобы её восстановить")
  }

  const done = { restored: 0, skipped: 0 }
  while (reader.position() < file.size) {
    const length = readUint32(await reader.take(4))
    // The least a record can hold: 12 bytes of IV, 16 of tag and 4 for the metadata length.
    if (length < 32) throw new Error(DAMAGED)
    // Arguments are evaluated from left to right, so the IV is taken before the sealed bytes that
    // follow it.
    const { meta, file: media } = await openRecord(key, await reader.take(IV), await reader.take(length - IV))
    const isStored = await getStoredMedia(meta.id)
    await checkOpen()
    if (isStored) done.skipped++
    else {
      try {
        // Stored now: by their old time the next start would take them for outdated.
        await restoreMedia(meta.id, { file: media, chat: meta.chat ?? null, at: Date.now() })
      } catch (cause) {
        throw new Error("Не удалось сохранить файлы на устройстве — возможно, не хватает места", { cause })
      }
      done.restored++
    }
    progress?.(reader.position() / file.size)
  }
  return done
}
