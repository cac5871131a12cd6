type Fields = Record<string, unknown>

/** Whether two values hold the same, as JSON has them. Fields with an ignored name don't count, however deep they lie. */
export function sameData(a: unknown, b: unknown, ignored?: ReadonlySet<string>): boolean {
  if (a === b) return true
  if (typeof a !== "object" || typeof b !== "object" || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false
  const [left, right] = [a as Fields, b as Fields]
  // Most fields are equal: what costs more than a look at them comes last.
  for (const key in left) {
    if (left[key] !== right[key] && !ignored?.has(key) && !sameData(left[key], right[key], ignored)) return false
  }
  for (const key in right) if (left[key] === undefined && right[key] !== undefined && !ignored?.has(key)) return false
  return true
}
