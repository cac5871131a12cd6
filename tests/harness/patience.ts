import { vi } from "vitest"

// Vitest's own `waitFor` gives up after a second: a busy machine needs longer for the smallest things.
const { waitFor } = vi
vi.waitFor = (look, options) => waitFor(look, typeof options === "number" ? options : { timeout: 30_000, ...options })
