/*
 * Streams a request body into a file piece by piece, stopping with an error above a byte limit.
 */
import { createWriteStream } from "node:fs";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import type { Context } from "hono";
import { failure } from "./failure.ts";

/** Lays a request's body down unread. */
export async function saveBody(c: Context, path: string, mostBytes: number): Promise<void> {
  if (Number(c.req.header("Content-Length") ?? 0) > mostBytes) throw failure("PAYLOAD_TOO_LARGE");
  let size = 0;
  const counting = new Transform({
    transform(piece: Buffer, _, done) {
      size += piece.length;
      // Content-Length may be missing, so the bytes that arrive count too; exactly mostBytes still
      // passes.
      done(size > mostBytes ? failure("PAYLOAD_TOO_LARGE") : null, piece);
    },
  });
  const body = c.req.raw.body as ReadableStream | null;
  // A request without a body leaves an empty file.
  await pipeline(body ? Readable.fromWeb(body) : Readable.from([]), counting, createWriteStream(path));
}
