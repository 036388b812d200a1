import { isOldSpreadsheetFormatError, parseXlsxPreview } from "./parseXlsxPreview.ts";
import type { XlsxAnswer, XlsxRequest } from "./parseXlsxPreviewInWorker.ts";

addEventListener("message", async ({ data: { id, file } }: MessageEvent<XlsxRequest>) => {
  let answer: XlsxAnswer;
  try {
    answer = { id, ok: true, result: await parseXlsxPreview(new Uint8Array(await file.arrayBuffer())) };
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    answer = { id, ok: false, message, oldFormat: isOldSpreadsheetFormatError(error) };
  }
  postMessage(answer);
});
