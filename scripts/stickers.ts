// Makes the built-in stickers of their drawings in scripts/stickers/: `npx tsx scripts/stickers.ts` after a change there.
import { mkdirSync, readdirSync, readFileSync } from "node:fs"
import sharp from "sharp"

const SOURCES = "scripts/stickers"
const TARGET = "public/stickers"
/** What all of them are made of: the lizard's parts and colours. */
const PARTS = "lizard.svg"

const LIMB = /<g class="limb[^"]*">.*?<\/g>/gs

/** What stands within the file's outermost element, with the dark edge behind each limb. */
const drawingOf = (file: string) =>
  readFileSync(`${SOURCES}/${file}`, "utf8")
    .replace(/^<svg[^>]*>|<\/svg>\s*$/g, "")
    .replace(LIMB, (limb) => limb.replace(/"limb[^"]*"/, '"limb-edge"') + limb)

mkdirSync(TARGET, { recursive: true })
const parts = drawingOf(PARTS)
for (const file of readdirSync(SOURCES)) {
  if (file === PARTS) continue
  // Made smaller, so that the white edge has room. The empty square gives the filter the whole picture to work in.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512" width="512" height="512">${parts}
    <g filter="url(#cut)">
      <path d="M0 0h512v512H0z" fill="none" />
      <g transform="translate(15 15) scale(.94)">${drawingOf(file)}</g>
    </g>
  </svg>`
  await sharp(Buffer.from(svg))
    .resize(384)
    .webp({ quality: 84, effort: 6, smartSubsample: true })
    .toFile(`${TARGET}/${file.replace(".svg", ".webp")}`)
}
