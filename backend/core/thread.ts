import { Worker } from "node:worker_threads";
import { withCompileCache } from "#machine/compileCache.ts";

/** A thread that works beside the main one as long as the backend runs. `module` is an address. */
export function startThread(module: string, workerData: unknown) {
  // what this program was started with, such as a debugger's port, isn't meant for its threads
  const worker = new Worker(new URL(module), {
    workerData,
    execArgv: [],
    env: withCompileCache(process.env),
  });
  let reason: Error | undefined;
  worker.on("error", (error: Error) => (reason = error));
  return {
    post: (message: unknown) => worker.postMessage(message),
    onMessage: (listener: (message: unknown) => void) => void worker.on("message", listener),
    /** Resolves when the thread has ended, with the reason unless it ended by itself. */
    ended: new Promise<Error | undefined>((resolve) => worker.once("exit", () => resolve(reason))),
  };
}

export type Thread = ReturnType<typeof startThread>;
