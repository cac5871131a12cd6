export interface ReportEvidence {
  /** Id of the message. */
  id: number
  text?: string
  /** What it is, when it is more than a text. */
  media?: string
}

/** POST "/api/reports" */
export interface ReportRequest {
  product: "user" | "bot" | "chat" | "channel"
  kind: "user" | "bot" | "group" | "channel" | "post" | "story"
  target_id: number
  reason: string
  note?: string
  evidence?: ReportEvidence[]
}

export interface ReportReply {
  /** This person has complained of it before. */
  duplicate?: boolean
}
