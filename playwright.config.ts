import { mkdirSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { availableParallelism, totalmem } from "node:os";
import { join } from "node:path";
import { defineConfig } from "@playwright/test";
import { findBrowser } from "./host/launcher/findBrowser.ts";
import { COMPILE_CACHE } from "./machine/compileCache.ts";
import { UNSEEN_FEATURES } from "./machine/unseenBrowser.ts";
import { PATIENCE_MS } from "./tests/patience.ts";

// agents run npm, which would ask the registry for its own newer version
process.env.NPM_CONFIG_UPDATE_NOTIFIER = "false";
// what this computer's person has set up for their shells may take seconds, and wait for the same in other tests
process.env.HOME = join(import.meta.dirname, ".cache/home");
mkdirSync(process.env.HOME, { recursive: true });
// for this program, which reads all tests, and for those that run them
enableCompileCache(COMPILE_CACHE);
process.env.NODE_COMPILE_CACHE ??= COMPILE_CACHE;

/** What Playwright itself switches off. Ours takes the place of that list. */
const OFF_FOR_TESTS = [
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "HttpsFirstBalancedModeAutoEnable",
  "LensOverlay",
  "MediaRouter",
  "PaintHolding",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "TcpPortRandomizationWin",
  "OptimizationHints",
  "NetworkTimeServiceQuerying",
  "AimEnabled",
  "PreconnectToSearch",
  "msForceBrowserSignIn",
  "msEdgeUpdateLaunchServicesPreferredVersion",
];

/** Drives the built pages in the browser that also draws the real windows. */
export default defineConfig({
  testDir: "tests/browser",
  globalSetup: "./tests/browser/freshPages.ts",
  outputDir: "test-results",
  // Node reads our TypeScript by itself, and keeps what it has made of it
  build: { external: ["**"] },
  fullyParallel: true,
  // each has a browser, a host and a backend at work, which keep most of a core busy and take up to 2 GB
  workers: Math.max(2, Math.min(Math.ceil(availableParallelism() * 1.25), Math.floor(totalmem() / 2 ** 31))),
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
      args: [`--disable-features=${[...OFF_FOR_TESTS, ...UNSEEN_FEATURES].join()}`],
    },
    locale: "zh-CN",
    viewport: { width: 1360, height: 880 },
    // each movement is drawn sixty times a second, and presses wait for its end
    contextOptions: { reducedMotion: "reduce" },
    screenshot: "only-on-failure",
  },
});
