/** Joins class names, leaving out what is absent. */
export const cls = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(" ")
