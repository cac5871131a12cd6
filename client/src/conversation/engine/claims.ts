const held = new Map<string, () => void>()

/** One try of a message at a time, across all tabs. False while another one runs. */
export async function claimSend(clientId: string): Promise<boolean> {
  const holdHere = () => {
    const isFree = !held.has(clientId)
    if (isFree) held.set(clientId, () => {})
    return isFree
  }
  if (held.has(clientId) || !navigator.locks) return holdHere()
  return new Promise((resolve) => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null)
      return lock ? new Promise<void>((release) => held.set(clientId, release)) : undefined
    }
    navigator.locks.request(`vm-send:${clientId}`, { ifAvailable: true }, hold).catch(() => resolve(holdHere()))
  })
}

export function releaseSend(clientId: string): void {
  held.get(clientId)?.()
  held.delete(clientId)
}

/** Does nothing while another try runs. */
export async function withClaim(clientId: string, job: () => Promise<void>): Promise<void> {
  if (!(await claimSend(clientId))) return
  try {
    await job()
  } finally {
    releaseSend(clientId)
  }
}
