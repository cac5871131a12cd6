import react from "@vitejs/plugin-react"
import { defineConfig } from "vite"
import { casinoStart } from "./scripts/casino-start.ts"
import { firstScreenSize } from "./scripts/first-screen.ts"
import { lazyScreens } from "./scripts/lazy-screens.ts"
import { lostParts } from "./scripts/lost-parts.ts"
import { libraryFiles, publicFiles, startPage } from "./scripts/site.ts"
import { startChunks } from "./scripts/start-chunks.ts"

export default defineConfig({
  root: "client",
  publicDir: "../public",
  envDir: "..",
  plugins: [
    ...[react(), startPage(), casinoStart(), publicFiles(), libraryFiles()],
    ...[firstScreenSize(), lazyScreens(), startChunks(), lostParts()],
  ],
  resolve: { tsconfigPaths: true },
  build: {
    outDir: process.env.VM_OUT_DIR ?? "../dist",
    emptyOutDir: true,
    // Scripts among them have to be built: `publicFiles` does both.
    copyPublicDir: false,
    target: "es2022",
    sourcemap: false,
    reportCompressedSize: true,
    rolldownOptions: {
      // What nobody asks of the phone shell is left out.
      treeshake: { manualPureFunctions: ["registerPlugin"] },
      // A module that is imported both ways lands in the first chunk, and nobody notices until the start is slow.
      onLog(level, log, handler) {
        if (log.code === "INEFFECTIVE_DYNAMIC_IMPORT") throw new Error(log.message)
        handler(level, log)
      },
    },
  },
  server: {
    proxy: Object.fromEntries(
      ["/api", "/uploads", "/socket.io", "/captcha.js"].map((path) => [
        path,
        { target: process.env.VM_SERVICE ?? "http://localhost:8081", ws: path === "/socket.io" },
      ]),
    ),
  },
  css: { modules: { localsConvention: "camelCaseOnly" } },
})
