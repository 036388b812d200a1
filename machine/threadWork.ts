// The process and the thread behind `openThread`: the first hears when nobody waits any more, while the second works.
import { flushCompileCache } from "node:module";
import { Worker, isMainThread, parentPort, workerData } from "node:worker_threads";

/** What a thread is told first; the questions follow. */
export interface ThreadTask {
  module: string;
  megabytes: number;
}

if (isMainThread) {
  process.once("disconnect", () => process.kill(process.pid, "SIGKILL"));
  process.once("message", (task: ThreadTask) => {
    const resourceLimits = { maxOldGenerationSizeMb: task.megabytes };
    const worker = new Worker(new URL(import.meta.url), { workerData: task, resourceLimits });
    worker.on("message", (outcome) => process.send!(outcome));
    worker.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "ERR_WORKER_OUT_OF_MEMORY") process.abort();
      process.send!({ error });
    });
    process.on("message", (question) => worker.postMessage(question));
  });
} else {
  const { module } = workerData as ThreadTask;
  const loaded = import(module) as Promise<{ default: (input: unknown) => unknown }>;
  // it is the first question that hears of it
  loaded.catch(() => undefined);
  parentPort!.on("message", async ({ input }: { input: unknown }) => {
    try {
      const answer = await (await loaded).default(input);
      // whoever gets the last answer ends this process at once
      flushCompileCache();
      parentPort!.postMessage({ answer });
    } catch (error) {
      parentPort!.postMessage({ error });
    }
  });
}
