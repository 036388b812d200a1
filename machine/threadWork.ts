// The process and the thread behind `inThread`: the first hears when nobody waits any more, while the second works.
import { flushCompileCache } from "node:module";
import { Worker, isMainThread, parentPort, workerData } from "node:worker_threads";

interface Task {
  module: string;
  input: unknown;
  megabytes: number;
}

if (isMainThread) {
  process.once("disconnect", () => process.kill(process.pid, "SIGKILL"));
  process.once("message", (task: Task) => {
    const resourceLimits = { maxOldGenerationSizeMb: task.megabytes };
    const worker = new Worker(new URL(import.meta.url), { workerData: task, resourceLimits });
    worker.once("message", (outcome) => process.send!(outcome));
    worker.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "ERR_WORKER_OUT_OF_MEMORY") process.abort();
      process.send!({ error });
    });
  });
} else {
  const { module, input } = workerData as Task;
  try {
    const { default: work } = (await import(module)) as { default: (input: unknown) => unknown };
    const answer = await work(input);
    // whoever gets the answer ends this process at once
    flushCompileCache();
    parentPort!.postMessage({ answer });
  } catch (error) {
    parentPort!.postMessage({ error });
  }
}
