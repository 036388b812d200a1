import { fork } from "node:child_process";
import { once } from "node:events";
import { setPriority } from "node:os";
import { withCompileCache } from "./compileCache.ts";
import type { ThreadTask } from "./threadWork.ts";
import { fileURLToPath } from "node:url";

export interface ThreadLimits {
  /**
   * How much room the thread's objects get. Buffers don't count: whoever unpacks something looks first how large it
   * gets.
   */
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

/** Answers one question after the other, each with what the module's default function makes of it. */
export interface Thread {
  ask(input: unknown, signal?: AbortSignal): Promise<unknown>;
  /** Gives the thread up; whoever waits longest for one takes its place. */
  end(): void;
}

/**
 * Calls the default function of a module (an address, as from `import.meta.resolve()`) in a thread of its own, for
 * what would hold up everybody or may never end, such as reading somebody's file. Two run at once, the others wait.
 * Input and answer are copied; what is large travels better as the path of a file.
 */
export async function inThread(module: string, input: unknown, limits: ThreadLimits): Promise<unknown> {
  const thread = openThread(module, limits);
  try {
    return await thread.ask(input, limits.signal);
  } finally {
    thread.end();
  }
}

/**
 * Opens a thread for a work of several steps, which would otherwise start as many programs. `seconds` are those of each
 * step.
 */
export function openThread(
  module: string,
  { megabytes, seconds }: Pick<ThreadLimits, "megabytes" | "seconds">,
): Thread {
  const place = takePlace();
  let isOver = false;
  let program: ReturnType<typeof startProgram> | undefined;
  return {
    async ask(input, signal) {
      await place;
      if (isOver || signal?.aborted) throw new ThreadFailure("STOPPED");
      program ??= startProgram({ module, megabytes });
      const { ask, kill } = program;
      const stop = () => kill("STOPPED");
      const timer = setTimeout(() => kill("TOO_LONG"), seconds * 1000);
      signal?.addEventListener("abort", stop);
      try {
        return await ask(input);
      } finally {
        clearTimeout(timer);
        signal?.removeEventListener("abort", stop);
      }
    },
    end() {
      if (isOver) return;
      isOver = true;
      program?.kill("STOPPED");
      void place.then(leavePlace);
    },
  };
}

async function takePlace(): Promise<void> {
  if (running >= AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  else running++;
}

function leavePlace() {
  const next = waiting.shift();
  if (next) next();
  else running--;
}

/** The thread has a process of its own, too: one that finds no more memory takes its whole process along. */
function startProgram(task: ThreadTask) {
  const child = fork(fileURLToPath(import.meta.resolve("./threadWork.ts")), {
    execArgv: [],
    env: withCompileCache(process.env),
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  let failure: ThreadFailure["code"] = "CRASHED";
  const gone = new Promise<never>((_, reject) => {
    // one that can't be started says so more than once
    child.on("error", reject);
    child.once("exit", (code, by) =>
      reject(new ThreadFailure(hasLackedMemory(code, by) ? "TOO_LARGE" : failure)),
    );
  });
  // it may end while nobody asks
  gone.catch(() => undefined);
  if (child.pid !== undefined) {
    setPriority(child.pid, BEHIND_WINDOWS);
    child.send(task);
  }
  return {
    async ask(input: unknown): Promise<unknown> {
      const answered = once(child, "message") as Promise<[{ answer?: unknown; error?: unknown }]>;
      // an error of the program comes by `gone`, too
      answered.catch(() => undefined);
      if (child.connected) child.send({ input });
      const [outcome] = await Promise.race([answered, gone]);
      if ("error" in outcome) throw outcome.error;
      return outcome.answer;
    },
    kill(code: ThreadFailure["code"]) {
      failure = code;
      child.kill("SIGKILL");
    },
  };
}

/** Whether a program has reached the limit of its memory: such ones end so. */
const hasLackedMemory = (code: number | null, signal: NodeJS.Signals | null) =>
  signal === "SIGABRT" || code === 134;
