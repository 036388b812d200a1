import { computeLineDiff, type LineDiffResult, NO_LINE_DIFF } from "./lineDiff.ts";
import type { LineDiffQuestion } from "./lineDiffWorker.ts";

/** Texts shorter than this are compared faster than a worker is asked. */
const SHORT = 20_000;

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (result: LineDiffResult) => void>();

/** Like `computeLineDiff`, and the window goes on meanwhile, however much there is to compare. */
export async function compareTexts(left: string, right: string, filePath: string): Promise<LineDiffResult> {
  if (left === right) return NO_LINE_DIFF;
  if (left.length + right.length < SHORT || typeof Worker === "undefined")
    return computeLineDiff(left, right, { filePath });
  worker ??= begin();
  const id = ++lastId;
  const answer = new Promise<LineDiffResult>((resolve) => waiting.set(id, resolve));
  worker.postMessage({ id, left, right, filePath } satisfies LineDiffQuestion);
  return answer;
}

function begin(): Worker {
  const started = new Worker(new URL("./lineDiffWorker.ts", import.meta.url), { type: "module" });
  started.addEventListener("message", ({ data }: MessageEvent<{ id: number; result: LineDiffResult }>) => {
    waiting.get(data.id)?.(data.result);
    waiting.delete(data.id);
  });
  started.addEventListener("error", () => {
    // nobody waits for ever; the next question begins another one
    for (const settle of waiting.values()) settle({ ...NO_LINE_DIFF, hasChanges: true });
    waiting.clear();
    started.terminate();
    if (worker === started) worker = undefined;
  });
  return started;
}
