/*
 * Runs the bench from start to end. It builds the site into a temporary folder, starts a service
 * with a made world, signs three people in, each in a browser context of their own, and passes
 * them as one stage to the chosen measures. The figures are printed as a table and kept as JSON.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { cpus, loadavg, tmpdir, totalmem } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { chromium } from "playwright"
import { findChromium } from "../scripts/chromium.mjs"
import { fillSignIn } from "../tests/harness/page.ts"
import { measureLongChat, measureMessage, measureOpening } from "./chat.ts"
import { type Figure, tableOf } from "./figures.ts"
import { measureGames } from "./games.ts"
import { FILE_MB, measureParts, measureUpload } from "./parts.ts"
import { measurePictures } from "./pictures.ts"
import { buildSite } from "./site.ts"
import { measureSizes, measureStart } from "./start.ts"
import { makeWorld, type World } from "./world.ts"

/**
 * The keys are the names that the command line takes, and their order is the order of the run.
 * Measures share the signed-in pages, so what one leaves behind meets the next.
 */
const MEASURES = {
  sizes: measureSizes,
  start: measureStart,
  games: measureGames,
  opening: measureOpening,
  parts: measureParts,
  long: measureLongChat,
  pictures: measurePictures,
  message: measureMessage,
  upload: measureUpload,
}
const HERE = fileURLToPath(new URL(".", import.meta.url))

const chosen = process.argv.slice(2)
const folder = mkdtempSync(join(tmpdir(), "vm-bench-"))
// An exit handler can only do synchronous work, hence `rmSync`; it also runs when the bench fails.
process.on("exit", () => rmSync(folder, { recursive: true, force: true }))
const site = join(folder, "site")
await buildSite(site)
const world = await makeWorld(site, FILE_MB)
const browser = await chromium.launch({ executablePath: findChromium() })
const figures: Figure[] = []
try {
  // A new context has its own storage, so sign-ins don't mix. Whoever opens a page closes its
  // context.
  const open = async () => {
    const viewport = { width: 390, height: 844 }
    // The worker would answer the empty page with the app.
    const serviceWorkers = "block"
    const context = await browser.newContext({
      viewport,
      serviceWorkers,
      locale: "ru-RU",
      baseURL: world.service.origin,
    })
    await context.addInitScript({ path: join(HERE, "probe.js") })
    const page = await context.newPage()
    page.on("pageerror", (error) => console.error("[page]", error))
    return page
  }
  const enter = async (person: World["anna"]) => {
    const page = await open()
    await fillSignIn(page, person)
    await page.waitForLoadState("networkidle")
    return page
  }
  const stage = {
    world,
    open,
    anna: await enter(world.anna),
    boris: await enter(world.boris),
    lab: await enter(world.nobody),
  }
  // Comes after the sign-in and in the same context, so the lab page finds the stored session.
  await stage.lab.goto("/bench/lab.html")
  await stage.lab.waitForFunction(() => window.vm.app().ready && window.vm.app().connected)

  for (const [name, measure] of Object.entries(MEASURES)) {
    // Without arguments all run; "upload message" runs these two, message first. An unknown name
    // matches nothing and gives no error.
    if (chosen.length && !chosen.includes(name)) continue
    console.log(`… ${name}`)
    figures.push(...(await measure(stage)))
  }
} finally {
  await browser.close()
  await world.service.close()
}

/**
 * Taken after the run, so the load averages include the bench itself.
 */
const machine = {
  at: new Date().toISOString(),
  browser: browser.version(),
  cpu: `${cpus().length} × ${cpus()[0]?.model}`,
  memory: `${Math.round(totalmem() / 2 ** 30)} GB`,
  load: loadavg().map((load) => Math.round(load * 10) / 10),
}
console.log(`\n${tableOf(figures)}\n\n${Object.values(machine).join(" · ")}`)
const results = join(HERE, "../.run")
mkdirSync(results, { recursive: true })
writeFileSync(join(results, "bench.json"), JSON.stringify({ machine, figures }, null, 2))
console.log("The same as JSON: .run/bench.json")
