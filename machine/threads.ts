import { fork } from "node:child_process";
import { setPriority } from "node:os";
import { withCompileCache } from "./compileCache.ts";
import { fileURLToPath } from "node:url";

export interface ThreadLimits {
  /** Of objects. Buffers don't count: whoever unpacks something looks first how large it gets. */
  megabytes: number;
  seconds: number;
  signal?: AbortSignal | undefined;
}

/** Why a work came to nothing, where it isn't the work's own error. */
export class ThreadFailure extends Error {
  readonly code: "TOO_LARGE" | "TOO_LONG" | "STOPPED" | "CRASHED";
  constructor(code: ThreadFailure["code"]) {
    super(`The work was ended: ${code}`);
    this.code = code;
  }
}

/**
 * For work that somebody waits for, but behind the windows. What systems call "below normal" gets a tenth of what other
 * programs get: on a busy machine a small file took half a minute.
 */
export const BEHIND_WINDOWS = 3;

const AT_ONCE = 2;
const waiting = new Array<() => void>();
let running = 0;

/**
 * Calls the default function of a module (an address, as from `import.meta.resolve()`) in a thread of its own, for
 * what would hold up everybody or may never end, such as reading somebody's file. Two run at once, the others wait.
 * Input and answer are copied; what is large travels better as the path of a file.
 */
export async function inThread(module: string, input: unknown, limits: ThreadLimits): Promise<unknown> {
  if (running >= AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  else running++;
  try {
    return await run(module, input, limits);
  } finally {
    // whoever waits longest takes this place
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}

/** The thread has a process of its own, too: one that finds no more memory takes its whole process along. */
async function run(module: string, input: unknown, { megabytes, seconds, signal }: ThreadLimits) {
  if (signal?.aborted) throw new ThreadFailure("STOPPED");
  const child = fork(fileURLToPath(import.meta.resolve("./threadWork.ts")), {
    execArgv: [],
    env: withCompileCache(process.env),
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  let failure: ThreadFailure["code"] = "CRASHED";
  const end = (code: ThreadFailure["code"]) => {
    failure = code;
    child.kill("SIGKILL");
  };
  const stop = () => end("STOPPED");
  const timer = setTimeout(() => end("TOO_LONG"), seconds * 1000);
  signal?.addEventListener("abort", stop);
  try {
    return await new Promise((resolve, reject) => {
      // one that can't be started says so more than once
      child.on("error", reject);
      child.once("exit", (code, by) =>
        reject(new ThreadFailure(hasLackedMemory(code, by) ? "TOO_LARGE" : failure)),
      );
      child.once("message", (outcome: { answer?: unknown; error?: unknown }) =>
        "error" in outcome ? reject(outcome.error as Error) : resolve(outcome.answer),
      );
      if (child.pid !== undefined) setPriority(child.pid, BEHIND_WINDOWS);
      child.send({ module, input, megabytes });
    });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", stop);
    child.kill("SIGKILL");
  }
}

/** So ends a program that has reached the limit of its memory. */
const hasLackedMemory = (code: number | null, signal: NodeJS.Signals | null) =>
  signal === "SIGABRT" || code === 134;
