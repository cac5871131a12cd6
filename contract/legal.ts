/** A paragraph, or a list of points. */
export type LegalBlock = string | string[]

export interface LegalDocument {
  id: string
  /** For its tab. */
  short: string
  title: string
  /** The date of this edition, in words. */
  date_text: string
  sections: { title: string; body: LegalBlock[] }[]
}

/** GET "/api/legal": the casino's documents, for everybody. */
export interface LegalReply {
  docs: LegalDocument[]
}
