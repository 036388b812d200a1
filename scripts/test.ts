// What `npm test` runs: every check of the project, then a summary. Steps run side by side, as soon as what they need
// is there, and one that fails does not hide the next.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { findBrowser } from "../host/launcher/findBrowser.ts";

interface Step {
  name: string;
  /** The name of the script in package.json. */
  script: string;
  /** Another step, whose result this one uses. */
  needs?: string;
  /** Begins only when that step has ended, however it went: side by side both would be slower. */
  after?: string;
}

interface Outcome {
  result: "passed" | "failed" | "skipped";
  seconds: number;
}

const STEPS: Step[] = [
  { name: "Types", script: "check:types" },
  { name: "Lint", script: "check:lint" },
  { name: "Rooms, doors and floors", script: "check:rooms" },
  { name: "Texts", script: "check:texts" },
  { name: "Format", script: "check:format" },
  { name: "Build", script: "build" },
  { name: "Unit tests", script: "test:unit", after: "Types" },
  { name: "Browser tests", script: "test:browser", needs: "Build", after: "Unit tests" },
];

requireBrowser();
offerBox();
/** The temporary folder of all steps, so that nothing of theirs stays on the machine. */
const temporary = mkdtempSync(join(tmpdir(), "norvane-test-"));
process.once("SIGINT", () => process.exit(130));
process.once("exit", () => rmSync(temporary, { recursive: true, force: true }));
const running = new Map<string, Promise<Outcome>>();
for (const step of STEPS) running.set(step.name, run(step));
printSummary(await Promise.all(STEPS.map(async ({ name }) => [name, await running.get(name)!] as const)));

async function run({ name, script, needs, after }: Step): Promise<Outcome> {
  await running.get(after ?? "");
  if (needs && (await running.get(needs))?.result !== "passed") return { result: "skipped", seconds: 0 };
  const startedAt = performance.now();
  const step = spawn("npm", ["run", "--silent", script], {
    stdio: ["ignore", "pipe", "pipe"],
    shell: process.platform === "win32",
    env: {
      ...process.env,
      ...(process.stdout.isTTY && { FORCE_COLOR: "1" }),
      TMPDIR: temporary,
      TEMP: temporary,
      TMP: temporary,
    },
  });
  const ended = new Promise<number | null>((resolve) => step.once("close", resolve));
  const [output, errors, status] = await Promise.all([text(step.stdout), text(step.stderr), ended]);
  // all of a step at once, so that two never mix
  console.log(`\n— ${name}\n${output}${errors}`);
  return { result: status === 0 ? "passed" : "failed", seconds: (performance.now() - startedAt) / 1000 };
}

function printSummary(outcomes: (readonly [string, Outcome])[]): void {
  const marks = { passed: "✓", failed: "✗", skipped: "–" };
  console.log("\nSummary");
  for (const [name, { result, seconds }] of outcomes)
    console.log(
      `  ${marks[result]} ${name.padEnd(36)} ${result === "skipped" ? "skipped" : `${seconds.toFixed(1)} s`}`,
    );

  const isGreen = outcomes.every(([, { result }]) => result === "passed");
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
