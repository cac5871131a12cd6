import { useState } from "react"
import { SearchField } from "@/core/ui/kit.ts"
import { useCasino } from "../context.tsx"

/** Typing has led to the page of slots, whose own search field takes the focus and the next letters. */
let isTyping = false

function takeTyping() {
  const was = isTyping
  isTyping = false
  return was
}

/** Looks among the slots, whose page it opens. */
export function GameSearch({ className }: { className?: string }) {
  const { query, setQuery, page, go } = useCasino()
  const [goesOn] = useState(takeTyping)
  const search = (text: string) => {
    setQuery(text)
    if (!text || page.startsWith("slots")) return
    isTyping = true
    if (go) go("#/slots")
    else location.hash = "#/slots"
  }
  return (
    <search className={className}>
      <SearchField
        text={query}
        onChange={search}
        placeholder="Поиск игр"
        clearTitle="Очистить поиск"
        autoFocus={goesOn}
      />
    </search>
  )
}
