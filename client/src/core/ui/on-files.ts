import type { ChangeEvent } from "react"

/** The `onChange` of an input for files: told only when some were picked. */
export const onFiles =
  (pick: (files: [File, ...File[]]) => void) =>
  ({ target }: ChangeEvent<HTMLInputElement>) => {
    const [first, ...more] = target.files ?? []
    // The same file can be chosen again.
    target.value = ""
    if (first) pick([first, ...more])
  }
