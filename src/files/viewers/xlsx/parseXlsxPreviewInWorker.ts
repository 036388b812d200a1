/*
 * Hands a workbook to a fresh worker and waits for whichever comes first: its answer, an error in
 * it, an abort by the caller or the time limit. The two message types are the agreement with the
 * worker, which sends failures as plain fields. Whatever the outcome, the worker is ended.
 */
import i18n from "#src/services/i18n.ts";
import type { XlsxPreviewResult } from "./result.ts";

export interface XlsxRequest {
  id: number;
  file: Blob;
  language: string;
}

export type XlsxAnswer =
  | { id: number; ok: true; result: XlsxPreviewResult }
  | { id: number; ok: false; message: string; oldFormat: boolean };

/** The largest workbooks take a few seconds. */
const TIME_LIMIT_MS = 60_000;

let lastId = 0;

class XlsxWorkerUnavailableError extends Error {
  override name = "XlsxWorkerUnavailableError";
}

/** Reads a workbook in a worker of its own. */
export async function parseXlsxPreviewInWorker(file: Blob, signal?: AbortSignal): Promise<XlsxPreviewResult> {
  const id = ++lastId;
  const worker = startWorker();
  const end = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      const listening = { signal: end.signal };
      const abort = () => reject(new DOMException("The preview was given up.", "AbortError"));
      // A signal that has already fired sends no further event, so it has to be asked first.
      if (signal?.aborted) return abort();
      signal?.addEventListener("abort", abort, listening);
      const timer = setTimeout(() => reject(new Error("XLSX preview parsing timed out")), TIME_LIMIT_MS);
      // `end` does all the tidying: its signal takes off the listeners and stops the timer.
      end.signal.addEventListener("abort", () => clearTimeout(timer));
      // An old format travels as a flag and becomes an error name here, by which the viewer picks
      // its text.
      const answer = ({ data }: MessageEvent<XlsxAnswer>) => {
        if (data.id !== id) return;
        if (data.ok) resolve(data.result);
        else reject(Object.assign(new Error(data.message), data.oldFormat && { name: "OldXlsxFormatError" }));
      };
      worker.addEventListener("message", answer, listening);
      worker.addEventListener(
        "error",
        ({ message }) => reject(new Error(message || "XLSX worker failed")),
        listening,
      );
      worker.postMessage({ id, file, language: i18n.language } satisfies XlsxRequest);
    });
  } finally {
    // Ending the worker also stops a parse still running after an abort or a timeout.
    end.abort();
    worker.terminate();
  }
}

function startWorker(): Worker {
  try {
    return new Worker(new URL("./xlsxPreview.worker.ts", import.meta.url), { type: "module" });
  } catch (error) {
    throw new XlsxWorkerUnavailableError(error instanceof Error ? error.message : String(error));
  }
}
