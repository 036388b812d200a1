import { defineConfig } from "vitest/config";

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
