/** The worker's program, which the build puts beside the page. */
const PROGRAM = "./pdf.worker.min.mjs";

let waiting: Worker | undefined;

/**
 * A PDF is read in a worker of its own, which a hostile file may hold up for ever. Its program is large: until the next
 * file is there, the worker for it has read that.
 */
export function prepareWorker(): void {
  if (waiting) return;
  const worker = new Worker(new URL(PROGRAM, document.baseURI), { type: "module" });
  waiting = worker;
  worker.addEventListener("error", () => {
    if (waiting === worker) waiting = undefined;
  });
}

export function takeWorker(): Worker {
  prepareWorker();
  const worker = waiting!;
  waiting = undefined;
  return worker;
}
