import { createServer } from "node:net"
import react from "@vitejs/plugin-react"
import { playwright } from "@vitest/browser-playwright"
import { defineConfig } from "vitest/config"
import { findChromium } from "./scripts/chromium.mjs"
import { libraryFiles } from "./scripts/site.ts"

function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.once("error", reject)
    server.listen(0, "127.0.0.1", () => {
      const address = server.address()
      server.close(() => resolve(typeof address === "object" && address ? address.port : 0))
    })
  })
}

// Each run has a service of its own with two mirrors, so several runs can share one checkout.
export default defineConfig(async () => {
  // This file is evaluated more than once a run.
  process.env.VM_TEST_PORTS ??= `${await freePort()},${await freePort()}`
  const ports = process.env.VM_TEST_PORTS.split(",")
  const env = { VITE_API_BASES: ports.map((port) => `http://localhost:${port}`).join(",") }
  const resolve = { tsconfigPaths: true }
  return {
    resolve,
    css: { modules: { localsConvention: "camelCaseOnly" as const } },
    test: {
      globalSetup: ["./tests/harness/shared-service.ts"],
      setupFiles: ["./tests/harness/patience.ts"],
      // Half the cores: a test that has to share one runs into its limits, and the run takes no less time.
      maxWorkers: "50%",
      // Far beyond what anything takes: a busy machine must not fail a test.
      testTimeout: 120_000,
      hookTimeout: 120_000,
      expect: { poll: { timeout: 30_000 } },
      projects: [
        {
          extends: true as const,
          test: {
            name: "node",
            env,
            environment: "node",
            include: ["{client,service,contract,public}/**/*.test.ts"],
            exclude: ["**/*.browser.test.ts"],
            sequence: { groupOrder: 1 },
          },
        },
        {
          extends: true as const,
          plugins: [react(), libraryFiles()],
          // A dependency found late reloads the page in the middle of a test.
          optimizeDeps: {
            include: [
              "vitest-browser-react",
              "react",
              "react-dom",
              "react-dom/client",
              "react/jsx-dev-runtime",
              "zustand",
              "zustand/vanilla",
              "zustand/react/shallow",
              "socket.io-client",
              "idb",
              "@capacitor/core",
              "@mediapipe/tasks-vision",
              "mediabunny",
              "pdfjs-dist/legacy/build/pdf.mjs",
            ],
          },
          test: {
            name: "browser",
            env,
            include: ["client/**/*.browser.test.{ts,tsx}"],
            setupFiles: ["./tests/harness/fresh-browser.ts"],
            // After the other project, not beside it.
            sequence: { groupOrder: 2 },
            browser: {
              enabled: true,
              headless: true,
              // Runs that start at the same moment would all want the usual one.
              api: { port: await freePort() },
              screenshotFailures: false,
              // A busy machine must not fail a run that has not even begun.
              connectTimeout: 300_000,
              provider: playwright({ launchOptions: { executablePath: findChromium() } }),
              instances: [{ browser: "chromium" as const }],
            },
          },
        },
      ],
    },
  }
})
