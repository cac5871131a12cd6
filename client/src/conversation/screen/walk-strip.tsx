/** Tells of the search through older messages that runs, and stops it. */
export function WalkStrip() {
  return null
}
