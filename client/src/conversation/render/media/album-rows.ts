/** How many parts of an album stand in each of its rows. */
export function albumRows(count: number): number[] {
  if (count === 4) return [2, 2]
  return count > 3 ? [...albumRows(count - 3), 3] : count > 0 ? [count] : []
}
