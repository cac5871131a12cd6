import { base64, base64url } from "../../core/base/crypto.ts"

/** CRC-16/XMODEM; of bytes that end with their own it is 0. */
function checksum(bytes: Uint8Array): number {
  let crc = 0
  for (const byte of bytes) {
    crc ^= byte << 8
    for (let bit = 0; bit < 8; bit++) crc = crc & 0x8000 ? ((crc << 1) ^ 0x1021) & 0xffff : crc << 1
  }
  return crc
}

/** "typo": it looks like one, but a letter is wrong. Money sent there would be nobody's. */
export function checkTonAddress(address: string): "right" | "typo" | "none" {
  if (/^-?\d:[\da-fA-F]{64}$/.test(address)) return "right"
  if (!/^[UEk0]Q[\w-]{46}$/.test(address)) return "none"
  return checksum(base64.dec(base64url.toStd(address))) === 0 ? "right" : "typo"
}
