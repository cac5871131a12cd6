import { newSecret } from "./accounts.ts"
import { type Clock, MINUTE } from "./clock.ts"

const VALID_MS = 5 * MINUTE

/** Proofs that a person is at work. Each is good once. */
export function createProofs(clock: Clock) {
  const proofs = new Map<string, number>()
  const isValid = (proof: unknown) => (proofs.get(String(proof)) ?? 0) > clock.now()
  return {
    add(): string {
      for (const [proof, until] of proofs) if (until <= clock.now()) proofs.delete(proof)
      const proof = newSecret()
      proofs.set(proof, clock.now() + VALID_MS)
      return proof
    },
    isValid,
    spend: (proof: unknown) => isValid(proof) && proofs.delete(String(proof)),
  }
}
