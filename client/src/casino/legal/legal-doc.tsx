/*
 * Draws one legal document picked by id, with tabs that lead to the others. The documents come
 * from `useLegalDocs`, and the chosen id belongs to the parent: a tab only reports the wanted id
 * through `onTab`, and the view changes when that id comes back as a prop. `LegalPage` does this
 * by way of the address.
 */
import type { LegalBlock } from "@contract/legal.ts"
import { Segments, Waiting } from "@/core/ui/kit.ts"
import { useLegalDocs } from "./documents.ts"
import css from "./legal.module.css"

interface Props {
  id: string
  onTab: (id: string) => void
  onSupport?: () => void
}

/** One of the casino's documents, with the way to the others. */
export function LegalDoc({ id, onTab, onSupport }: Props) {
  const docs = useLegalDocs()
  // Undefined means still loading. An empty list is truthy and goes on to the notice below.
  if (!docs) return <Waiting />
  // An unknown id, as from a mistyped address, shows the first document. Nothing is found only
  // when the list is empty, which is what a failed load gives.
  const doc = docs.find((other) => other.id === id) ?? docs[0]
  if (!doc) return <p className="notice">Документы сейчас недоступны — попробуйте позже.</p>
  return (
    <div className={css.doc}>
      <Segments
        label="Документы"
        choices={docs.map(({ id, short }) => ({ key: id, label: short }))}
        value={doc.id}
        onChange={onTab}
      />
      <article>
        <h1>{doc.title}</h1>
        <p className={css.edition}>Редакция от {doc.date_text}</p>
        {doc.sections.map(({ title, body }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they have nothing else, and don't move
          <section key={at}>
            {title && <h2>{title}</h2>}
            {body.map((block, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: as above
              <Block key={at} block={block} />
            ))}
          </section>
        ))}
      </article>
      {onSupport && (
        <button type="button" className="btn ghost block" onClick={onSupport}>
          Написать в поддержку
        </button>
      )}
    </div>
  )
}

/**
 * A string is a paragraph, an array a bulleted list. The lines serve as keys, so they must differ
 * within one list.
 */
const Block = ({ block }: { block: LegalBlock }) =>
  typeof block === "string" ? (
    <p>{block}</p>
  ) : (
    <ul>
      {block.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  )

/** The document as a page of the casino's site. */
export const LegalPage = ({ id, onSupport }: Pick<Props, "id" | "onSupport">) => (
  <section className={css.page}>
    <LegalDoc
      id={id}
      onTab={(next) => {
        location.hash = `#/legal/${next}`
      }}
      onSupport={onSupport}
    />
  </section>
)
