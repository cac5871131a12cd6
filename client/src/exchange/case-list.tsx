import type { P2PCasesReply } from "@contract/p2p.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { fmtRubExact } from "@/wallet/shared/money.ts"
import { DealLine } from "./deal-line.tsx"
import { senderName, stateLabel } from "./order-texts.ts"

type Case = NonNullable<P2PCasesReply["cases"]>[number]

// The parts of a moderator's list of disputes. No screen here shows that list: it is there for a page of the team's own.

const EVERY_MS = 15_000

/** What waits for a moderator; nothing is asked for while not `enabled`. */
export function useP2pCases(enabled: boolean): [cases: Case[], reload: () => Promise<void>] {
  const { data = [], reload } = useLoad(
    async (signal) => {
      if (!enabled) return []
      return (await api<P2PCasesReply>("/api/p2p/mod/cases", { signal })).cases ?? []
    },
    [enabled],
    { every: enabled ? EVERY_MS : undefined },
  )
  return [enabled ? data : [], reload]
}

function previewOf({ last_message: last, appealed_by, status }: Case): string {
  const who = last?.mine ? "Вы: " : last && last.sender !== "system" ? `${senderName(last.sender)}: ` : ""
  return who + (last?.text || (appealed_by ? "обжалование решения" : stateLabel(status).label))
}

export function P2PCaseRow({ c, onOpen }: { c: Case; onOpen: (id: number) => void }) {
  const isDisputed = c.status === "disputed"
  return (
    <DealLine
      mark={{ icon: "shield" }}
      title={`Спор #${c.id} · ${fmtRubExact(c.pay_total_rub)}`}
      right={<time>{formatListTime(c.last_message?.at ?? c.updated_at)}</time>}
      isNew
      sub={previewOf(c)}
      onOpen={() => onOpen(c.id)}
    >
      <span className={`chip ${isDisputed ? "red" : "amber"}`}>
        {isDisputed ? "решить" : c.appealed_by ? "обжалование" : "позвали"}
      </span>
    </DealLine>
  )
}
