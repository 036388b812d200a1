// What `npm run bench` runs: measures and prints. `npm run bench -- code terminals` measures only these. A room adds its
// figures as a file in bench/ whose default export is a `Measure`. Figures hold for one machine and are judged by nobody;
// a ratio holds everywhere, and ends the run with an error when it has got worse than bench/ratios.json remembers.
import { globSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { type Browser, chromium } from "@playwright/test";
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { findBrowser } from "../host/launcher/findBrowser.ts";
import { type Norvane, startNorvane } from "../tests/startNorvane.ts";

export interface Bench {
  norvane: Norvane;
  browser: Browser;
}

/** Answers what it measured: names and values with their units, as they are printed, or ratios as numbers. */
export type Measure = (bench: Bench) => Promise<Record<string, string | number>>;

/** How many times the kept ratio still counts as chance. */
const TOLERANCE = 1.2;

const root = join(import.meta.dirname, "..");
const wanted = process.argv.slice(2);
const kept = JSON.parse(readFileSync(join(root, "bench/ratios.json"), "utf8")) as Record<string, number>;

await buildPagesWhenNeeded();
const norvane = await startNorvane();
const browser = await chromium.launch({ executablePath: findBrowser(process.env) ?? undefined });
try {
  for (const file of globSync("bench/*.ts", { cwd: root }).sort()) {
    if (wanted.length > 0 && !wanted.includes(basename(file, ".ts"))) continue;
    const { default: measure } = (await import(join(root, file))) as { default: Measure };
    for (const [name, value] of Object.entries(await measure({ norvane, browser })))
      console.log(`${name.padEnd(66)} ${typeof value === "string" ? value : judge(name, value)}`);
  }
} finally {
  await browser.close();
  await norvane.close();
}

function judge(name: string, ratio: number): string {
  const before = kept[name];
  const isWorse = before === undefined || ratio > before * TOLERANCE;
  if (isWorse) process.exitCode = 1;
  return `${ratio.toFixed(1)} times, ${before ?? "nothing"} kept${isWorse ? ": WORSE" : ""}`;
}
