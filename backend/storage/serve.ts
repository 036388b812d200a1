import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId } from "../core/http.ts";
import { CONTENT_PATH, type Addresses } from "./addresses.ts";
import { storageFailure } from "./failures.ts";
import type { createObjects } from "./objects.ts";
import type { FileRow } from "./schema.ts";

/** People upload what they like; opened by itself it must be able to do nothing here. */
const HARMLESS =
  "sandbox; default-src 'none'; img-src 'self' data:; media-src 'self'; style-src 'unsafe-inline'";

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
    if (c.req.header("Content-Type")?.toLowerCase() !== file.content_type) throw failure("VALIDATION_ERROR");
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
    if (!file.is_public && !addresses.allows("read", id, c.req.query())) throw failure("PERMISSION_DENIED");

    const range = rangeOf(c.req.header("Range"), file.size);
    c.header("Content-Type", file.content_type);
    c.header("Content-Security-Policy", HARMLESS);
    c.header("X-Content-Type-Options", "nosniff");
    c.header("Cross-Origin-Resource-Policy", "cross-origin");
    c.header("Cache-Control", `${file.is_public ? "public" : "private"}, max-age=86400, immutable`);
    c.header("Accept-Ranges", "bytes");
    c.header("Content-Length", String(range ? range.end - range.start + 1 : file.size));
    if (range) c.header("Content-Range", `bytes ${range.start}-${range.end}/${file.size}`);
    const content = c.req.method === "HEAD" ? null : objects.read(file, range);
    return c.newResponse(content, range ? 206 : 200);
  });
}

/** One range, as players ask for it; anything else gets the whole content. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start <= end ? { start, end } : undefined;
}
