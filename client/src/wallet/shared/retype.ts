/**
 * Gives a field its form as it is typed in, and returns that. The caret stays where it is: otherwise it jumps to the end,
 * and whoever corrects one digit of a number types the next one behind the last.
 */
export function retype(field: HTMLInputElement, format: (text: string) => string): string {
  const text = format(field.value)
  if (text !== field.value) {
    const caret = format(field.value.slice(0, field.selectionStart ?? field.value.length)).length
    field.value = text
    field.setSelectionRange(caret, caret)
  }
  return text
}
