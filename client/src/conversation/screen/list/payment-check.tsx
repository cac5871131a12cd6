import { type ReactNode, useMemo } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useApp } from "@/core/session/use-app.ts"
import { useMessageList } from "../../model/open-screen.ts"
import { findUnpaid, receivedCards } from "../../model/paid-cards.ts"
import { UnpaidCards } from "../../render/unpaid-cards.ts"

const NONE: ReadonlySet<number> = new Set()

/** Compares the money cards of a chat with the reader's history. As long as that can't be had they stay as told. */
export function PaymentCheck({ children }: { children: ReactNode }) {
  const messages = useMessageList()
  const myId = useApp(({ user }) => user.id)
  const cards = useMemo(() => receivedCards(messages, myId), [messages, myId])
  const asked = cards.map(({ id }) => id).join(" ")
  // biome-ignore lint/correctness/useExhaustiveDependencies: `asked` names the cards
  const { data = NONE } = useLoad(async (signal) => (asked ? findUnpaid(cards, signal) : NONE), [asked], {
    on: ["vlm:updated"],
  })
  return <UnpaidCards value={data}>{children}</UnpaidCards>
}
