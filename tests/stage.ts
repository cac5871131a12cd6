import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Page } from "playwright"
import { afterAll, afterEach, beforeAll } from "vitest"
import { type RunningService, startService } from "../service/start.ts"
import { type Mirror, openBrowsers, openMirror } from "./session-browsers.ts"
import { callTestRoute } from "./test-route.ts"

interface StageOptions {
  mirrors?: number
  /** The script in tests/ that each page runs. */
  page?: string
  maxFileMb?: number
}

export const connected = (page: Page) => page.waitForFunction(() => window.vm?.app().ready && window.vm.app().connected)

/** For a test file: signed-in people, each with a browser, over a service that can die and come back as it was. */
export function setStage({ mirrors: count = 1, page: script, maxFileMb }: StageOptions) {
  const folder = mkdtempSync(join(tmpdir(), "vm-stage-"))
  const mirrors: Mirror[] = []
  const pages: Page[] = []
  let port = 0
  let service: RunningService
  let browsers: Awaited<ReturnType<typeof openBrowsers>>

  const startAgain = async () => {
    service = await startService({ ports: [port], dataDir: join(folder, "service"), test: true, maxFileMb })
    port = Number(new URL(service.origins[0]!).port)
  }
  const closedAfterwards = async (opened: Promise<Page>) => {
    const page = await opened
    pages.push(page)
    return page
  }

  beforeAll(async () => {
    await startAgain()
    while (mirrors.length < count) mirrors.push(await openMirror(port))
    browsers = await openBrowsers(
      mirrors.map(({ origin }) => origin),
      script,
    )
  }, 60_000)
  afterEach(async () => {
    for (const page of pages.splice(0)) await page.context().close()
  })
  afterAll(async () => {
    await browsers?.close()
    await Promise.all(mirrors.map((mirror) => mirror.down()))
    await service?.close()
    rmSync(folder, { recursive: true, force: true })
  })

  return {
    folder,
    mirrors,
    /** Past the mirrors. */
    origin: () => `http://localhost:${port}`,
    stopService: () => service.close(),
    startAgain,
    tell: (route: string, body: object) => callTestRoute(`http://localhost:${port}`, route, body),
    openTab: (beside: Page) => browsers.openTab(beside),
    /** Keeps its storage in the folder. */
    startBrowser: (profile: string) => closedAfterwards(browsers.startBrowser(profile)),
    /** Somebody new, signed in, in a browser of their own. */
    async person(name: string, opened = closedAfterwards(browsers.newPage())) {
      const page = await opened
      page.on("pageerror", (error) => console.error(name, error))
      const user = await page.evaluate((name) => window.vm.signUp(name), name)
      await page.reload()
      await connected(page)
      return { page, user }
    },
  }
}
