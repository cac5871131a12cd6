/*
 * Shows the translation of a message inside its bubble: a spinner while it is being made, then the
 * text under a heading with a button to hide it. The result itself and the hiding are left to the
 * caller.
 */
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { MessageRowProps } from "./row-props.ts"
import css from "./translation.module.css"

/** Completes "Перевод с …". */
const TRANSLATE_FROM: Partial<Record<string, string>> = {
  en: "английского",
  uk: "украинского",
  uz: "узбекского",
  kk: "казахского",
  ky: "киргизского",
  tg: "таджикского",
  az: "азербайджанского",
  hy: "армянского",
  ka: "грузинского",
  tr: "турецкого",
  de: "немецкого",
  fr: "французского",
  es: "испанского",
  it: "итальянского",
  pl: "польского",
  "zh-CN": "китайского",
  zh: "китайского",
  ar: "арабского",
  fa: "персидского",
  pt: "португальского",
  ja: "японского",
  ko: "корейского",
  vi: "вьетнамского",
  be: "белорусского",
  ro: "румынского",
  cs: "чешского",
  he: "иврита",
  hi: "хинди",
}

interface Props {
  translation: NonNullable<MessageRowProps["translation"]>
  onHide: () => void
}

export function Translation({ translation, onHide }: Props) {
  if (translation === "busy") {
    return (
      <div className={css.head}>
        <Spinner size={12} /> Перевожу…
      </div>
    )
  }
  // A language that isn't in the table gives undefined, and the heading is then just "Перевод".
  // With `fr` it reads "Перевод с французского".
  const language = TRANSLATE_FROM[translation.from]
  return (
    <div className={css.block}>
      <div className={css.head}>
        <Icon name="translate" size={14} /> Перевод{language && ` с ${language}`}
        <button type="button" onClick={onHide}>
          Скрыть
        </button>
      </div>
      {translation.text}
    </div>
  )
}
