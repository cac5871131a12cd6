const LABELS: Record<number, string> = { 86400: "через сутки", 604800: "через неделю", 2592000: "через месяц" }

/** When the messages of a chat delete themselves, for its seconds; empty for any other time. */
export const ttlLabel = (seconds: number | null | undefined): string => LABELS[seconds ?? 0] ?? ""
