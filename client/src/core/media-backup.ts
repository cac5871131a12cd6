export interface ByteSink {
  write(bytes: Uint8Array<ArrayBuffer>): Promise<unknown>
}

/** Called with 0 to 1. */
export type Progress = (done: number) => void

const later = (): never => {
  throw new Error("not built yet")
}

export const writeMediaBackup = (_sink: ByteSink, _progress?: Progress): Promise<{ count: number; bytes: number }> =>
  later()
export const readMediaBackup = (_file: Blob, _progress?: Progress): Promise<{ restored: number; skipped: number }> =>
  later()
