/** For a field whose text counts letter by letter, such as names, codes and addresses: phones would "correct" it. */
export const VERBATIM = { autoCapitalize: "none", autoCorrect: "off", autoComplete: "off", spellCheck: false } as const
