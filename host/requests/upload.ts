/*
 * Passes the body of a page's upload request on to the address named in its headers, without
 * holding it whole, and reports progress on the way. The page gets an envelope with the storage's
 * status and text, or with an error code. Answering and cancelling meet in one map of abort
 * controllers, keyed by upload id.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import type { IpcEnvelope } from "#protocol/host/envelope.ts";
import type { BridgeEvents } from "#protocol/host/messages.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import type { SendRequest } from "./client.ts";

type Progress = BridgeEvents["oss:progress"];

const PROGRESS_EVERY_MS = 100;
/** How much of an error page is read: enough to find the reason. */
const MAX_ANSWER_CHARACTERS = 4_000;

/** Streams files from the pages to object storage. */
export function createUploads(send: SendRequest, onProgress: (progress: Progress) => void) {
  const running = new Map<string, AbortController>();

  return {
    /** Answers a page's upload request once the storage has answered. */
    async answer(request: IncomingMessage, response: ServerResponse) {
      const uploadId = readHeader(request, "x-upload-id");
      const abort = new AbortController();
      running.set(uploadId, abort);
      // Fires when the page goes away, which ends the transfer. It fires after a normal answer
      // too, when nothing is left to abort.
      response.once("close", () => abort.abort());

      const reply = await put(request, uploadId, abort.signal).then(
        (data): IpcEnvelope => ({ ok: true, data }),
        (error): IpcEnvelope => ({ ok: false, error: describe(error, abort.signal) }),
      );
      // From here on, cancelling this id reports no success.
      running.delete(uploadId);
      // a browser reads the answer only after it has sent everything
      request.resume();
      // The status is 200 for failures as well; the page has to look at `ok`.
      response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(reply));
    },

    async cancel(uploadId: string) {
      const upload = running.get(uploadId);
      upload?.abort();
      return { success: upload !== undefined };
    },
  };

  async function put(request: IncomingMessage, uploadId: string, signal: AbortSignal) {
    const total = Number(request.headers["content-length"]);
    // No status is checked here: whatever `send` returns counts as `ok`, with its status handed
    // on.
    const answer = await send({
      url: readHeader(request, "x-upload-to"),
      method: "PUT",
      headers: {
        "content-type": request.headers["content-type"] ?? "application/octet-stream",
        "content-length": String(total),
      },
      body:
        total > 0 ? Readable.from(counted(request, (loaded) => onProgress({ uploadId, loaded, total }))) : "",
      signal,
    });
    const bodyText = (await answer.body.text()).slice(0, MAX_ANSWER_CHARACTERS);
    return { status: answer.status, bodyText };
  }
}

/** The bytes as they pass; the storage takes them no faster than it can. */
async function* counted(request: IncomingMessage, report: (loaded: number) => void) {
  let loaded = 0;
  let reportedAt = 0;
  // Leaving the loop early would otherwise destroy the request, and with it the connection that
  // still has to carry the answer.
  for await (const bytes of request.iterator({ destroyOnReturn: false })) {
    yield bytes as Buffer;
    // Counted only when the next bytes are asked for. With pieces at 0, 40 and 120 ms, the first
    // and third are reported.
    loaded += (bytes as Buffer).length;
    if (Date.now() - reportedAt < PROGRESS_EVERY_MS) continue;
    reportedAt = Date.now();
    report(loaded);
  }
  // Reports the full count even if the last piece fell within the pause.
  report(loaded);
}

function describe(error: unknown, signal: AbortSignal) {
  // Comes first, since an abort makes the transfer fail with an error of its own.
  if (signal.aborted) return { code: "UPLOAD_CANCELLED", message: "The upload was cancelled." };
  return { code: error instanceof HostFailure ? error.code : "UPLOAD_FAILED", message: messageOf(error) };
}

const readHeader = (request: IncomingMessage, name: string) =>
  decodeURIComponent(String(request.headers[name]));
