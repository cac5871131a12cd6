/** Three rows: what red, green, blue and a fixed 1 add to the new red, green and blue. */
type Row = readonly [r: number, g: number, b: number, offset: number]
type ColourMatrix = readonly [Row, Row, Row]

const scaleMatrix = (r: number, g: number, b: number, [o1, o2, o3] = [0, 0, 0]): ColourMatrix => [
  [r, 0, 0, o1],
  [0, g, 0, o2],
  [0, 0, b, o3],
]

function contrastMatrix(k: number): ColourMatrix {
  // Keeps the middle grey of 128 in place. With k 1.25 the offset is -32: 200 becomes 218, and 100
  // becomes 93.
  const offset = 128 * (1 - k)
  return scaleMatrix(k, k, k, [offset, offset, offset])
}

function saturationMatrix(s: number): ColourMatrix {
  // The three weights add up to 1 - s, so each row adds up to 1 and greys stay as they are. With s
  // 0 the rows are equal and the result is grey; above 1 the colours move away from grey.
  const [a, b, c] = [0.2126 * (1 - s), 0.7152 * (1 - s), 0.0722 * (1 - s)]
  return [
    [a + s, b, c, 0],
    [a, b + s, c, 0],
    [a, b, c + s, 0],
  ]
}

/**
 * One matrix that does the work of both, in this order. Nothing is cut to 0 and 255 between the
 * two steps.
 */
function composeMatrix(first: ColourMatrix, then: ColourMatrix): ColourMatrix {
  const row = ([r, g, b, offset]: Row): Row => {
    const column = (i: 0 | 1 | 2 | 3) => r * first[0][i] + g * first[1][i] + b * first[2][i]
    // The offset of `first` goes through `then` as well: 10 in red, doubled by a row that adds 5,
    // makes 25.
    return [column(0), column(1), column(2), column(3) + offset]
  }
  return [row(then[0]), row(then[1]), row(then[2])]
}

const SEPIA: ColourMatrix = [
  [0.393, 0.769, 0.189, 0],
  [0.349, 0.686, 0.168, 0],
  [0.272, 0.534, 0.131, 0],
]

export const PHOTO_FILTERS = [
  { id: "none", label: "Без фильтра", matrix: null },
  { id: "bright", label: "Ярче", matrix: scaleMatrix(1.1, 1.1, 1.1, [12, 12, 12]) },
  { id: "contrast", label: "Контраст", matrix: composeMatrix(contrastMatrix(1.25), saturationMatrix(1.1)) },
  { id: "vivid", label: "Сочный", matrix: composeMatrix(saturationMatrix(1.45), contrastMatrix(1.08)) },
  {
    id: "warm",
    label: "Тёплый",
    matrix: composeMatrix(scaleMatrix(1.08, 1.02, 0.88, [10, 4, 0]), saturationMatrix(1.08)),
  },
  { id: "cold", label: "Холодный", matrix: scaleMatrix(0.9, 1, 1.1, [0, 4, 14]) },
  {
    id: "fade",
    label: "Пастель",
    matrix: composeMatrix(saturationMatrix(0.75), scaleMatrix(0.85, 0.85, 0.85, [34, 34, 34])),
  },
  { id: "bw", label: "Ч/Б", matrix: composeMatrix(saturationMatrix(0), contrastMatrix(1.12)) },
  { id: "sepia", label: "Сепия", matrix: SEPIA },
] as const satisfies { id: string; label: string; matrix: ColourMatrix | null }[]

export type FilterId = (typeof PHOTO_FILTERS)[number]["id"]

/** Changes the pixels in place; their opacity stays. */
export function filterPixels(pixels: Uint8ClampedArray, id: FilterId): void {
  // FilterId is made from this list, so each id is found in it.
  const matrix = PHOTO_FILTERS.find((filter) => filter.id === id)!.matrix
  if (!matrix) return
  // Millions of times over: looked up in the matrix each time, it takes several times as long.
  const [[a, b, c, d], [e, f, g, h], [i, j, k, l]] = matrix
  for (let at = 0; at < pixels.length; at += 4) {
    // All three are read before the first is written, as each new colour needs the old ones.
    const red = pixels[at]!
    const green = pixels[at + 1]!
    const blue = pixels[at + 2]!
    // The array itself rounds, and keeps to 0 and 255.
    pixels[at] = a * red + b * green + c * blue + d
    pixels[at + 1] = e * red + f * green + g * blue + h
    pixels[at + 2] = i * red + j * green + k * blue + l
  }
}
