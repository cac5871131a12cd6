import { createContext } from "react"

/** Ids of the money cards that nobody has paid, as far as the reader's own history tells. */
export const UnpaidCards = createContext<ReadonlySet<number>>(new Set())
