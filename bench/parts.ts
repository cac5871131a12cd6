/*
 * Turns what the lab page measures into figures: decoding and showing messages, and uploading a
 * file. The work and its timing happen in the browser; only plain numbers come back through
 * `evaluate`.
 */
import { type Figure, median } from "./figures.ts"
import type { Stage } from "./stage.ts"

export const FILE_MB = 100
const UPLOADS = 5

export async function measureParts({ lab }: Stage): Promise<Figure[]> {
  // Awaited one by one, since both would compete for the same main thread.
  const decode = await lab.evaluate(() => window.lab.decode())
  const show = await lab.evaluate(() => window.lab.show())
  return [
    {
      what: "decode 60 sealed messages",
      value: decode.value,
      unit: "ms",
      floor: { what: "the cipher alone on the same bytes", value: decode.floor },
      goal: { at: 3, of: "ratio" },
    },
    {
      what: "show them",
      value: show.value,
      unit: "ms",
      floor: { what: "60 bare rows of the same text", value: show.floor },
      goal: { at: 3, of: "ratio" },
    },
  ]
}

export async function measureUpload({ lab }: Stage): Promise<Figure[]> {
  const runs = []
  for (let i = 0; i < UPLOADS; i++) runs.push(await lab.evaluate((mb) => window.lab.upload(mb), FILE_MB))
  // The medians of value and floor may come from different runs, while the longest task is the
  // worst of all five. With a floor of 2,000 ms the upload may take 2,600.
  return [
    {
      what: `seal and upload ${FILE_MB} MB`,
      value: median(runs.map(({ value }) => value)),
      unit: "ms",
      floor: {
        what: "cipher, one write to the device, plain slices of 1 MiB",
        value: median(runs.map(({ floor }) => floor)),
      },
      goal: { at: 1.3, of: "ratio" },
    },
    {
      what: "the page's longest task meanwhile; under 50 ms counts as none",
      value: Math.max(...runs.map(({ longestTask }) => longestTask)),
      unit: "ms",
      goal: { at: 50, of: "value" },
    },
  ]
}
