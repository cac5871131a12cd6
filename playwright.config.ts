import { defineConfig } from "playwright/test"
import { findChromium } from "./scripts/chromium.mjs"

export default defineConfig({
  testDir: "tests/journeys",
  fullyParallel: true,
  workers: "50%",
  timeout: 120_000,
  reporter: [["list"]],
  expect: { timeout: 30_000 },
  use: {
    browserName: "chromium",
    viewport: { width: 390, height: 844 },
    locale: "ru-RU",
    timezoneId: "Europe/Moscow",
    trace: "retain-on-failure",
    launchOptions: {
      executablePath: findChromium(),
      args: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
    },
  },
})
