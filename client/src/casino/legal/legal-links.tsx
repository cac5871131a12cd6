/*
 * Draws a button for each entry of `LEGAL_IDS`, which asks by window event for that document,
 * either bare or in a footer with the age mark.
 */
import { LEGAL_IDS, openLegal } from "./documents.ts"
import css from "./legal.module.css"

/** Every page of the casino ends with them. */
export const LegalLinks = () => (
  <footer className={css.links}>
    <b className="chip red">18+</b>
    <LegalButtons />
  </footer>
)

export const LegalButtons = () =>
  LEGAL_IDS.map(({ id, title }) => (
    <button key={id} type="button" onClick={() => openLegal(id)}>
      {title}
    </button>
  ))
