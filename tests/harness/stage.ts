import { join } from "node:path"
import type { Page } from "playwright"
import { afterAll, afterEach, beforeAll } from "vitest"
import { openService, type TestService } from "./service.ts"
import { type Mirror, openBrowsers, openMirror } from "./session-browsers.ts"

interface StageOptions {
  mirrors?: number
  /** The script in this folder that each page runs. */
  page?: string
  maxFileMb?: number
}

export const connected = (page: Page) => page.waitForFunction(() => window.vm?.app().ready && window.vm.app().connected)

/** For a test file: signed-in people, each with a browser, over a service that can die and come back as it was. */
export function setStage({ mirrors: count = 1, page: script, maxFileMb }: StageOptions) {
  const mirrors: Mirror[] = []
  const pages: Page[] = []
  let service: TestService
  let browsers: Awaited<ReturnType<typeof openBrowsers>>

  const closedAfterwards = async (opened: Promise<Page>) => {
    const page = await opened
    pages.push(page)
    return page
  }

  beforeAll(async () => {
    service = await openService({ maxFileMb })
    while (mirrors.length < count) mirrors.push(await openMirror(Number(new URL(service.origin).port)))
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
  })

  return {
    mirrors,
    /** Past the mirrors. */
    origin: () => service.origin,
    stopService: () => service.stop(),
    startAgain: () => service.startAgain(),
    tell: (route: string, body: object) => service.tell(route, body),
    openTab: (beside: Page) => browsers.openTab(beside),
    /** Keeps its storage under that name: closed and started again, it is the same browser. */
    startBrowser: (profile: string) => closedAfterwards(browsers.startBrowser(join(service.folder, profile))),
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
