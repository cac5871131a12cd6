/** Hands a file to the person. Answers what to tell them, or nothing when the system does. */
export function saveFile(_file: Blob, _name?: string): Promise<string | undefined> {
  throw new Error("not built yet")
}

export interface FileSink {
  /** To be awaited before the next one. */
  write(bytes: Uint8Array): Promise<void>
  /** Answers the place where the file landed. */
  close(): Promise<string>
}

/** A file that is written piece by piece. */
export function openFileSink(_name: string, _mime = "application/octet-stream"): Promise<FileSink> {
  throw new Error("not built yet")
}

export function downloadBlob(_blob: Blob, _name = "file"): void {
  throw new Error("not built yet")
}
