import type { Database } from "./database.ts";
import { holdSlicesWhile } from "./slices.ts";
import { startThread } from "./thread.ts";

/**
 * Has a thread bring the write-ahead log into the file, for which whoever writes at that moment would have to wait
 * otherwise. Long work rests while the log is far behind. Answers what ends it, before the database is closed.
 */
export function checkpointAside(db: Database): () => Promise<void> {
  const isFarBehind = new Int32Array(new SharedArrayBuffer(4));
  const thread = startThread(import.meta.resolve("./checkpointThread.ts"), { path: db.path, isFarBehind });
  db.checkpointAfter(0);
  holdSlicesWhile(() => Atomics.load(isFarBehind, 0) === 1);
  const ended = thread.ended.then((reason) => {
    if (reason) console.error("[backend] the thread for checkpoints has ended:", reason);
    Atomics.store(isFarBehind, 0, 0);
    db.checkpointAfter(1000);
  });
  return async () => {
    thread.post("end");
    await ended;
  };
}
