/*
 * Registers the upload and download routes for file contents, where the query of the address is
 * the permission and no session is asked for. A PUT streams its body into the object store and
 * records the hash, but leaves the file unconfirmed. A GET answers only once confirmed_at is set,
 * so the two routes never serve the same row in the same state.
 */
import { HARMLESS, lengthHeaders, rangeOf } from "#machine/servedFile.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId } from "../core/http.ts";
import { CONTENT_PATH, type Addresses } from "./addresses.ts";
import { storageFailure } from "./failures.ts";
import type { createObjects } from "./objects.ts";
import type { FileRow } from "./schema.ts";

/** The contents themselves, beside the API: whoever holds the right address gets them, without signing in. */
export function serveContents(
  { app, db }: Backend,
  objects: ReturnType<typeof createObjects>,
  addresses: Addresses,
) {
  const find = (id: string) => db.get<FileRow>`SELECT * FROM files WHERE id = ${id}`;

  app.put(CONTENT_PATH, async (c) => {
    const id = pathId(c, "id");
    const file = find(id);
    if (!file || file.confirmed_at || !addresses.allows("upload", id, c.req.query()))
      throw failure("PERMISSION_DENIED");
    // The comparison is exact apart from case: a header of "text/plain; charset=utf-8" doesn't
    // match a stored "text/plain".
    if (c.req.header("Content-Type")?.toLowerCase() !== file.content_type) throw failure("VALIDATION_ERROR");
    // The row in `file` was read before the body arrived, so the callback looks it up again.
    // Throwing there comes before keep() and leaves the recorded hash as it was.
    const isComplete = await objects.write(file, c.req.raw.body, file.size, (sha256, keep) => {
      // another transfer to this address may have been confirmed meanwhile
      if (find(id)?.confirmed_at) throw failure("PERMISSION_DENIED");
      keep();
      db.run`UPDATE files SET sha256 = ${sha256} WHERE id = ${id}`;
    });
    if (!isComplete) throw storageFailure("UPLOAD_INCOMPLETE");
    return answer(c);
  });

  app.get(CONTENT_PATH, (c) => {
    const id = pathId(c, "id");
    const file = find(id);
    if (!file?.confirmed_at) throw failure("NOT_FOUND");
    if (!addresses.allowsToRead(file, c.req.query())) throw failure("PERMISSION_DENIED");

    const range = rangeOf(c.req.header("Range"), file.size);
    c.header("Content-Type", file.content_type);
    const headers = { ...HARMLESS, ...lengthHeaders(file.size, range) };
    for (const [name, value] of Object.entries(headers)) c.header(name, value);
    // Confirmed contents take no further PUT, so a cache may hold them for a day without asking
    // again.
    c.header("Cache-Control", `${file.is_public ? "public" : "private"}, max-age=86400, immutable`);
    const content = c.req.method === "HEAD" ? null : objects.read(file, range);
    return c.newResponse(content, range ? 206 : 200);
  });
}
