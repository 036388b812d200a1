import { createWriteStream } from "node:fs";
import { join } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import type { Context } from "hono";
import { failure } from "../../core/failure.ts";
import { askThread } from "./askThread.ts";
import type { UnpackedRequest } from "./reading/unpackRequest.ts";

const MOST_BYTES = 150 * 1024 * 1024;

export interface ReceivedFile extends UnpackedRequest {
  path: string;
}

/** Lays a request's body down unread, and has a thread take it apart: parsing it here would hold everybody up. */
export async function receiveRequest(c: Context, folder: string): Promise<ReceivedFile> {
  const [path, filePath] = [join(folder, "request"), join(folder, "file")];
  await saveBody(c, path);
  const contentType = c.req.header("Content-Type") ?? "";
  const unpacked = await askThread("unpack", { path, contentType, filePath }, c.req.raw.signal);
  return { ...unpacked, path: filePath };
}

/** A body that is the file itself. */
export async function receiveFile(c: Context, folder: string): Promise<string> {
  const path = join(folder, "file");
  await saveBody(c, path);
  return path;
}

async function saveBody(c: Context, path: string) {
  if (Number(c.req.header("Content-Length") ?? 0) > MOST_BYTES) throw failure("PAYLOAD_TOO_LARGE");
  let size = 0;
  const counting = new Transform({
    transform(piece: Buffer, _, done) {
      size += piece.length;
      done(size > MOST_BYTES ? failure("PAYLOAD_TOO_LARGE") : null, piece);
    },
  });
  const body = c.req.raw.body as ReadableStream | null;
  await pipeline(body ? Readable.fromWeb(body) : Readable.from([]), counting, createWriteStream(path));
}
