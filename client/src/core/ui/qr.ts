// QR Code symbols of ISO/IEC 18004: byte mode, error correction level M, versions 1 to 10.

export interface QrSymbol {
  /** 1 to 10 */
  version: number
  /** 0 to 7 */
  mask: number
  /** Penalty of the mask; absent when the mask was given. */
  score?: number
  /** Modules a side. */
  size: number
  dark: (x: number, y: number) => boolean
  /** The modules row by row, 1 = dark. */
  raw: Uint8Array
}

interface Blocks {
  /** Error correction codewords of each block. */
  ec: number
  /** [number of blocks, data codewords of each], shorter blocks first. */
  groups: [count: number, data: number][]
}

/** By version, from 1. */
export const QR_EC_BLOCKS: Blocks[] = [
  { ec: 10, groups: [[1, 16]] },
  { ec: 16, groups: [[1, 28]] },
  { ec: 26, groups: [[1, 44]] },
  { ec: 18, groups: [[2, 32]] },
  { ec: 24, groups: [[2, 43]] },
  { ec: 16, groups: [[4, 27]] },
  { ec: 18, groups: [[4, 31]] },
  {
    ec: 22,
    groups: [
      [2, 38],
      [2, 39],
    ],
  },
  {
    ec: 22,
    groups: [
      [3, 36],
      [2, 37],
    ],
  },
  {
    ec: 26,
    groups: [
      [4, 43],
      [1, 44],
    ],
  },
]

/** Centres of the alignment patterns in both directions, by version, from 1. */
export const QR_ALIGN_POSITIONS: number[][] = [
  [],
  [6, 18],
  [6, 22],
  [6, 26],
  [6, 30],
  [6, 34],
  [6, 22, 38],
  [6, 24, 42],
  [6, 26, 46],
  [6, 28, 50],
]

export const QR_MASKS: ((x: number, y: number) => boolean)[] = [
  (x, y) => (x + y) % 2 === 0,
  (_, y) => y % 2 === 0,
  (x) => x % 3 === 0,
  (x, y) => (x + y) % 3 === 0,
  (x, y) => (Math.floor(x / 3) + Math.floor(y / 2)) % 2 === 0,
  (x, y) => ((x * y) % 2) + ((x * y) % 3) === 0,
  (x, y) => (((x * y) % 2) + ((x * y) % 3)) % 2 === 0,
  (x, y) => (((x + y) % 2) + ((x * y) % 3)) % 2 === 0,
]

export function qrDataCapacity(version: number): number {
  return QR_EC_BLOCKS[version - 1]!.groups.reduce((sum, [count, data]) => sum + count * data, 0)
}

/** Powers and logarithms of 2 in GF(256) with the polynomial 0x11D. */
const GF_EXP = new Uint8Array(512)
const GF_LOG = new Uint8Array(256)
for (let i = 0, value = 1; i < 255; i++) {
  GF_EXP[i] = value
  GF_EXP[i + 255] = value
  GF_LOG[value] = i
  value <<= 1
  if (value > 255) value ^= 0x11d
}

const gfMul = (a: number, b: number) => (a && b ? GF_EXP[GF_LOG[a]! + GF_LOG[b]!]! : 0)

/** (x − 2⁰)(x − 2¹)… as coefficients from the highest power down. */
function rsGenerator(degree: number): number[] {
  let polynomial = [1]
  for (let i = 0; i < degree; i++) {
    const shifted = polynomial.map((value) => gfMul(value, GF_EXP[i]!))
    polynomial = [...polynomial, 0].map((value, index) => value ^ (shifted[index - 1] ?? 0))
  }
  return polynomial
}

function rsRemainder(data: Uint8Array, count: number): Uint8Array {
  const generator = rsGenerator(count)
  const register = new Uint8Array(count)
  for (const byte of data) {
    const factor = byte ^ register[0]!
    register.copyWithin(0, 1)
    register[count - 1] = 0
    for (let j = 0; j < count; j++) register[j]! ^= gfMul(generator[j + 1]!, factor)
  }
  return register
}

/** The final codeword sequence: length, data and padding in blocks, with their error correction. */
function qrInterleaved(bytes: Uint8Array, version: number): number[] {
  const capacity = qrDataCapacity(version)
  const bits: number[] = []
  const write = (value: number, length: number) => {
    for (let i = length - 1; i >= 0; i--) bits.push((value >>> i) & 1)
  }
  write(0b0100, 4)
  write(bytes.length, version < 10 ? 8 : 16)
  for (const byte of bytes) write(byte, 8)
  write(0, Math.min(4, capacity * 8 - bits.length))
  write(0, (8 - (bits.length % 8)) % 8)

  const data = new Uint8Array(capacity)
  const filled = bits.length / 8
  bits.forEach((bit, index) => {
    data[index >> 3]! |= bit << (7 - (index & 7))
  })
  for (let i = filled; i < capacity; i++) data[i] = (i - filled) % 2 ? 0x11 : 0xec

  const { ec, groups } = QR_EC_BLOCKS[version - 1]!
  const blocks: Uint8Array[] = []
  let start = 0
  for (const [count, length] of groups) {
    for (let i = 0; i < count; i++) {
      blocks.push(data.subarray(start, start + length))
      start += length
    }
  }
  const corrections = blocks.map((block) => rsRemainder(block, ec))
  const out: number[] = []
  for (const parts of [blocks, corrections]) {
    const longest = Math.max(...parts.map((part) => part.length))
    for (let i = 0; i < longest; i++) {
      for (const part of parts) if (i < part.length) out.push(part[i]!)
    }
  }
  return out
}

/** The value with the remainder of its division behind it. */
function withRemainder(value: number, steps: number, polynomial: number): number {
  let remainder = value
  for (let i = 0; i < steps; i++) {
    remainder <<= 1
    if (remainder >> steps) remainder ^= polynomial
  }
  return (value << steps) | remainder
}

type Matrix = Pick<QrSymbol, "size" | "dark" | "raw">

function qrMatrix(version: number, codewords: number[], mask: number): Matrix {
  const size = 4 * version + 17
  const raw = new Uint8Array(size * size)
  const fixed = new Uint8Array(size * size)
  const place = (x: number, y: number, dark: boolean | number) => {
    raw[y * size + x] = dark ? 1 : 0
    fixed[y * size + x] = 1
  }
  const square = (cx: number, cy: number, radius: number, isDark: (distance: number) => boolean) => {
    for (let y = Math.max(0, cy - radius); y <= Math.min(size - 1, cy + radius); y++) {
      for (let x = Math.max(0, cx - radius); x <= Math.min(size - 1, cx + radius); x++) {
        place(x, y, isDark(Math.max(Math.abs(x - cx), Math.abs(y - cy))))
      }
    }
  }

  for (const [x, y] of [
    [3, 3],
    [size - 4, 3],
    [3, size - 4],
  ] as const) {
    square(x, y, 4, (distance) => distance !== 2 && distance !== 4)
  }
  for (let i = 8; i <= size - 9; i++) {
    place(i, 6, i % 2 === 0)
    place(6, i, i % 2 === 0)
  }
  const centres = QR_ALIGN_POSITIONS[version - 1]!
  const last = centres.at(-1)
  for (const x of centres) {
    for (const y of centres) {
      const onFinder = (x === 6 && (y === 6 || y === last)) || (x === last && y === 6)
      if (!onFinder) square(x, y, 2, (distance) => distance !== 1)
    }
  }

  // Level M has the bits 00, so the data of the format are the mask alone.
  const format = withRemainder(mask, 10, 0x537) ^ 0x5412
  for (let i = 0; i < 15; i++) {
    const bit = (format >> i) & 1
    if (i < 6) place(8, i, bit)
    else if (i < 8) place(8, i + 1, bit)
    else place(i === 8 ? 7 : 14 - i, 8, bit)
    if (i < 8) place(size - 1 - i, 8, bit)
    else place(8, size - 15 + i, bit)
  }
  place(8, size - 8, true)

  if (version >= 7) {
    const bits = withRemainder(version, 12, 0x1f25)
    for (let i = 0; i < 18; i++) {
      const [far, near] = [size - 11 + (i % 3), Math.floor(i / 3)]
      place(far, near, (bits >> i) & 1)
      place(near, far, (bits >> i) & 1)
    }
  }

  let next = 0
  for (let pair = size - 1; pair >= 1; pair -= 2) {
    const right = pair <= 6 ? pair - 1 : pair
    const upward = ((right + 1) & 2) === 0
    for (let step = 0; step < size; step++) {
      const y = upward ? size - 1 - step : step
      for (const x of [right, right - 1]) {
        const at = y * size + x
        if (fixed[at]) continue
        const bit = next < codewords.length * 8 ? (codewords[next >> 3]! >> (7 - (next & 7))) & 1 : 0
        next++
        raw[at] = bit ^ Number(QR_MASKS[mask]!(x, y))
      }
    }
  }
  return { size, raw, dark: (x, y) => raw[y * size + x] === 1 }
}

const FINDER_LIKE = ["10111010000", "00001011101"]

/** How badly a reader may take the symbol for something else. */
export function qrPenalty({ size, raw }: Pick<QrSymbol, "size" | "raw">): number {
  const lines: string[] = []
  for (let i = 0; i < size; i++) {
    lines.push(raw.subarray(i * size, (i + 1) * size).join(""))
    lines.push(Array.from({ length: size }, (_, j) => raw[j * size + i]).join(""))
  }
  let score = 0
  for (const line of lines) {
    for (const run of line.match(/0{5,}|1{5,}/g) ?? []) score += run.length - 2
    for (let i = 0; i + 11 <= size; i++) if (FINDER_LIKE.includes(line.slice(i, i + 11))) score += 40
  }
  let dark = 0
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const at = y * size + x
      dark += raw[at]!
      if (x === size - 1 || y === size - 1) continue
      const sum = raw[at]! + raw[at + 1]! + raw[at + size]! + raw[at + size + 1]!
      if (sum === 0 || sum === 4) score += 3
    }
  }
  return score + 10 * Math.floor(Math.abs((dark * 100) / (size * size) - 50) / 5)
}

export function encodeQr(text: unknown, { mask }: { mask?: number | null } = {}): QrSymbol {
  const bytes = new TextEncoder().encode(String(text))
  const fits = (version: number) => bytes.length <= qrDataCapacity(version) - (version < 10 ? 2 : 3)
  const version = QR_EC_BLOCKS.findIndex((_, index) => fits(index + 1)) + 1
  if (!version) throw new Error("Слишком длинный текст для QR-кода")

  const codewords = qrInterleaved(bytes, version)
  if (mask != null) return { version, mask, ...qrMatrix(version, codewords, mask) }
  let best: QrSymbol | undefined
  for (let candidate = 0; candidate < QR_MASKS.length; candidate++) {
    const matrix = qrMatrix(version, codewords, candidate)
    const score = qrPenalty(matrix)
    if (!best || score < best.score!) best = { version, mask: candidate, score, ...matrix }
  }
  return best!
}

/** One path of unit squares, for a view of `size + 2 × quiet` a side. */
export function qrSvgPath({ size, dark }: QrSymbol, quiet = 4): string {
  let path = ""
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) if (dark(x, y)) path += `M${x + quiet} ${y + quiet}h1v1h-1z`
  }
  return path
}
