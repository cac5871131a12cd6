/**
 * Shows 1 to 9 as they are and more as "9+"; zero gives `false`, which React draws as nothing.
 */
export const newsCount = (count: number) => count > 0 && <span className="badge">{count > 9 ? "9+" : count}</span>
