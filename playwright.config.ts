import { defineConfig } from "@playwright/test";
import { findBrowser } from "./host/launcher/findBrowser.ts";
import { PATIENCE_MS } from "./tests/patience.ts";

// agents run npm, which would ask the registry for its own newer version
process.env.NPM_CONFIG_UPDATE_NOTIFIER = "false";

/** Drives the built pages in the browser that also draws the real windows. */
export default defineConfig({
  testDir: "tests/browser",
  outputDir: "test-results",
  fullyParallel: true,
  // each has a browser, a host and a backend at work
  workers: 6,
  // a foreign machine may stall for a moment; what fails twice is a fault, and the list names what failed once
  retries: process.env.CI ? 1 : 0,
  reporter: "list",
  // several windows each, and a machine that may be busy with other things
  timeout: 120_000,
  expect: { timeout: PATIENCE_MS },
  use: {
    launchOptions: {
      executablePath: findBrowser(process.env) ?? undefined,
      // real windows have them, and they take room
      ignoreDefaultArgs: ["--hide-scrollbars"],
    },
    locale: "zh-CN",
    viewport: { width: 1360, height: 880 },
    screenshot: "only-on-failure",
  },
});
