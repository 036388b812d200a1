import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";

/** How long a request may have to wait for all such work together. */
const TURN_MS = 5;

interface Work {
  steps: Iterator<unknown>;
  resolve: () => void;
  reject: (error: unknown) => void;
}

const works: Work[] = [];
let isAtWork = false;
let mustWait = () => false;

/**
 * Long work on the main thread, which people's requests pass by. It may pause wherever it yields, so each step is
 * a small whole (some milliseconds, a transaction of its own):
 *
 *     await inSlices((function* () { for (const rows of chunks(all, 200)) yield write(rows); })());
 */
export function inSlices(steps: Iterable<unknown>): Promise<void> {
  return new Promise((resolve, reject) => {
    works.push({ steps: steps[Symbol.iterator](), resolve, reject });
    if (!isAtWork) void workInTurns();
  });
}

/** Has all work that is done in slices rest as long as this answers true. */
export function holdSlicesWhile(isBehind: () => boolean) {
  mustWait = isBehind;
}

async function workInTurns() {
  isAtWork = true;
  while (works.length > 0) {
    await (mustWait() ? sleep(1) : nextTurn());
    const end = performance.now() + TURN_MS;
    while (works.length > 0 && !mustWait() && performance.now() < end) takeStep(works.shift()!);
  }
  isAtWork = false;
}

/** Does one step of the work that waits: one after another, so that a long one doesn't hold up a short one. */
function takeStep(work: Work) {
  try {
    if (work.steps.next().done) work.resolve();
    else works.push(work);
  } catch (error) {
    work.reject(error);
  }
}
