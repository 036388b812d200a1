/*
 * Times long jobs of the backend and the pauses they cause in its event loop. Import and deletion
 * are generators that stop after each small step, and `beside` runs them through `inSlices` while
 * a monitor watches the delays. Both work on one database in a temporary folder, so the deletion
 * needs the rows of the import before it. Printing is measured by its duration alone.
 */
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { checkpointAside } from "../backend/core/checkpoints.ts";
import { openDatabase } from "../backend/core/database.ts";
import { createHiddenPages } from "../backend/core/hiddenPages.ts";
import { inSlices } from "../backend/core/slices.ts";
import { findBrowser } from "../host/launcher/findBrowser.ts";

const ROWS = 100_000;
/**
 * Rows in one step, so 1,000 steps for each job.
 */
const A_CALL = 100;

/** What people notice of the backend's long work: an import beside them, deleting it, a long list as PDF. */
export default async function measureLongWork() {
  const folder = mkdtempSync(join(tmpdir(), "norvane-bench-"));
  const db = openDatabase(join(folder, "norvane.db"));
  const endCheckpoints = checkpointAside(db);
  try {
    db.migrate("rows", ["CREATE TABLE rows (id INTEGER PRIMARY KEY, cells TEXT)"]);
    await sleep(1000); // the thread has begun
    let longestLog = 0;
    const imported = await beside(function* () {
      for (let row = 0; row < ROWS; row += A_CALL) {
        // Read before each transaction, so it sees how far the log has grown through the earlier
        // ones.
        longestLog = Math.max(longestLog, statSync(`${db.path}-wal`).size);
        yield db.transaction(() => {
          // 100,000 rows of 2,700 characters make 270 MB of text alone.
          for (let n = 0; n < A_CALL; n++) db.run`INSERT INTO rows (cells) VALUES (${"x".repeat(2700)})`;
        });
      }
    });
    const deleted = await beside(function* () {
      // Ids in a new table start at 1, so the first step takes 1 to 100, the next 101 to 200.
      for (let row = 0; row < ROWS; row += A_CALL) yield db.run`DELETE FROM rows WHERE id <= ${row + A_CALL}`;
      // `yield*` passes on each step of the shrinking, so that it is sliced like the deletion.
      yield* db.shrink();
    });
    return {
      "import of 100,000 rows, 280 MB": imported,
      "  longest log": `${Math.round(longestLog / 1e6)} MB`,
      "they are deleted, the file shrinks": deleted,
      "PDF of 5,000 rows": await measurePrinting(),
    };
  } finally {
    // Checkpoints end before the database closes, and the folder goes last, when nothing uses its
    // files any more.
    await endCheckpoints();
    db.close();
    rmSync(folder, { recursive: true });
  }
}

async function beside(work: () => Iterable<unknown>): Promise<string> {
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  pauses.enable();
  const begun = performance.now();
  // Calling a generator function runs none of its body, so all the work falls between the two
  // readings of the clock.
  await inSlices(work());
  pauses.disable();
  const seconds = (performance.now() - begun) / 1000;
  return `${seconds.toFixed(1)} s, longest pause ${(pauses.max / 1e6).toFixed(0)} ms`;
}

async function measurePrinting(): Promise<string> {
  const pages = createHiddenPages(findBrowser(process.env) ?? undefined);
  const begun = performance.now();
  // 5,000 rows of eight cells, with Chinese and Latin letters in each. Closing afterwards isn't
  // part of the time.
  await pages.print(`<table>${`<tr>${"<td>客户 Customer</td>".repeat(8)}</tr>`.repeat(5000)}</table>`);
  const seconds = (performance.now() - begun) / 1000;
  await pages.close();
  return `${seconds.toFixed(1)} s`;
}
