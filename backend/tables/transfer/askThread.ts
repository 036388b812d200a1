import { ThreadFailure, inThread } from "#machine/threads.ts";
import { tableFailure } from "../failures.ts";
import type { UnreadReason } from "./reading/rows.ts";
import type { ReadingJobs } from "./reading/thread.ts";

const LIMITS = { megabytes: 2048, seconds: 300 };

/** Has a thread work with a file that somebody sent. Why it can't be read is told in words for its person. */
export async function askThread<Name extends keyof ReadingJobs>(
  name: Name,
  input: ReadingJobs[Name]["input"],
  signal?: AbortSignal,
): Promise<ReadingJobs[Name]["answer"]> {
  const module = import.meta.resolve("./reading/thread.ts");
  const outcome = (await inThread(module, { name, input }, { ...LIMITS, signal }).catch((error) => {
    if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
    throw tableFailure(error.code === "CRASHED" ? "FILE_DAMAGED" : "FILE_TOO_LARGE");
  })) as { answer: ReadingJobs[Name]["answer"] } | { reason: UnreadReason };
  if ("reason" in outcome) throw tableFailure(outcome.reason);
  return outcome.answer;
}
