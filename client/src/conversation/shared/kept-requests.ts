import { getAccountId } from "@/core/net/session.ts"
import { readDraft, writeDraft } from "./drafts.ts"
import { draftKey } from "./use-draft.ts"

/** Requests that must be answered even if this page is gone by then, by what each asks for. They lie beside the drafts. */
export function keptRequests<T>(name: string) {
  const storeKey = () => draftKey(name, getAccountId() ?? 0)
  const read = (): Record<string, T> => {
    try {
      return (JSON.parse(readDraft(storeKey()) || "{}") as Record<string, T> | null) ?? {}
    } catch {
      return {}
    }
  }
  return {
    read,
    /** Null: it is answered. */
    keep(asked: string | number, request: T | null) {
      const { [asked]: _, ...rest } = read()
      const next = request === null ? rest : { ...rest, [asked]: request }
      writeDraft(storeKey(), Object.keys(next).length ? JSON.stringify(next) : null)
    },
  }
}
