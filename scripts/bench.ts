// What `npm run bench` runs: measures and prints, judges nothing. `npm run bench -- code terminals` measures only
// these. A room adds its figures as a file in bench/ whose default export is a `Measure`.
import { globSync } from "node:fs";
import { basename, join } from "node:path";
import { type Browser, chromium } from "@playwright/test";
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { findBrowser } from "../host/launcher/findBrowser.ts";
import { type Norvane, startNorvane } from "../tests/startNorvane.ts";

export interface Bench {
  norvane: Norvane;
  browser: Browser;
}

/** Answers what it measured: names and values with their units, as they are printed. */
export type Measure = (bench: Bench) => Promise<Record<string, string>>;

const root = join(import.meta.dirname, "..");
const wanted = process.argv.slice(2);

await buildPagesWhenNeeded();
const norvane = await startNorvane();
const browser = await chromium.launch({ executablePath: findBrowser(process.env) ?? undefined });
try {
  for (const file of globSync("bench/*.ts", { cwd: root }).sort()) {
    if (wanted.length > 0 && !wanted.includes(basename(file, ".ts"))) continue;
    const { default: measure } = (await import(join(root, file))) as { default: Measure };
    for (const [name, value] of Object.entries(await measure({ norvane, browser })))
      console.log(`${name.padEnd(56)} ${value}`);
  }
} finally {
  await browser.close();
  await norvane.close();
}
