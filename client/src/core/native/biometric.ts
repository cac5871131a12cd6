import { plugin } from "./plugin.ts"

export interface BiometricUnlock {
  status(): Promise<{ ok?: boolean; code?: string }>
  authenticate(texts: { title: string; reason: string; cancelTitle: string }): Promise<void>
}

/** Not to be returned from an async function, like every plugin handle. */
export const biometricUnlock = (): BiometricUnlock | null => plugin<BiometricUnlock>("BiometricUnlock")
