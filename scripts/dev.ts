// `npm run dev`: as `npm start`, with development pages that are built again and reloaded whenever a source
// changes. Changes of host and backend take another start.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { build, type Rollup } from "vite";

const pages = join(import.meta.dirname, "../.cache/pages");
rmSync(pages, { recursive: true, force: true });
process.env.NODE_ENV = "development";
process.env.NORVANE_PAGES_DIR = pages;

const builder = (await build({
  mode: "development",
  logLevel: "warn",
  // emptied only once: a page that is opened during a build still finds the last one
  build: { watch: {}, outDir: pages, emptyOutDir: false, minify: false, sourcemap: true },
})) as Rollup.RollupWatcher;

let isStarted = false;
builder.on("event", (event) => {
  if (event.code !== "BUNDLE_END" || isStarted) return;
  isStarted = true;
  void import("./start.ts");
});
