import { defineConfig } from "playwright/test"
import { findChromium } from "./scripts/chromium.mjs"

// To see what happened in a test: `--trace on`. For all of them it would double the time.
export default defineConfig({
  testMatch: "{client,tests}/**/*.spec.ts",
  globalSetup: "./tests/harness/built-site.ts",
  fullyParallel: true,
  workers: "50%",
  timeout: 300_000,
  reporter: [["list"]],
  expect: { timeout: 30_000 },
  use: {
    actionTimeout: 60_000,
    browserName: "chromium",
    viewport: { width: 390, height: 844 },
    locale: "ru-RU",
    timezoneId: "Europe/Moscow",
    // It fetches the whole site for every new person. What needs it allows it: `test.use({ serviceWorkers: "allow" })`.
    serviceWorkers: "block",
    launchOptions: {
      executablePath: findChromium(),
      args: [
        // Few pictures a second: to pack and unpack them is most of what a call costs.
        "--use-fake-device-for-media-stream=device-count=2,fps=5",
        "--use-fake-ui-for-media-stream",
        // Calls stay on this machine, which may have no other network.
        "--allow-loopback-in-peer-connection",
      ],
    },
  },
})
