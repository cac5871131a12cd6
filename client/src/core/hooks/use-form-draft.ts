import { useDraft } from "./use-draft.ts"

type Fields<T> = Partial<T>

function read<T>(text: string): Fields<T> {
  try {
    return (JSON.parse(text || "{}") as Fields<T> | null) ?? {}
  } catch {
    return {}
  }
}
const write = (fields: object) => (Object.keys(fields).length ? JSON.stringify(fields) : "")

/** What the person has changed in a form, kept until it is saved; the fields together are one draft. */
export function useFormDraft<T extends object>(name: string, untilClosed?: boolean) {
  const [text, setText] = useDraft(name, untilClosed)
  const change = (next: Fields<T>) => setText((now) => write({ ...read<T>(now), ...next }))
  /** What was typed since stays. */
  const drop = (saved: Fields<T>) =>
    setText((now) => {
      const isSaved = (field: string, value: unknown) =>
        JSON.stringify(value) === JSON.stringify(saved[field as keyof T])
      return write(Object.fromEntries(Object.entries(read<T>(now)).filter((entry) => !isSaved(...entry))))
    })
  return [read<T>(text), change, drop] as const
}
