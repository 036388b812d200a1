/*
 * Brings presentation files into Norvane as decks and gets decks out again as bytes. An import
 * starts a task and then asks for its status until it has ended, while an export is one request
 * followed by a download. All requests go out as the run's user and stop with the job's signal.
 */
import { setTimeout as wait } from "node:timers/promises";
import { withQuery } from "#protocol/api/path.ts";
import { SLIDE, type SlideExportFormat } from "#protocol/api/slide.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import type { ToolJob } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { linkTo, placeOf } from "./resources.ts";

/** Presentations as files of other programs. */

type Requests = Pick<OwnRequests, "call" | "download">;
type Job = Pick<ToolJob, "run" | "signal">;

/**
 * The pause between two looks at an import, in milliseconds.
 */
const LOOKS_EVERY_MS = 200;

/** Takes a file into a new deck. The person's own stays as it is. */
export async function importDeck(
  requests: Requests,
  file_name: string,
  file: Uint8Array,
  { run, signal }: Job,
) {
  const { userId } = run.session;
  const body = { file_base64: Buffer.from(file).toString("base64"), file_name };
  const { task_id } = await requests.call(userId, withQuery(SLIDE.IMPORT_PPTX, placeOf(run)), {
    method: "POST",
    body,
    run,
    signal,
  });
  // Has no limit of its own: it ends with a completed or failed task, a refused request or an
  // abort.
  for (;;) {
    const now = await requests.call(userId, SLIDE.IMPORT_STATUS(task_id), { method: "GET", signal });
    // The task's own error text becomes the failure that the model reads.
    if (now.status === "failed") throw new ToolFailure("invalid_param_format", now.error);
    if (now.status === "completed") {
      const { id: slide_id, name: title, warnings } = now.result;
      return {
        slide_id,
        title,
        link: linkTo("kivslide", slide_id),
        changed: warnings.map(({ kind }) => kind),
      };
    }
    // The signal also ends the pause, so an abort needn't wait for the next look.
    await wait(LOOKS_EVERY_MS, undefined, { signal });
  }
}

export async function exportDeck(
  requests: Requests,
  id: string,
  format: SlideExportFormat,
  { run, signal }: Job,
): Promise<Uint8Array> {
  const { userId } = run.session;
  const body = { format };
  const { download_url } = await requests.call(userId, SLIDE.EXPORT(id), { method: "POST", body, signal });
  // Keeps only the path of the address and cuts a leading /api, so that "/api/files/x" is asked
  // for as "/files/x".
  return requests.download(userId, new URL(download_url).pathname.replace(/^\/api/, ""), { signal });
}

/**
 * Finds out by asking for the deck without its content.
 */
export const isPresentation = (requests: Requests, id: string, { run, signal }: Job): Promise<boolean> =>
  requests.call(run.session.userId, SLIDE.DETAIL(id), { method: "GET", query: { content: 0 }, signal }).then(
    () => true,
    (error: unknown) => {
      // Only a 404 means that it is no presentation. Other errors go on, or a failing backend
      // would look like a plain no.
      if (error instanceof BackendRefusal && error.status === 404) return false;
      throw error;
    },
  );
