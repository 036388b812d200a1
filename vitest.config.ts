import { defineConfig } from "vitest/config";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "./tests/patience.ts";
import { texts } from "./scripts/vite/texts.ts";

/** Pages are tested in a simulated document; host, backend and scripts on Node itself. */
export default defineConfig({
  test: {
    projects: [
      {
        extends: "./vite.config.ts",
        test: {
          name: "pages",
          include: ["src/**/*.test.{ts,tsx}"],
          environment: "happy-dom",
          pool: "threads",
          testTimeout: TEST_TIMEOUT_MS,
          hookTimeout: TEST_TIMEOUT_MS,
          setupFiles: ["tests/patience.setup.ts", "tests/pages.setup.ts"],
          restoreMocks: true,
        },
      },
      {
        // some let a window of the pages talk to the backend
        plugins: [texts()],
        test: {
          name: "node",
          include: ["{host,backend,machine,scripts,protocol}/**/*.test.ts"],
          environment: "node",
          env: {
            // some let agents run npm, which would ask the registry for its own newer version
            NPM_CONFIG_UPDATE_NOTIFIER: "false",
            // what this computer's login shell sets up may take seconds, and wait for the same in other tests
            SHELL: "",
          },
          testTimeout: TEST_TIMEOUT_MS,
          hookTimeout: TEST_TIMEOUT_MS,
          expect: { poll: { timeout: PATIENCE_MS } },
          setupFiles: ["tests/patience.setup.ts"],
          restoreMocks: true,
        },
      },
    ],
  },
});
