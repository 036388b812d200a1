import { defineConfig } from "vitest/config";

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
          setupFiles: ["tests/pages.setup.ts"],
          restoreMocks: true,
        },
      },
      {
        test: {
          name: "node",
          include: ["{host,backend,scripts,protocol}/**/*.test.ts"],
          environment: "node",
          restoreMocks: true,
        },
      },
    ],
  },
});
