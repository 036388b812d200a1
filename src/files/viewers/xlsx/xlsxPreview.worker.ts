/*
 * Parses the workbook in each message and posts one answer under the same id.
 */
import { isOldSpreadsheetFormatError, parseXlsxPreview } from "./parseXlsxPreview.ts";
import type { XlsxAnswer, XlsxRequest } from "./parseXlsxPreviewInWorker.ts";

addEventListener("message", async ({ data: { id, file, language } }: MessageEvent<XlsxRequest>) => {
  let answer: XlsxAnswer;
  // Reading the file is inside the `try` too, so that its failure also reaches the waiting side as
  // an answer.
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    answer = { id, ok: true, result: await parseXlsxPreview(bytes, language) };
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    // Judged here, while the error itself is still at hand.
    answer = { id, ok: false, message, oldFormat: isOldSpreadsheetFormatError(error) };
  }
  postMessage(answer);
});
