import type { DatingFacts, DatingLimits, DatingMe, DatingSwipe, DatingSwipeReply } from "@contract/dating.ts"
import { useCallback, useEffect, useRef } from "react"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useToast } from "@/core/ui/kit.ts"
import { topUpOrThrow } from "@/wallet/shared/need-vlm.ts"
import { lookAgain, payOnce } from "@/wallet/shared/pay.ts"

/** What was bought on another device changes the balance here. */
const NEWS = { on: ["dating:match", "dating:like", "dating:intro", "vlm:updated"] }

export const fetchDatingMe = (signal?: AbortSignal) => api<DatingMe>("/api/dating/me", { signal })

/** Pays, or offers to top up when the balance is short: nothing comes back then. `agreed` as with `payOnce`. */
export async function buy<T, W extends object>(path: string, body: object, reason: string, agreed?: W) {
  try {
    return await payOnce<T, W>(path, body, agreed)
  } catch (error) {
    topUpOrThrow(error, { reason })
  }
}

/** The own card as it is typed. */
export interface CardForm extends Omit<DatingFacts, "interests" | "height"> {
  interests: string
  height: string
}

/** The person's state in the dating section: the one copy that all of it shows and changes. */
export function useDating() {
  const toast = useToast()
  const { data: me, error, reload, take } = useLoad(fetchDatingMe, [], NEWS)
  // Changes of the card outlive its tab, not the section.
  const cardDraft = useFormDraft<CardForm>("dating_card", Boolean(me?.profile))
  const newest = useRef(me)
  newest.current = me
  const line = useRef<Promise<unknown>>(Promise.resolve())

  const isLoaded = me !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: each failure once
  useEffect(() => {
    if (error && isLoaded) toast(error.message, "error")
  }, [error])

  const setMe = useCallback(
    (next: DatingMe) => {
      newest.current = next
      return take(next, next)
    },
    [take],
  )
  const setLimits = useCallback(
    (limits: DatingLimits | undefined) => {
      if (limits && newest.current) void setMe({ ...newest.current, limits })
    },
    [setMe],
  )

  /** One after another, each from the newest answer: else the later of two quick changes undoes the first. */
  const change = useCallback(
    (request: (now: DatingMe) => Promise<DatingMe>): Promise<DatingMe> => {
      const mine = line.current.then(async () => {
        const next = await request(newest.current!)
        await setMe(next)
        return next
      })
      // Things stand differently from what was known, or the answer was lost after it took effect.
      line.current = mine.catch(async () => setMe(await fetchDatingMe())).catch(() => {})
      return mine
    },
    [setMe],
  )

  /** Buys something in the shop; false when there is too little money for it. */
  const purchase = async (path: string, price: number, reason: string): Promise<boolean> => {
    const answer = await buy<DatingMe, object>(path, {}, reason, { expected_price: price }).catch(lookAgain(reload))
    if (!answer) return false
    if ("profile" in answer) await setMe(answer)
    else await reload()
    return true
  }

  const swipe = async (body: DatingSwipe): Promise<DatingSwipeReply> => {
    const answer = await api<DatingSwipeReply>("/api/dating/swipe", { method: "POST", body })
    setLimits(answer.limits)
    return answer
  }

  return { me, error, reload, setMe, setLimits, change, purchase, swipe, cardDraft }
}

/** For the screens, which are there once it is loaded. */
export interface Dating extends Omit<ReturnType<typeof useDating>, "me" | "error"> {
  me: DatingMe
}
