import { publicId } from "./memory.ts"

const EMPTY = { message: "", code: "", note: "", appeal: "", payer_name: "", payer_bank: "", unsent: "[]" }
type Field = keyof typeof EMPTY
const KEY = `vm_pay_texts_${publicId}`

function stored(): Partial<typeof EMPTY> {
  try {
    return JSON.parse(sessionStorage.getItem(KEY) ?? "{}")
  } catch {
    return {}
  }
}

/** What was typed and not sent yet, over reloads where the browser allows it. */
export const texts = { ...EMPTY, ...stored() }

export function keepText(field: Field, value: string): void {
  texts[field] = value
  try {
    sessionStorage.setItem(KEY, JSON.stringify(texts))
  } catch {}
}

export function clearText(...fields: Field[]): void {
  for (const field of fields) keepText(field, EMPTY[field])
}
