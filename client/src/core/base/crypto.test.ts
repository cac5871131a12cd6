import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  scryptSync,
} from "node:crypto"
import { expect, test } from "vitest"
import {
  aeadDecrypt,
  aeadEncrypt,
  base64,
  base64url,
  CALL_EMOJI,
  callEmoji,
  checkDigits,
  decryptJson,
  derivePasswordKeys,
  encryptJson,
  newKey,
  newKeyPair,
  newSalt,
  pairKey,
  pinCheck,
  pinHash,
  pinVaultKey,
  safetyNumber,
  sdpFingerprint,
  sealFor,
  unsealFrom,
} from "./crypto.ts"

// The other side of every format, built from Node's own cryptography: what a peer needs to read what we seal.

const derive = (input: Uint8Array, salt: Uint8Array, info: string) =>
  Buffer.from(hkdfSync("sha256", input, salt, info, 32))

function openWithNode(key: Uint8Array, blob: Uint8Array): Buffer {
  // HChaCha20 is a ChaCha20 block without the closing addition of its start state.
  const start = Buffer.from(blob.subarray(0, 16))
  const block = createCipheriv("chacha20", key, start).update(Buffer.alloc(64))
  const constants = Buffer.from("expand 32-byte k")
  const subkey = Buffer.alloc(32)
  for (let i = 0; i < 16; i += 4) {
    subkey.writeUInt32LE((block.readUInt32LE(i) - constants.readUInt32LE(i)) >>> 0, i)
    subkey.writeUInt32LE((block.readUInt32LE(48 + i) - start.readUInt32LE(i)) >>> 0, 16 + i)
  }
  const nonce = Buffer.concat([Buffer.alloc(4), blob.subarray(16, 24)])
  const cipher = createDecipheriv("chacha20-poly1305", subkey, nonce, { authTagLength: 16 })
  cipher.setAuthTag(blob.subarray(-16))
  return Buffer.concat([cipher.update(blob.subarray(24, -16)), cipher.final()])
}

function agreeWithNode(priv: Uint8Array, pub: Uint8Array): Buffer {
  const der = (prefix: string, key: Uint8Array) => Buffer.concat([Buffer.from(prefix, "hex"), key])
  return diffieHellman({
    privateKey: createPrivateKey({
      key: der("302e020100300506032b656e04220420", priv),
      format: "der",
      type: "pkcs8",
    }),
    publicKey: createPublicKey({ key: der("302a300506032b656e032100", pub), format: "der", type: "spki" }),
  })
}

test("a sealed blob opens by the standard cipher, and only whole and with its key", () => {
  const key = newKey()
  const text = new TextEncoder().encode("Привет, мир")
  const blob = aeadEncrypt(key, text)
  expect(blob).toHaveLength(24 + text.length + 16)
  expect(openWithNode(key, blob)).toEqual(Buffer.from(text))
  expect(aeadEncrypt(key, text)).not.toEqual(blob)

  const empty = aeadEncrypt(key, new Uint8Array())
  expect(aeadDecrypt(key, empty)).toHaveLength(0)
  expect(() => aeadDecrypt(key, empty.subarray(0, 39))).toThrow("bad ciphertext")
  expect(() => aeadDecrypt(newKey(), blob)).toThrow()
  blob[30]! ^= 1
  expect(() => aeadDecrypt(key, blob)).toThrow()

  const value = { text: "ё 🐶", list: [1, null] }
  expect(decryptJson(key, encryptJson(key, value))).toEqual(value)
})

test("base64 survives large blobs and its link form", () => {
  const bytes = Uint8Array.from({ length: 100_001 }, (_, i) => (i * 7) & 255)
  expect(base64.enc(bytes)).toBe(Buffer.from(bytes).toString("base64"))
  expect(base64.dec(base64.enc(bytes))).toEqual(bytes)
  const key = new Uint8Array(32).fill(251)
  expect(base64url.enc(key)).toBe(Buffer.from(key).toString("base64url"))
  expect(base64url.toStd(base64url.enc(key))).toBe(base64.enc(key))
  expect(() => base64.dec("не base64")).toThrow()
})

test("a key sealed for a person opens for that person alone", () => {
  // Several pairs, so that both orders of the public keys occur.
  for (let i = 0; i < 8; i++) {
    const [ann, ben, eve] = [newKeyPair(), newKeyPair(), newKeyPair()]
    const salt = Buffer.concat([ann.pub, ben.pub].sort(Buffer.compare))
    const shared = derive(agreeWithNode(ann.priv, ben.pub), salt, "vellomirk/seal")
    expect(Buffer.from(pairKey(ann.priv, ben.pub))).toEqual(shared)
    expect(Buffer.from(pairKey(ben.priv, ann.pub))).toEqual(shared)

    const key = newKey()
    const sealed = sealFor(ann.priv, base64.enc(ben.pub), key)
    expect(sealed).toHaveLength(96)
    expect(unsealFrom(ben.priv, base64.enc(ann.pub), sealed)).toEqual(key)
    expect(() => unsealFrom(eve.priv, base64.enc(ann.pub), sealed)).toThrow()
    expect(() => unsealFrom(ben.priv, base64.enc(eve.pub), sealed)).toThrow()

    const own = sealFor(ann.priv, base64.enc(ann.pub), key)
    expect(unsealFrom(ann.priv, base64.enc(ann.pub), own)).toEqual(key)
  }
})

test("password and PIN keys are the agreed derivations", async () => {
  const salt = newSalt()
  const raw = Buffer.from(salt, "base64")
  expect(raw).toHaveLength(16)

  const password = " Й\u0301же Ёж " // composed and decomposed letters, blanks kept
  const stretched = scryptSync(password.normalize("NFKC"), raw, 32, { N: 2 ** 15, r: 8, p: 1, maxmem: 2 ** 26 })
  const keys = await derivePasswordKeys(password.normalize("NFD"), salt)
  expect(keys.authKey).toBe(derive(stretched, raw, "vellomirk/auth").toString("base64"))
  expect(Buffer.from(keys.wrapKey)).toEqual(derive(stretched, raw, "vellomirk/wrap"))
  expect((await derivePasswordKeys(password.trim(), salt)).authKey).not.toBe(keys.authKey)

  const pin = scryptSync("0042", raw, 32, { N: 2 ** 14, r: 8, p: 1 })
  expect(pinHash("0042", salt)).toBe(pin.toString("base64"))
  expect(pinCheck(pin, salt)).toBe(derive(pin, raw, "vellomirk/pin-check").toString("base64"))
  expect(Buffer.from(pinVaultKey(pin, salt))).toEqual(derive(pin, raw, "vellomirk/pin-vault"))
})

test("fingerprints that people compare keep their leading zeros", () => {
  for (let i = 0; i < 300; i++) {
    const pub = newKey()
    const hash = createHash("sha256").update(pub).digest()
    const number = safetyNumber(base64.enc(pub))
    expect(number).toMatch(/^\d{5}( \d{5}){5}$/)
    expect(number.split(" ").map(Number)).toEqual([0, 2, 4, 6, 8, 10].map((at) => hash.readUInt16BE(at)))
    const digits = checkDigits(base64url.enc(pub))
    expect(digits).toMatch(/^\d{4}( \d{4}){3}$/)
    expect(digits.split(" ").map(Number)).toEqual([0, 2, 4, 6].map((at) => hash.readUInt16BE(at) % 10_000))
  }
})

test("both ends of a call see the same four emoji", () => {
  const sdp = (print: string) => `v=0\r\na=fingerprint:${print}\r\na=setup:active\r\n`
  const [here, there] = [sdp("SHA-256 ab:0C:ff"), sdp("sha-256 11:22:33")]
  expect(sdpFingerprint(here)).toBe("sha-256 AB:0C:FF")
  const hash = createHash("sha256").update("sha-256 11:22:33|sha-256 AB:0C:FF").digest()
  const expected = [...hash.subarray(0, 4)].map((byte) => CALL_EMOJI[byte & 63])
  expect(callEmoji(here, there)).toEqual(expected)
  expect(callEmoji(there, here)).toEqual(expected)
  expect(callEmoji(here, "v=0")).toBeNull()
  expect(callEmoji(undefined, there)).toBeNull()
  expect(CALL_EMOJI).toHaveLength(64)
  expect([CALL_EMOJI[0], CALL_EMOJI[30], CALL_EMOJI[50], CALL_EMOJI[59]]).toEqual(["🐶", "🐙", "🥝", "⭐"])
  expect([...CALL_EMOJI[61]!, ...CALL_EMOJI[62]!].map((part) => part.codePointAt(0))).toEqual([
    0x2744, 0xfe0f, 0x2602, 0xfe0f,
  ])
})
