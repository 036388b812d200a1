/*
 * Times what the file history adds to a command that rewrites 20,000 files in a temporary folder.
 * The order is that of a real command: the history is told of the folder, follows the run, the
 * files change, and the function that follow answered is called at the end. What remains is done
 * in the background until settled resolves, and the event loop is watched during that time.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { createCheckpoints } from "../host/checkpoints/checkpoints.ts";
import type { RunRef } from "../host/agents/contracts.ts";
import { createFileHistory } from "../host/agents/fileHistory/fileHistory.ts";

const FILES = 20_000;
const FOLDERS = 200;

/** What an agent's command waits for so that it can be taken back, and what the host does once it has changed every file. */
export default async function measureFileHistory() {
  const home = mkdtempSync(join(tmpdir(), "norvane-bench-history-"));
  const folder = join(home, "work");
  const data = join(home, "data");
  // File 250 goes into folder 50, so each folder holds 100 files. The number behind the text makes
  // every content different, so no two files can be kept as one.
  const write = (text: string) => {
    for (let n = 0; n < FILES; n++) writeFileSync(join(folder, String(n % FOLDERS), `${n}.txt`), text + n);
  };
  try {
    mkdirSync(data);
    for (let n = 0; n < FOLDERS; n++) mkdirSync(join(folder, String(n)), { recursive: true });
    write("before");
    const history = createFileHistory(
      join(home, "accounts"),
      createCheckpoints(join(data, "checkpoints"), data),
    );
    const session = { userId: "u", organizationId: "o", sessionId: "s" };
    const run = { session, runId: "r", messageId: "m", options: {} } as RunRef;
    const stakes = [{ folder }];
    // Lets the history see the folder once before anything is timed, so the figure is not that of
    // a first look.
    await history.beforeChanges(run, stakes);
    // as long as a model thinks at least: what was known of the folder is too old
    await sleep(200);

    const begunAt = performance.now();
    const end = await history.follow(run, stakes);
    const before = Math.round(performance.now() - begunAt);
    write("after");
    // Watched only from here on, because writing the files blocks this same event loop and would
    // count as a pause of the host.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    // Both figures afterwards count from here, so the seconds include the wait for end().
    const endedAt = performance.now();
    await end();
    const after = Math.round(performance.now() - endedAt);
    await history.settled();
    const seconds = ((performance.now() - endedAt) / 1_000).toFixed(1);
    delay.disable();
    const [step] = await history.steps(session);
    // A history that missed files would look fast, so a wrong count ends the measurement.
    if (step?.changes.length !== FILES) throw new Error(`${step?.changes.length} changes were noted.`);
    const busy = Math.round(delay.max / 1e6);
    return {
      "file history: added to a command among 20,000 files": `${before} ms before it, ${after} ms after it`,
      "file history: 20,000 changed files are noted": `${seconds} s later, the host busy for ${busy} ms at most`,
    };
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}
