import type { PrivacyReply, WhoMayCall } from "@contract/privacy.ts"

/** From the freest to the strictest. */
export const CALL_RULES = [
  { key: "all", label: "Все", form: "все" },
  { key: "contacts", label: "Контакты", form: "только контакты" },
  { key: "nobody", label: "Никто", form: "никто" },
] as const satisfies { key: WhoMayCall; label: string; form: string }[]

export const strictness = (rule: WhoMayCall) => CALL_RULES.findIndex(({ key }) => key === rule)

export const callRules = ({ calls_audio: audio = "all", calls_video: video = audio }: PrivacyReply) => ({
  audio,
  video,
})

export function callsText(privacy: PrivacyReply): string {
  const { audio, video } = callRules(privacy)
  const formOf = (rule: WhoMayCall) => CALL_RULES[strictness(rule)]!.form
  const text = audio === video ? `Звонят ${formOf(audio)}` : `Звонки: ${formOf(audio)} · видео: ${formOf(video)}`
  const exceptions = (privacy.always?.length ?? 0) + (privacy.never?.length ?? 0)
  return exceptions > 0 ? `${text} · исключений: ${exceptions}` : text
}

/** What choosing a rule for calls changes: video follows it down always, and up only when both were the same. */
export function audioChange(privacy: PrivacyReply, rule: WhoMayCall): PrivacyReply {
  const { audio, video } = callRules(privacy)
  const follows = video === audio || strictness(video) < strictness(rule)
  return { calls_audio: rule, ...(follows && { calls_video: rule }) }
}
