import type { Bytes } from "./broadcasts.ts"

/** An identity check that waits for the staff, or is decided. */
export interface KycRequest {
  id: number
  open: boolean
  /** The decided state, in words. */
  status: string
  /** "ai": the automatic check. */
  decided_by?: string
  username?: string
  display_name?: string
  /** "model": by document and selfies; else the age alone, by a selfie. */
  kind: string
  birth_date?: string
  appeal_note?: string
  /** Why somebody should look. */
  reasons: string[]
  frames: { doc?: { file: string }[]; selfie?: { file: string }[]; doc_face?: { file: string } | null }
}

/** GET "/api/cam/admin/kyc/<id>" */
export interface KycReply {
  kyc: KycRequest
}

/** POST "/api/cam/admin/kyc/<id>/decide" */
export interface KycDecision {
  action: "approve" | "reject"
  note: string
}

export interface ModerationEvents {
  "adultcam:viewers": { channel_id: number; viewers: number }
  /** "decided": a moderator has. */
  "adultcam:ended": { channel_id: number; reason: string }
  "staff:open": { kind: string; id?: number }
}

/** The camera with which the owner of an 18+ channel shows themselves. */
export interface ModerationSignals {
  "adultcam:start": { channel_id: number; mime?: string }
  "adultcam:chunk": { channel_id: number; data: Bytes }
  "adultcam:stop": { channel_id: number }
}
