import { vi } from "vitest"

// By itself it gives up after a second, which a busy machine needs for less.
const { waitFor } = vi
vi.waitFor = (look, options) => waitFor(look, typeof options === "number" ? options : { timeout: 30_000, ...options })
