import { STORAGE } from "#protocol/api/storage.ts";
import { apiService } from "#src/services/api.ts";
import { fromBase64 } from "#src/services/base64.ts";
import { bridgedFetch } from "#src/services/bridgedFetch.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { storedIdIn, toLocalFileUrl } from "./localFileUrl.ts";
import { isElsewhere } from "./previewKinds.ts";
import { createSharedReads, RefusedFile } from "./sharedReads.ts";

export interface AttachmentToRead {
  url: string;
  /** The id of a stored file, by which it is found again when its address has expired. */
  fileId?: string | undefined;
  /** How many bytes to read, if only the beginning. */
  maxBytes?: number | undefined;
  signal?: AbortSignal | undefined;
}

const log = createLogger("Attachments");

const reads = createSharedReads(64 * 1024 * 1024);
registerResetAction("attachments", "reset", () => reads.forget());

/** What is in a file, wherever it lies: on this computer, in the storage, on the web, or in its own address. */
export function fetchAttachmentBuffer({
  url,
  fileId = storedIdIn(url),
  maxBytes = Infinity,
  signal,
}: AttachmentToRead): Promise<Uint8Array<ArrayBuffer>> {
  const key = `${fileId ?? url}${maxBytes < Infinity ? `#${maxBytes}` : ""}`;
  // a stored file stays as it is, all others may change
  return reads.read({ key, isKept: fileId !== undefined, signal }, (shared) =>
    readFile({ url, fileId, maxBytes, signal: shared }),
  );
}

async function readFile({
  url,
  fileId,
  maxBytes,
  signal,
}: AttachmentToRead & { maxBytes: number; signal: AbortSignal }): Promise<Uint8Array<ArrayBuffer>> {
  const read = async (address: string) => {
    const answer = await ask(address, maxBytes, signal);
    if (!answer.ok) throw new RefusedFile(`The file's server answers ${answer.status}.`);
    // not every server knows how to send a part
    return new Uint8Array(await answer.arrayBuffer()).subarray(0, maxBytes);
  };
  if (url && storedIdIn(url) === undefined) {
    try {
      return await read(url);
    } catch (error) {
      if (!fileId || signal.aborted) throw error;
      log.debug("a stored file needs a fresh address:", error);
    }
  }
  if (!fileId) throw new Error("The file has no address.");
  return read((await apiService.call(STORAGE.FILE(fileId))).access_url);
}

function ask(url: string, maxBytes: number, signal: AbortSignal): Promise<Response> | Response {
  // pages may not fetch these
  if (url.startsWith("data:")) return new Response(bytesIn(url));
  const headers: Record<string, string> = maxBytes < Infinity ? { Range: `bytes=0-${maxBytes - 1}` } : {};
  if (isElsewhere(url)) return bridgedFetch(url, { headers });
  const address = url.startsWith("norvane-file:") ? toLocalFileUrl(url) : url;
  return fetch(address, { headers, signal });
}

function bytesIn(url: string): Uint8Array<ArrayBuffer> {
  const [, isPacked, content = ""] = /^data:[^,]*?(;base64)?,(.*)$/s.exec(url) ?? [];
  return isPacked ? fromBase64(content) : new TextEncoder().encode(decodeURIComponent(content));
}
