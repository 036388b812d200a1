import { openThread, ThreadFailure } from "#machine/threads.ts";
import { tableFailure } from "../failures.ts";
import type { UnreadReason } from "./reading/rows.ts";
import type { ReadingJobs } from "./reading/thread.ts";

const LIMITS = { megabytes: 2048, seconds: 300 };

/** Works with a file that somebody sent, in a thread. Why it can't be read is told in words for its person. */
export interface FileReader {
  ask<Name extends keyof ReadingJobs>(
    name: Name,
    input: ReadingJobs[Name]["input"],
    signal?: AbortSignal,
  ): Promise<ReadingJobs[Name]["answer"]>;
  /** Ends the reading, as soon as only writing is left. */
  end(): void;
}

export async function withFileReader<Result>(work: (reader: FileReader) => Promise<Result>): Promise<Result> {
  const thread = openThread(import.meta.resolve("./reading/thread.ts"), LIMITS);
  const reader: FileReader = {
    async ask(name, input, signal) {
      const outcome = (await thread.ask({ name, input }, signal).catch((error) => {
        if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
        throw tableFailure(error.code === "CRASHED" ? "FILE_DAMAGED" : "FILE_TOO_LARGE");
      })) as { answer: ReadingJobs[typeof name]["answer"] } | { reason: UnreadReason };
      if ("reason" in outcome) throw tableFailure(outcome.reason);
      return outcome.answer;
    },
    end: thread.end,
  };
  try {
    return await work(reader);
  } finally {
    thread.end();
  }
}
