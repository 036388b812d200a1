// Runs in the thread of a reader.
import { parentPort, workerData } from "node:worker_threads";
import type { ReaderJobs } from "./reader.ts";

interface Question {
  id: number;
  job: string;
  input: unknown;
}

const port = parentPort!;
const { module, place } = workerData as { module: string; place: Parameters<ReaderJobs>[0] };
const { default: makeJobs } = (await import(module)) as { default: ReaderJobs };
const jobs = makeJobs(place);

/** The last job: they are done in the order of their asking, also where one waits for something. */
let last: Promise<void> = Promise.resolve();
port.on("message", (question: Question | null) => {
  last = last.then(() => (question ? answer(question) : port.close()));
});

async function answer({ id, job, input }: Question) {
  try {
    const work = jobs[job];
    if (!work) throw new Error(`There is no job "${job}".`);
    port.postMessage({ id, answer: await work(input as never) });
  } catch (error) {
    port.postMessage({ id, error });
  }
}
