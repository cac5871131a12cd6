/** Without what leads into another folder, hides the file or shows its name turned around. */
export const safeFileName = (name: string): string =>
  name.replace(/[\\/\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu, "").replace(/^[.\s]+/, "")
