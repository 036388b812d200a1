// Runs in a thread of its own: what people send may be large, and anybody may have made it.
import { type FileToPlan, type ImportPlan, planImport } from "./planImport.ts";
import { UnreadFile, type UnreadReason } from "./rows.ts";
import { type FileToSurvey, surveyFile } from "./surveyFile.ts";
import { type RequestToUnpack, type UnpackedRequest, unpackRequest } from "./unpackRequest.ts";
import type { ImportPreview } from "#protocol/api/table.ts";

export interface ReadingJobs {
  unpack: { input: RequestToUnpack; answer: UnpackedRequest };
  survey: { input: FileToSurvey; answer: ImportPreview };
  plan: { input: FileToPlan; answer: ImportPlan };
}

export type ReadingJob = {
  [Name in keyof ReadingJobs]: { name: Name; input: ReadingJobs[Name]["input"] };
}[keyof ReadingJobs];

/** A reason travels better than an error. */
export default async function work(job: ReadingJob): Promise<unknown> {
  try {
    return { answer: await perform(job) };
  } catch (error) {
    if (error instanceof UnreadFile) return { reason: error.reason satisfies UnreadReason };
    throw error;
  }
}

function perform({ name, input }: ReadingJob) {
  if (name === "unpack") return unpackRequest(input);
  return name === "survey" ? surveyFile(input) : planImport(input);
}
