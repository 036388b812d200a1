// What `npm test` runs: every check of the project, then a summary. One failing step does not hide the next.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { findBrowser } from "../host/launcher/findBrowser.ts";

interface Step {
  name: string;
  /** Of package.json. */
  script: string;
  /** Another step whose result this one needs. */
  needs?: string;
}

type Outcome = "passed" | "failed" | "skipped";

const STEPS: Step[] = [
  { name: "Types", script: "check:types" },
  { name: "Lint", script: "check:lint" },
  { name: "Rooms, doors and floors", script: "check:rooms" },
  { name: "Texts", script: "check:texts" },
  { name: "Format", script: "check:format" },
  { name: "Unit tests", script: "test:unit" },
  { name: "Build", script: "build" },
  { name: "Browser tests", script: "test:browser", needs: "Build" },
];

requireBrowser();
offerBox();
const results = new Map<string, { outcome: Outcome; seconds: number }>();
for (const step of STEPS) results.set(step.name, run(step));
printSummary();

function run({ name, script, needs }: Step): { outcome: Outcome; seconds: number } {
  if (needs && results.get(needs)?.outcome !== "passed") return { outcome: "skipped", seconds: 0 };
  console.log(`\n— ${name}`);
  const startedAt = performance.now();
  const { status } = spawnSync("npm", ["run", "--silent", script], {
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  return {
    outcome: status === 0 ? "passed" : "failed",
    seconds: (performance.now() - startedAt) / 1000,
  };
}

function printSummary(): void {
  const marks: Record<Outcome, string> = { passed: "✓", failed: "✗", skipped: "–" };
  console.log("\nSummary");
  for (const [name, { outcome, seconds }] of results)
    console.log(
      `  ${marks[outcome]} ${name.padEnd(36)} ${outcome === "skipped" ? "skipped" : `${seconds.toFixed(1)} s`}`,
    );

  const isGreen = [...results.values()].every(({ outcome }) => outcome === "passed");
  console.log(isGreen ? "\nEverything passed." : "\nSomething failed: see above.");
  process.exit(isGreen ? 0 : 1);
}

/** The browser tests need Chromium, Chrome or Edge; as root on Debian and its kin it is installed here. */
function requireBrowser(): void {
  if (isThere()) return;
  if (canInstall()) {
    console.log("Installing Chromium for the browser tests ...");
    apt("update", "-qq");
    apt("install", "-y", "-qq", "--no-install-recommends", "chromium", "fonts-noto-cjk");
  }
  if (isThere()) return;
  console.error(
    "The browser tests need Chromium, Google Chrome or Microsoft Edge. Install one of them" +
      (process.platform === "linux" ? ' (on Debian and Ubuntu: "sudo apt-get install chromium")' : "") +
      ", or name its program in the setting NORVANE_BROWSER.",
  );
  process.exit(1);
}

/** Agents' commands are held in a box by bubblewrap. Where it can't be installed, its tests are passed over. */
function offerBox(): void {
  const isInstalled = () => spawnSync("bwrap", ["--version"]).status === 0;
  if (process.platform !== "linux" || isInstalled()) return;
  if (canInstall()) {
    console.log("Installing bubblewrap for the tests of agents' commands ...");
    apt("update", "-qq");
    apt("install", "-y", "-qq", "--no-install-recommends", "bubblewrap");
  }
  if (!isInstalled())
    console.warn('Some tests need bubblewrap ("sudo apt-get install bubblewrap") and are skipped.');
}

function canInstall(): boolean {
  return process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
}

function isThere(): boolean {
  const browser = findBrowser(process.env);
  return browser !== null && existsSync(browser);
}

function apt(...args: string[]): void {
  spawnSync("apt-get", args, {
    stdio: "inherit",
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  });
}
