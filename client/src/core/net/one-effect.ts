import type { Repeated } from "@contract/common.ts"
import { type ApiError, newIdempotencyKey } from "./api.ts"

/** The person said no to a question that the request led to. An earlier try may have been carried out all the same. */
const DECLINED = ["PASSWORD_CANCELLED", "STAFF_CANCELLED"]
/** The password was asked for, or mistyped, this time: that tells nothing of the try before it. */
const UNPROVEN = ["PASSWORD_REQUIRED", "PASSWORD_WRONG"]

/** The server has decided. "Too often" (429) tells nothing of the try before it either. */
export const isAnswered = ({ status = 0, code = "" }: Partial<ApiError>) =>
  status > 0 && status < 500 && status !== 429 && !DECLINED.includes(code)

/** Nothing is left open: not by an earlier try of the same request either. */
export const isSettled = (error: Partial<ApiError>) => isAnswered(error) && !UNPROVEN.includes(error.code ?? "")

/**
 * For a press that may have been made before. `again` asks anew where only the answer to the earlier press has come, and
 * nothing is left of what that did: "done" would be a lie.
 */
export async function orAnew<T>(reply: Promise<T>, again: () => Promise<T>): Promise<T> {
  const isOver = (answer: unknown) => (answer as Repeated | undefined)?.ended === true
  try {
    const answer = await reply
    return isOver(answer) ? await again() : answer
  } catch (error) {
    if (isOver(error)) return again()
    throw error
  }
}

/**
 * One press, one effect: for what costs money, says words or makes something.
 *
 *     const once = oneEffect()
 *     await once([to, amount], (idemKey) => api(path, { method: "POST", body: { to, amount }, idemKey }))
 *
 * A request without an answer may have been carried out all the same. The next press that asks for the same carries the
 * same key, and the server returns its first answer in place of doing it again. Any answer ends the key, or a "not
 * enough money" would come back after a top-up. When that first answer was a refusal, or what it made is over by now, the
 * press means another one (`orAnew`).
 *
 * It lives as long as the form whose presses it joins (`useOneEffect`). `prepare`: what has to be the same in every try.
 */
export function oneEffect(newKey = newIdempotencyKey) {
  const tries = new Map<string, { idemKey: string; prepared?: Promise<unknown> }>()

  const once = async <T, P = undefined>(
    asked: unknown,
    request: (idemKey: string, prepared: P) => Promise<T>,
    prepare?: () => Promise<P>,
  ): Promise<T> => {
    const name = JSON.stringify(asked)
    // Two quick presses share it too: it stands there before anything is waited for.
    const known = tries.get(name)
    const press = known ?? { idemKey: newKey(), prepared: prepare?.() }
    tries.set(name, press)
    const send = async () => {
      const prepared = await press.prepared?.catch((error) => {
        tries.delete(name)
        throw error
      })
      try {
        const result = await request(press.idemKey, prepared as P)
        tries.delete(name)
        return result
      } catch (error) {
        if (isSettled(error as Partial<ApiError>)) tries.delete(name)
        throw error
      }
    }
    return known ? orAnew(send(), () => once(asked, request, prepare)) : send()
  }
  return once
}
