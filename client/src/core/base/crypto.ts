import { xchacha20poly1305 } from "@noble/ciphers/chacha.js"
import { x25519 } from "@noble/curves/ed25519.js"
import { hkdf } from "@noble/hashes/hkdf.js"
import { scrypt } from "@noble/hashes/scrypt.js"
import { sha256 } from "@noble/hashes/sha2.js"
import { randomBytes } from "@noble/hashes/utils.js"
import { sleep } from "./async.ts"

export type Bytes = Uint8Array<ArrayBuffer>

interface PasswordKeys {
  /** Base64; proves the password to the server. */
  authKey: string
  /** Seals the identity key; never leaves the device. */
  wrapKey: Bytes
}

export interface KeyPair {
  priv: Bytes
  pub: Bytes
}

const NONCE = 24
const TAG = 16

export const utf8 = (text: string) => new TextEncoder().encode(text) as Bytes

export const base64 = {
  enc(bytes: Uint8Array): string {
    let text = ""
    // In slices: a call takes only so many arguments.
    for (let i = 0; i < bytes.length; i += 0x8000) text += String.fromCharCode(...bytes.subarray(i, i + 0x8000))
    return btoa(text)
  },
  dec(text: string): Bytes {
    // Newer browsers do it themselves, many times faster.
    const { fromBase64 } = Uint8Array as { fromBase64?: (text: string) => Bytes }
    if (fromBase64) return fromBase64.call(Uint8Array, text)
    const binary = atob(text)
    const bytes = new Uint8Array(binary.length)
    for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i)
    return bytes
  },
}

export const base64url = {
  enc: (bytes: Uint8Array) => base64.enc(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, ""),
  /** To standard base64. */
  toStd(text: string): string {
    const std = text.replaceAll("-", "+").replaceAll("_", "/")
    return std.padEnd(Math.ceil(std.length / 4) * 4, "=")
  },
}

export const newKey = () => randomBytes(32) as Bytes
export const newSalt = () => base64.enc(randomBytes(16))

const publicKeys = new WeakMap<Uint8Array, Bytes>()
/** Once for each key. The library's own way begins with a table of multiples, which holds a phone up for longer. */
export function publicKeyOf(priv: Uint8Array): Bytes {
  const pub = publicKeys.get(priv) ?? (x25519.getSharedSecret(priv, x25519.GuBytes) as Bytes)
  publicKeys.set(priv, pub)
  return pub
}

export function newKeyPair(): KeyPair {
  const priv = newKey()
  return { priv, pub: publicKeyOf(priv) }
}

/** Nonce, ciphertext and tag in one piece. */
export function aeadEncrypt(key: Uint8Array, plain: Uint8Array, associated?: Uint8Array): Bytes {
  const blob = new Uint8Array(NONCE + plain.length + TAG)
  const nonce = randomBytes(NONCE)
  blob.set(nonce)
  // Written straight into the blob: a large file is not held a third time.
  xchacha20poly1305(key, nonce, associated).encrypt(plain, blob.subarray(NONCE))
  return blob
}

export function aeadDecrypt(key: Uint8Array, blob: Uint8Array, associated?: Uint8Array): Bytes {
  if (blob.length < NONCE + TAG) throw new Error("bad ciphertext")
  return xchacha20poly1305(key, blob.subarray(0, NONCE), associated).decrypt(blob.subarray(NONCE)) as Bytes
}

export const encryptToBase64 = (key: Uint8Array, bytes: Uint8Array) => base64.enc(aeadEncrypt(key, bytes))
export const decryptFromBase64 = (key: Uint8Array, sealed: string) => aeadDecrypt(key, base64.dec(sealed))

export const encryptJson = (key: Uint8Array, value: unknown) => encryptToBase64(key, utf8(JSON.stringify(value)))
const decoder = new TextDecoder()
export function decryptJson<T = unknown>(key: Uint8Array, sealed: string): T {
  return JSON.parse(decoder.decode(decryptFromBase64(key, sealed))) as T
}

const derive = (input: Uint8Array, salt: Uint8Array, info: string) => hkdf(sha256, input, salt, utf8(info), 32) as Bytes

function inByteOrder(mine: Uint8Array, theirs: Uint8Array): Bytes {
  const at = mine.findIndex((byte, i) => byte !== theirs[i])
  const mineFirst = at < 0 || mine[at]! < theirs[at]!
  const both = new Uint8Array(mine.length + theirs.length)
  both.set(mineFirst ? mine : theirs)
  both.set(mineFirst ? theirs : mine, mine.length)
  return both
}

/** The key two people share: each computes the same one from the own private and the other's public key. */
export function pairKey(myPriv: Uint8Array, theirPub: Uint8Array): Bytes {
  return derive(x25519.getSharedSecret(myPriv, theirPub), inByteOrder(publicKeyOf(myPriv), theirPub), "vellomirk/seal")
}

export const sealFor = (myPriv: Uint8Array, theirPub: string, key: Uint8Array) =>
  encryptToBase64(pairKey(myPriv, base64.dec(theirPub)), key)

export const unsealFrom = (myPriv: Uint8Array, theirPub: string, sealed: string) =>
  decryptFromBase64(pairKey(myPriv, base64.dec(theirPub)), sealed)

export async function derivePasswordKeys(password: string, salt: string): Promise<PasswordKeys> {
  const saltBytes = base64.dec(salt)
  // scrypt blocks the page for a moment: the stage text set before it has to be painted first.
  await sleep(0)
  const stretched = scrypt(utf8(password.normalize("NFKC")), saltBytes, { N: 2 ** 15, r: 8, p: 1, dkLen: 32 })
  return {
    authKey: base64.enc(derive(stretched, saltBytes, "vellomirk/auth")),
    wrapKey: derive(stretched, saltBytes, "vellomirk/wrap"),
  }
}

export const pinScrypt = (pin: unknown, salt: string) =>
  scrypt(utf8(String(pin)), base64.dec(salt), { N: 2 ** 14, r: 8, p: 1, dkLen: 32 }) as Bytes
export const pinHash = (pin: unknown, salt: string) => base64.enc(pinScrypt(pin, salt))
export const pinCheck = (input: Uint8Array, salt: string) =>
  base64.enc(derive(input, base64.dec(salt), "vellomirk/pin-check"))
export const pinVaultKey = (input: Uint8Array, salt: string) => derive(input, base64.dec(salt), "vellomirk/pin-vault")

const uint16 = (bytes: Uint8Array, at: number) => bytes[at]! * 256 + bytes[at + 1]!

/** Six groups of five digits that two people compare to be sure of each other's identity key. */
export function safetyNumber(identityPub: string): string {
  const hash = sha256(base64.dec(identityPub))
  return [0, 2, 4, 6, 8, 10].map((at) => String(uint16(hash, at)).padStart(5, "0")).join(" ")
}

/**
 * What both devices of a QR sign-in show, in groups of four digits. Older devices show the first group only, for which
 * a server finds another key in seconds.
 */
export function checkDigits(pub: string): string {
  const hash = sha256(base64.dec(base64url.toStd(pub)))
  return [0, 2, 4, 6].map((at) => String(uint16(hash, at) % 10_000).padStart(4, "0")).join(" ")
}

export function sdpFingerprint(sdp: string | null | undefined): string | null {
  const found = /a=fingerprint:(\S+) ([0-9a-f:]+)/i.exec(sdp ?? "")
  return found ? `${found[1]!.toLowerCase()} ${found[2]!.toUpperCase()}` : null
}

export const CALL_EMOJI = [
  ..."🐶🐱🐭🐹🐰🦊🐻🐼🐨🐯🦁🐮🐷🐸🐵🐔🐧🐦🐤🦆🦉🐴🦄🐝🐛🦋🐌🐞🐢🐍",
  ..."🐙🦀🐠🐬🐳🦈🐊🐘🦒🐪🍎🍐🍊🍋🍌🍉🍇🍓🍒🍍🥝🍅🥕🌽🍄🌵🌲🌻🌙⭐🔥",
  "❄️",
  "☂️",
  "⚽",
]

/** Four emoji that are the same at both ends of a call nobody sits in the middle of. */
export function callEmoji(localSdp: string | null | undefined, remoteSdp: string | null | undefined): string[] | null {
  const ends = [sdpFingerprint(localSdp), sdpFingerprint(remoteSdp)]
  if (ends.includes(null)) return null
  return [...sha256(utf8(ends.sort().join("|"))).subarray(0, 4)].map((byte) => CALL_EMOJI[byte & 63]!)
}
