import { createStore } from "zustand/vanilla"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { uploadCancelled } from "@/core/net/uploads.ts"
import type { OpenChat } from "./open-chat.ts"
import type { Upload } from "./sealed-send.ts"

const STEP = 0.03
const LINGER_MS = 400

const createLine = () => ({ running: new Set<Upload>(), progress: createStore<number | null>(() => null) })

/** By chat. They go on while it is closed: whoever opens it again sees them, and posts nothing twice. */
const lines = new Map<number, ReturnType<typeof createLine>>()
onAccountWipe(() => lines.clear())

function lineOf(chatId: number) {
  const line = lines.get(chatId) ?? createLine()
  lines.set(chatId, line)
  return line
}

/** The files that are being prepared or sent: how far they are, and calling them off. */
export function createUploads({ id, store }: OpenChat) {
  const { running, progress } = lineOf(id)
  const hide = () => {
    if (running.size === 0) progress.setState(null, true)
  }

  return {
    /** Shows how far they are until the returned function is called. */
    follow() {
      const show = () => store.setState({ progress: progress.getState() })
      show()
      return progress.subscribe(show)
    },
    async track<T>(job: (upload: Upload) => Promise<T>): Promise<T> {
      let shown = Number.NEGATIVE_INFINITY
      const report = (done: number) => {
        // The progress is that of the first upload: the others wait for their turn.
        const [first] = running
        if (first !== upload || (done - shown < STEP && done < 1)) return
        shown = done
        progress.setState(done, true)
      }
      const upload = { stop: new AbortController(), report }
      running.add(upload)
      try {
        return await job(upload)
      } catch (error) {
        throw upload.stop.signal.aborted ? uploadCancelled() : error
      } finally {
        running.delete(upload)
        setTimeout(hide, LINGER_MS)
      }
    },
    cancelUploads() {
      for (const { stop } of running) stop.abort(uploadCancelled())
      progress.setState(null, true)
    },
  }
}

export type Uploads = ReturnType<typeof createUploads>
