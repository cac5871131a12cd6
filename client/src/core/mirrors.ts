export interface ProbeResult {
  base: string
  ok: boolean
  ms: number
}

const todo = (): never => {
  throw new Error("not built yet")
}

export let apiBases: readonly string[] = []
/** Settles with the chosen mirror once the choice at start is made. */
export const baseReady: Promise<string> = Promise.resolve("")
export const getBase = (): string => todo()
/** For links that other devices open. */
export const getShareBase = (): string => todo()
export const mirrorUrl = (_path: string): string => todo()
/** A server path as an address on the current mirror; null for none. */
export const mediaUrl = (_path: string | null | undefined): string | null => todo()
export const probeBases = async (_limit = 7000): Promise<string> => todo()
export const reprobeBases = async (): Promise<string> => todo()
export const rotateBase = (): string | null => todo()
export const refreshEndpoints = async (_base: string): Promise<void> => todo()
export const applyEndpointHosts = (_hosts: unknown): void => {
  apiBases = todo()
}
