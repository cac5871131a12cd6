type Fields = Record<string, unknown>

/** Whether two values hold the same, as JSON has them. Fields with an ignored name don't count, however deep they lie. */
export function sameData(a: unknown, b: unknown, ignored?: ReadonlySet<string>): boolean {
  if (a === b) return true
  if (typeof a !== "object" || typeof b !== "object" || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false
  const [left, right] = [a as Fields, b as Fields]
  for (const key in left) if (!ignored?.has(key) && !sameData(left[key], right[key], ignored)) return false
  for (const key in right) if (!(key in left) && right[key] !== undefined && !ignored?.has(key)) return false
  return true
}
