import { sleep } from "./async.ts"
import { isFirefox } from "./platform.ts"

type Load = <T>(begin: () => Promise<T>, files?: string[]) => Promise<T>

const AGAIN_MS = 1000

/** The server has only the files of a newer version. */
export class Outdated extends Error {}

const arrived = new Set<string>()

async function fetchAll(files: string[]): Promise<void> {
  const fetchOne = async (file: string) => {
    const answer = await fetch(`/${file}`)
    if (answer.status === 404) throw new Outdated("Вышла новая версия. Перезагрузите приложение")
    await answer.blob()
    arrived.add(file)
  }
  await Promise.all(files.filter((file) => !arrived.has(file)).map(fetchOne))
}

/** Every `import()` of the built client goes this way, with the files that it needs. */
export const askAgain =
  (load: Load): Load =>
  (begin, files = []) => {
    // Firefox asks for a module only once in a page, also when it got lost on the way.
    const first = isFirefox ? fetchAll(files).then(() => load(begin, files)) : load(begin, files)
    return first.catch(async () => {
      // One lost request is no reason to trouble anybody.
      await sleep(AGAIN_MS)
      // Safari takes a preload that got lost for the module itself, until another kind of request has brought it.
      await fetchAll(files)
      return load(begin, files)
    })
  }
