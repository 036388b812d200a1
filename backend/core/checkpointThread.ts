// Runs in a thread of its own, for `checkpointAside`.
import { DatabaseSync } from "node:sqlite";
import { parentPort, workerData } from "node:worker_threads";
import { isDiskFull } from "#machine/fullDisk.ts";

/** How many pages a checkpoint is worth: after it, the next write begins the log anew and waits for the disk. */
const WORTH_PAGES = 1000;
/** So long a log makes reading slow; with 4 kB a page, it has 64 MB. */
const FAR_BEHIND_PAGES = 16_000;
const PAUSE_MS = { atRest: 250, atWork: 50, farBehind: 4 };

interface Log {
  /** How many pages the log has, and how many of them are in the file. */
  log: number;
  checkpointed: number;
}

const { path, isFarBehind } = workerData as { path: string; isFarBehind: Int32Array };
const db = new DatabaseSync(path);
const look = db.prepare("PRAGMA wal_checkpoint(NOOP)");
const bring = db.prepare("PRAGMA wal_checkpoint(PASSIVE)");
const behind = ({ log, checkpointed }: Log) => log - checkpointed;

let timer: NodeJS.Timeout;
/** How long the log was when it was looked at last. */
let length = 0;
parentPort!.on("message", () => {
  clearTimeout(timer);
  db.close();
  parentPort!.close();
});
tick();

function tick() {
  let log = see();
  if (behind(log) >= WORTH_PAGES || isFar(log)) {
    try {
      bring.get();
    } catch (error) {
      // the next time, there may be room again
      if (!isDiskFull(error)) throw error;
    }
    // more may have been written meanwhile
    log = see();
  }
  const pace = isFar(log) ? "farBehind" : log.log === length ? "atRest" : "atWork";
  length = log.log;
  timer = setTimeout(tick, PAUSE_MS[pace]);
}

function see(): Log {
  const log = look.get() as unknown as Log;
  Atomics.store(isFarBehind, 0, Number(isFar(log)));
  return log;
}

/** Once all of a long log is in the file, the next write begins it anew. */
function isFar(log: Log): boolean {
  return log.log > FAR_BEHIND_PAGES && behind(log) > 0;
}
