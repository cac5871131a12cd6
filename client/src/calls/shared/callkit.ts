/** The iPhone shell's own call screen. */
export const callKit: object | null = null
