import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { COMPILE_CACHE } from "./machine/compileCache.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "./tests/patience.ts";
import { packedForTests } from "./scripts/vite/packedForTests.ts";
import { texts } from "./scripts/vite/texts.ts";

// for the tests' own programs, too
process.env.NODE_COMPILE_CACHE ??= COMPILE_CACHE;

const NODE_TESTS = ["{host,backend,machine,scripts,protocol}/**/*.test.ts"];
const PAGES_TESTS = ["src/**/*.test.{ts,tsx}"];
const read = (file: string) => readFileSync(join(import.meta.dirname, file), "utf8");
const filesOf = (tests: string[], isWanted: (file: string) => boolean) =>
  globSync(tests, { cwd: import.meta.dirname })
    .filter(isWanted)
    .map((file) => file.replaceAll("\\", "/"));

/** Those that replace modules, or let a window of the pages talk to the backend. */
const madeByVite = filesOf(NODE_TESTS, (file) => /\bvi\.mock\(|"#src\/|\/testWindow\.ts"/.test(read(file)));
/** What a process finds in its environment, it may keep. */
const inOwnEnvironment = filesOf(NODE_TESTS, (file) => /\bvi\.stubEnv\(/.test(read(file)));
/** They change nothing that a module or the document keeps, so that these can serve the next file, too. */
const onlyOfFunctions = filesOf(
  PAGES_TESTS,
  (file) =>
    file.endsWith(".ts") &&
    !/\bvi\.|\brender|Store\b|setState|i18n|(local|session)Storage|\b(document|window|globalThis|navigator)\b\.|(before|after)(Each|All)\(/.test(
      read(file),
    ),
);

const onNode = {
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
};
// as the host and the backend themselves run: Vite would make hundreds of modules anew for each file
const madeByNode = { viteModuleRunner: false, nodeLoader: false };

const onPages = {
  include: PAGES_TESTS,
  environment: "./tests/pages.environment.ts",
  environmentOptions: { document: await packedForTests("happy-dom") },
  alias: [
    {
      find: /^@testing-library\/react$/,
      replacement: join(import.meta.dirname, "tests/pages.react.ts"),
    },
    { find: /^react-day-picker$/, replacement: await packedForTests("react-day-picker") },
    { find: /^lucide-react$/, replacement: await packedForTests("lucide-react") },
  ],
  // Node loads them as they are
  server: { deps: { external: [/packed-for-tests/] } },
  pool: "threads" as const,
  testTimeout: TEST_TIMEOUT_MS,
  hookTimeout: TEST_TIMEOUT_MS,
  setupFiles: ["tests/patience.setup.ts", "tests/pages.setup.ts"],
  restoreMocks: true,
};

/** Pages are tested in a simulated document; host, backend and scripts on Node itself. */
export default defineConfig({
  test: {
    projects: [
      { extends: "./vite.config.ts", test: { ...onPages, name: "pages", exclude: onlyOfFunctions } },
      {
        extends: "./vite.config.ts",
        test: { ...onPages, name: "pages: functions", include: onlyOfFunctions, isolate: false },
      },
      {
        test: {
          ...onNode,
          name: "node",
          include: NODE_TESTS,
          exclude: [...madeByVite, ...inOwnEnvironment],
          experimental: madeByNode,
          // file after file in the same few processes: loading host and backend costs more than most tests
          isolate: false,
        },
      },
      {
        test: {
          ...onNode,
          name: "node by itself",
          include: inOwnEnvironment,
          exclude: madeByVite,
          experimental: madeByNode,
        },
      },
      {
        plugins: [texts()],
        test: { ...onNode, name: "node with pages", include: madeByVite },
      },
    ],
  },
});
