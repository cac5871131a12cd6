import type { LegalDocument, LegalReply } from "@contract/legal.ts"
import { raise } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"

export const LEGAL_IDS = [
  { id: "terms", title: "Правила и условия" },
  { id: "privacy", title: "Конфиденциальность" },
  { id: "responsible", title: "Ответственная игра" },
]

export const openLegal = (id = "terms") => raise("vm:open-legal", id)

/** The documents of the last load, shared by all that show them. */
let legalDocsCache: LegalDocument[] | undefined

/** The editions have changed. */
export function forgetLegalDocs() {
  legalDocsCache = undefined
}

/** Undefined while they load; empty when they can't be had. */
export function useLegalDocs(): LegalDocument[] | undefined {
  const { data, error } = useLoad(async (signal) => {
    const { docs } = await api<LegalReply>("/api/legal", { auth: false, signal })
    legalDocsCache = docs
    return docs
  }, [])
  return data ?? legalDocsCache ?? (error ? [] : undefined)
}
