import type { OpenChat } from "./open-chat.ts"

const STEP = 0.03
const LINGER_MS = 400

/** Shows how far the files are that are on their way; of several, the one that moved last. */
export function createUploadProgress({ store }: OpenChat) {
  let running = 0
  const hide = () => {
    if (running === 0) store.setState({ progress: null })
  }
  return {
    hide: () => store.setState({ progress: null }),
    begin() {
      running++
      let shown = Number.NEGATIVE_INFINITY
      return {
        report(done: number) {
          if (Math.abs(done - shown) < STEP && done < 1) return
          shown = done
          store.setState({ progress: done })
        },
        end() {
          running--
          setTimeout(hide, LINGER_MS)
        },
      }
    },
  }
}
export type UploadProgress = ReturnType<typeof createUploadProgress>
export type ProgressRun = ReturnType<UploadProgress["begin"]>
