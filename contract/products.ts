import type { ProfileGeo } from "./profile.ts"

export interface ProductSection {
  /** "top": large tiles, "adult": with a note, "pc": programs for a computer. */
  key: string
  title?: string
  sub?: string
  /** Label of the folder's button. */
  cta?: string
  /** Shown as one tile that opens a page with the products. */
  folder?: boolean
}

export interface ProductRecord {
  key: string
  /** Key of its section. */
  section: string
  title: string
  sub?: string
  cta?: string
  icon?: string
  /** What opens. */
  view: string
  stage?: "live" | "soon" | "beta"
  hidden?: boolean
  /** Why the person can't open it yet. */
  locked?: { code: string; text: string } | null
  /** 18+ */
  adult?: boolean
  /** An installer: the path below the service, and its size in bytes. */
  download?: { path?: string; version?: string; size?: number }
  /** Path of its instructions. */
  guide?: string
}

/** GET "/api/products?v=2" */
export interface ProductCatalog {
  sections: ProductSection[]
  products: ProductRecord[]
  profile: ProfileGeo | null
  profile_complete: boolean
}
