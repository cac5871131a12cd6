import { uploadCancelled } from "@/core/net/uploads.ts"
import type { OpenChat } from "./open-chat.ts"
import type { Upload } from "./sealed-send.ts"

const STEP = 0.03
const LINGER_MS = 400

/** The files that are being prepared or sent: how far they are, and calling them off. */
export function createUploads({ store }: OpenChat) {
  const running = new Set<Upload>()
  const hide = () => {
    if (running.size === 0) store.setState({ progress: null })
  }

  return {
    async track<T>(job: (upload: Upload) => Promise<T>): Promise<T> {
      let shown = Number.NEGATIVE_INFINITY
      const report = (done: number) => {
        // The others wait for their turn.
        const [first] = running
        if (first !== upload || (done - shown < STEP && done < 1)) return
        shown = done
        store.setState({ progress: done })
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
      store.setState({ progress: null })
    },
  }
}

export type Uploads = ReturnType<typeof createUploads>
