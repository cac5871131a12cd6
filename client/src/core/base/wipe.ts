const resets = new Set<() => void>()

/** Registers what a module must forget in memory when the account leaves this device. Stored data core deletes itself. */
export function onAccountWipe(reset: () => void): void {
  resets.add(reset)
}

export function resetAccountMemory(): void {
  for (const reset of resets) {
    try {
      reset()
    } catch (error) {
      console.warn("[wipe]", error)
    }
  }
}
