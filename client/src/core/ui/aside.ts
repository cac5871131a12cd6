import { createContext } from "react"

/**
 * True: the layers within wait out of sight, and "back" doesn't reach them. Unlike in a hidden `Activity`, what was drawn
 * and typed in them lives on.
 */
export const Aside = createContext(false)
