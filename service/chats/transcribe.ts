import type { TranscribeReply } from "../../contract/message.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

const LARGEST = 64 * 1024 * 1024

/** Nobody listens: every recording says the same. */
export function transcribe({ http }: Service) {
  const listen = ({ bytes }: { bytes: Uint8Array | null }): TranscribeReply => {
    if (!bytes?.length) throw badInput("Запись пустая")
    return { text: "Здесь стоял бы текст этой записи." }
  }
  http.post("/api/transcribe", listen, { limit: LARGEST })
}
