/*
 * Shows the service rules in a sheet as a list of sections of which at most one is unfolded.
 * Opening the sheet requests the limits, buildRulesSections turns them into text, and a ref keeps
 * the result for the next opening. A failed load offers a retry.
 */
import type { Rules } from "@contract/rules.ts"
import { useEffect, useId, useRef, useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Empty, Icon, Sheet, Waiting } from "@/core/ui/kit.ts"
import css from "./rules-sheet.module.css"
import { buildRulesSections, type RulesSection } from "./service-rules.ts"

interface Props {
  open: boolean
  /** The section that is unfolded at first. */
  section: string | null
  onClose: () => void
}

export function RulesSheet({ open, section, onClose }: Props) {
  // Opened again, it shows what it had until the new answer comes.
  const known = useRef<RulesSection[]>(undefined)
  // Runs again whenever open changes. While the sheet is closed it makes no request and just hands
  // back the remembered sections.
  const { data, error, loading, reload } = useLoad(
    async (signal) => {
      // The ref is assigned only after both the request and the building succeeded, so a failure
      // leaves the earlier sections in it.
      if (open) known.current = buildRulesSections(await api<Rules>("/api/rules", { auth: false, signal }))
      return known.current
    },
    [open],
  )
  // A settled error wins over old data. During a retry loading is true, so the sheet shows the
  // data it has, or the waiting state.
  return (
    <Sheet open={open} onClose={onClose} tall title="Правила сервиса">
      {error && !loading ? (
        <Empty icon="refresh" text="Не удалось загрузить правила — проверьте связь.">
          <button type="button" className="btn primary" onClick={() => void reload()}>
            Повторить
          </button>
        </Empty>
      ) : data ? (
        <Sections sections={data} first={section} />
      ) : (
        <Waiting />
      )}
    </Sheet>
  )
}

function Sections({ sections, first }: { sections: RulesSection[]; first: string | null }) {
  const [shown, setShown] = useState(first)
  // useState takes the prop only at mount, so this carries a later change of it into the state,
  // replacing what the reader had unfolded.
  useEffect(() => setShown(first), [first])
  // Prefixes the section keys, so that the ids behind aria-controls stay unique on the page.
  const id = useId()
  return (
    <div className="list">
      {sections.map(({ key, title, items }) => {
        const open = key === shown
        return (
          <section key={key} className={css.section}>
            <h3>
              <button
                type="button"
                className={css.head}
                aria-expanded={open}
                aria-controls={id + key}
                onClick={() => setShown(open ? null : key)}
              >
                {title}
                <Icon name="back" size={16} className={css.chevron} />
              </button>
            </h3>
            <ul id={id + key} className={css.items} hidden={!open}>
              {items.map((item) => (
                <li key={item}>{item}</li>
              ))}
            </ul>
          </section>
        )
      })}
    </div>
  )
}
