import { watchAccount } from "./watchAccount.ts";

/** Three ways to keep overlapping asynchronous work in order, used everywhere. */

/**
 * Lets only the newest run write its result, and none of an account that has ended: `const isLatest = runs.start()`,
 * then `if (!isLatest()) return` after each wait.
 */
export function latestOnly() {
  let newest = 0;
  const watch = () => {
    const [current, isSameAccount] = [newest, watchAccount()];
    return () => current === newest && isSameAccount();
  };
  return {
    start(): () => boolean {
      newest++;
      return watch();
    },
    /** Makes work end with the newest run, without being one itself. */
    watch,
    /** Makes every run so far an old one. */
    cancel() {
      newest++;
    },
  };
}

/** Calls with the same key share one run while it lasts; the next account shares none with the last. */
export function singleFlight<Result>() {
  const running = new Map<string, { result: Promise<Result>; isSameAccount(): boolean }>();
  const isRunning = (key: string) => running.get(key)?.isSameAccount() ?? false;
  function run(key: string, start: () => Promise<Result>): Promise<Result> {
    if (isRunning(key)) return running.get(key)!.result;
    const isSameAccount = watchAccount();
    const result = start().finally(() => {
      if (running.get(key) === flight) running.delete(key);
    });
    const flight = { result, isSameAccount };
    running.set(key, flight);
    return result;
  }
  return {
    run,
    /** Runs anew for whoever knows of something newer than a run under way: shares the one after it. */
    async runAnew(key: string, start: () => Promise<Result>): Promise<Result> {
      if (isRunning(key)) await running.get(key)!.result.catch(() => undefined);
      return run(key, start);
    },
    isRunning,
    /** Later calls start afresh; the runs under way are left to end by themselves. */
    forget() {
      running.clear();
    },
  };
}

/** Tasks of one key run one after the other, in the order given; a failing task does not stop the next. */
export function keyedQueue() {
  const tails = new Map<string, Promise<unknown>>();
  return function enqueue<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const before = tails.get(key) ?? Promise.resolve();
    const result = before.then(task, task);
    const tail = result.catch(() => undefined);
    tails.set(key, tail);
    void tail.then(() => {
      if (tails.get(key) === tail) tails.delete(key);
    });
    return result;
  };
}

/** The promise's result, or `fallback` when it takes longer than `ms`. */
export async function withTimeout<Result, Fallback>(
  promise: Promise<Result>,
  ms: number,
  fallback: Fallback,
): Promise<Result | Fallback> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<Fallback>((resolve) => {
    timer = setTimeout(() => resolve(fallback), ms);
  });
  try {
    return await Promise.race([promise, limit]);
  } finally {
    clearTimeout(timer);
  }
}

export const delay = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
