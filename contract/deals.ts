/** A file in the discussion of a deal, as the service describes it. */
export interface DealFileRef {
  name?: string
  mime?: string
  /** Bytes. */
  size?: number
}
