import { defineConfig } from "vitest/config";
import { texts } from "./scripts/vite/texts.ts";

/** A busy machine needs its time; whoever hangs is found all the same. */
const testTimeout = 30_000;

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
          testTimeout,
          setupFiles: ["tests/pages.setup.ts"],
          restoreMocks: true,
        },
      },
      {
        // some let a window of the pages talk to the backend
        plugins: [texts()],
        test: {
          name: "node",
          include: ["{host,backend,scripts,protocol}/**/*.test.ts"],
          environment: "node",
          testTimeout,
          restoreMocks: true,
        },
      },
    ],
  },
});
