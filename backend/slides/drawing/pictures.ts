import sharp from "sharp";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { requestService } from "../../core/serviceRequest.ts";
import { recordFor } from "../catalog/records.ts";
import { FILE_CONTEXT } from "../schema.ts";
import type { DrawingTicket } from "./openDeck.ts";

const MOST_BYTES = 20 * 1024 * 1024;
const PATIENCE_MS = 10_000;
const MOST_REDIRECTS = 3;
/** Kinds of pictures that every page shows as they are. */
const SHOWN: Readonly<Record<string, string>> = {
  png: "image/png",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
};

/** A picture of this deck, of its own files or of another site, as one that pages can show. */
export async function readPicture(
  backend: Backend,
  { projectId, userId, loadsFromSites }: DrawingTicket,
  src: string,
): Promise<{ content: Uint8Array; type: string }> {
  const content = src.startsWith(ASSET_PREFIX)
    ? await backend.storage.contentOf(src.slice(ASSET_PREFIX.length), FILE_CONTEXT, projectId)
    : loadsFromSites && isNamedIn(backend, { projectId, userId }, src)
      ? await fetchPicture(src)
      : undefined;
  if (!content) throw failure("NOT_FOUND");
  try {
    const picture = sharp(content);
    const { format } = await picture.metadata();
    const type = SHOWN[format];
    return type ? { content, type } : { content: await picture.png().toBuffer(), type: "image/png" };
  } catch {
    // whatever it is, it is no picture
    throw failure("NOT_FOUND");
  }
}

/** Whether a deck names a picture: nobody fetches what it doesn't show. */
const isNamedIn = (backend: Backend, { projectId, userId }: DrawingTicket, src: string) =>
  JSON.stringify(recordFor(backend, userId, projectId).pages).includes(JSON.stringify(src));

async function fetchPicture(src: string, redirects = 0): Promise<Uint8Array | undefined> {
  if (!/^https?:/i.test(src)) return undefined;
  try {
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const response = await requestService({
      url: src,
      method: "GET",
      headers: { accept: "image/*" },
      signal,
      allowPrivate: false,
    });
    const { statusCode = 0, headers } = response;
    if (statusCode >= 300 && statusCode < 400 && headers.location && redirects < MOST_REDIRECTS) {
      response.destroy();
      return await fetchPicture(new URL(headers.location, src).href, redirects + 1);
    }
    const pieces = new Array<Buffer>();
    let size = 0;
    for await (const piece of response as AsyncIterable<Buffer>) {
      size += piece.length;
      if (size > MOST_BYTES) return void response.destroy();
      pieces.push(piece);
    }
    return statusCode === 200 ? Buffer.concat(pieces) : undefined;
  } catch {
    // the page shows that it is missing
    return undefined;
  }
}
