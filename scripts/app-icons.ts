// Draws the site's icons from the logo: `npx tsx scripts/app-icons.ts` after a change of logo.svg.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { chromium } from "playwright"
import { findChromium } from "./chromium.mjs"

const mark = readFileSync("client/src/core/ui/logo.svg", "utf8")
/**
 * Without its outer tags the drawing can be put into another svg that sets the size and the place.
 */
const inside = mark.replace(/^<svg[^>]*>|<\/svg>\s*$/g, "")
/**
 * Centres the mark on the 64-unit tile: a share of 0.5 gives a side of 32 and a gap of 16 on all
 * four sides.
 */
const nested = (share: number) => {
  const side = 64 * share
  const gap = (64 - side) / 2
  return `<svg x="${gap}" y="${gap}" width="${side}" height="${side}" viewBox="0 0 64 64" fill="none" stroke-linecap="round">${inside}</svg>`
}
/** The mark on its dark tile. Phones cut the maskable one to a shape of their own, so its tile has no corners. */
const tile = (radius: number, share: number) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64">
  <defs>
    <linearGradient id="t" x2="0" y2="1">
      <stop stop-color="#16251c" />
      <stop offset="1" stop-color="#070a08" />
    </linearGradient>
  </defs>
  <rect width="64" height="64" rx="${radius}" fill="url(#t)" />
  ${nested(share)}
</svg>
`

const files: [file: string, size: number, svg: string][] = [
  ["pwa-64x64.png", 64, tile(14, 0.72)],
  ["pwa-192x192.png", 192, tile(14, 0.66)],
  ["pwa-512x512.png", 512, tile(14, 0.66)],
  ["maskable-icon-512x512.png", 512, tile(0, 0.5)],
  ["apple-touch-icon-180x180.png", 180, tile(0, 0.62)],
  ["favicon-32x32.png", 32, mark],
  ["logo-mark-256.png", 256, mark],
  ["logo-alpha.png", 512, mark],
]

mkdirSync("public/icons", { recursive: true })
writeFileSync("public/icons/logo.svg", mark)
const browser = await chromium.launch({ executablePath: findChromium() })
const page = await browser.newPage()
for (const [file, size, svg] of files) {
  // The screenshot takes the whole viewport, so its size is the size of the file in pixels.
  await page.setViewportSize({ width: size, height: size })
  // In base64 the quotes of the svg can't end the src attribute, nor can its # signs cut the
  // address short.
  const source = `data:image/svg+xml;base64,${Buffer.from(svg).toString("base64")}`
  await page.setContent(
    `<body style="margin:0"><img style="display:block" width="${size}" height="${size}" src="${source}">`,
  )
  // Keeps what lies outside the mark or the rounded corners transparent instead of white.
  await page.screenshot({ path: `public/${file}`, omitBackground: true })
}
await browser.close()
