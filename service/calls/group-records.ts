import type { CallKind } from "../../contract/calls.ts"
import { type Service, shared } from "../base/service.ts"

interface Seat {
  user_id: number
  /** The open page in which the person is. */
  tab: string
  session: string
  /** Kept for somebody who comes over from a call between two, until then, ms. */
  kept_until?: number
}

export interface Ring {
  user_id: number
  by_id: number
  call_id: number
  /** Milliseconds. */
  at: number
}

/** The call of a group, by the group's id; others have ids of their own, below zero. */
export interface GroupCallRecord {
  id: number
  call_type: CallKind
  voice: boolean
  sfu: boolean
  title?: string
  /** The call link that it belongs to. */
  link?: string
  seats: Seat[]
  ringing: Ring[]
  hands: number[]
  /** Without a group: who may enter. */
  admitted: number[]
  /** Since when nobody is inside, ms: somebody may be on the way. */
  empty_since?: number
}

export const groupCalls = shared(({ state }: Service) => {
  const table = state.table<GroupCallRecord>("group_calls")
  return {
    table,
    all: () => [...table.values()],
    seatOf: (call: GroupCallRecord | undefined, userId: number) => call?.seats.find((seat) => seat.user_id === userId),
    add: (call: Pick<GroupCallRecord, "id" | "call_type"> & Partial<GroupCallRecord>) =>
      table.put({ voice: false, sfu: false, seats: [], ringing: [], hands: [], admitted: [], ...call }),
    newId: () => -state.nextId("adhoc_calls"),
  }
})

/** People who are being called count, too: everybody has a place when they come. */
export const MOST_PEOPLE = 8
export const peopleIn = ({ seats, ringing }: GroupCallRecord) =>
  new Set([...seats, ...ringing].map(({ user_id }) => user_id)).size
