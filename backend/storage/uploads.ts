/*
 * Adds to the shared storage desk the ways to take an upload, whole or in pieces. A whole file
 * goes from expectWhole through its address to confirm. For one in pieces, expect gives an address
 * for each, the route or takePiece stores them, and putTogether joins and confirms. In the row,
 * sha256 says that the content is here and confirmed_at that the file is finished, and the steps
 * go by these two.
 */
import type { StoredFileRecord } from "#protocol/api/storage.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId } from "../core/http.ts";
import type { NewUpload, UploadInPieces } from "../core/storageDesk.ts";
import { SECOND } from "../core/time.ts";
import type { Addresses } from "./addresses.ts";
import { storageFailure } from "./failures.ts";
import { type Files, UPLOAD_WINDOW } from "./files.ts";
import type { Objects } from "./objects.ts";
import type { FileRow } from "./schema.ts";

const PIECE_SIZE = 8 * 1024 * 1024;
const PIECE_PATH = "/files/parts/:id/:number";

/** Files on their way here. Large ones come in pieces, of which each can be sent again by itself. */
export function uploads(backend: Backend, files: Files, addresses: Addresses, objects: Objects) {
  const { app, db, storage, now } = backend;
  // 20 MiB make ceil(2.5) = 3 pieces. An empty file still has one, so that there is something to
  // send and join.
  const countOf = ({ size }: Pick<FileRow, "size">) => Math.max(1, Math.ceil(size / PIECE_SIZE));

  // The joins under way, by file id. An entry goes when its join ends, also when it fails, so a
  // later call can try again.
  const joining = new Map<string, Promise<StoredFileRecord>>();

  app.put(PIECE_PATH, async (c) => {
    const [id, number] = [pathId(c, "id"), Number(pathId(c, "number"))];
    // The number is part of what the address allows, so the address of piece 2 can't be used to
    // write piece 3.
    if (!addresses.allows("upload", `${id}/${number}`, c.req.query())) throw failure("PERMISSION_DENIED");
    const etag = await take(files.find(id), number, c.req.raw.body);
    c.header("ETag", `"${etag}"`);
    return answer(c);
  });

  const announce = ({ context, contextId, ...file }: NewUpload) =>
    files.announce({ ...file, context_type: context, context_id: contextId }).row;

  Object.assign(storage, {
    expectWhole(file) {
      const row = announce(file);
      return {
        file_id: row.id,
        address: addresses.toUpload(row, now() + UPLOAD_WINDOW),
        expires_in: UPLOAD_WINDOW / SECOND,
      };
    },

    confirm(fileId, userId) {
      const file = ownUpload(fileId, userId);
      if (!file.sha256) throw storageFailure("UPLOAD_INCOMPLETE");
      return files.confirm(file);
    },

    expect(file): UploadInPieces {
      const row = announce(file);
      const numbers = Array.from({ length: countOf(row) }, (_, index) => index + 1);
      return {
        file_id: row.id,
        piece_size: PIECE_SIZE,
        pieces: numbers.map((number) => addresses.toUploadPiece(row.id, number, now() + UPLOAD_WINDOW)),
      };
    },

    takePiece: (fileId, userId, number, content) => take(ownUpload(fileId, userId), number, content),

    putTogether(fileId, userId) {
      const file = ownUpload(fileId, userId);
      // A hash without confirmation can be left by a crash after joining. The pieces may be gone
      // by then, so the file is confirmed without another join.
      if (file.sha256) return Promise.resolve(files.confirm(file));
      // asked again while it is at work
      const joined = joining.get(fileId) ?? join(file).finally(() => joining.delete(fileId));
      joining.set(fileId, joined);
      return joined;
    },
  } satisfies Partial<typeof storage>);

  async function join(file: FileRow): Promise<StoredFileRecord> {
    const isWhole = await objects.join(file, countOf(file), file.size, (sha256, keep) => {
      // files.confirm below gets this same object rather than a fresh row, so the hash has to be
      // set here as well as in the database.
      file.sha256 = sha256;
      keep();
      // the pieces go now, and a crash may come before it is confirmed
      db.run`UPDATE files SET sha256 = ${sha256} WHERE id = ${file.id}`;
    });
    if (!isWhole) throw storageFailure("UPLOAD_INCOMPLETE");
    return files.confirm(file);
  }

  async function take(file: FileRow | undefined, number: number, content: ReadableStream | null) {
    if (!file || file.confirmed_at) throw failure("PERMISSION_DENIED");
    const count = countOf(file);
    // Written as a negation so that NaN, from a path that holds no number, is refused too.
    if (!(number >= 1 && number <= count)) throw failure("VALIDATION_ERROR");
    // Only the last piece may be shorter: of 20 MiB the first two have 8 and the third 20 - 16 =
    // 4. At exactly 16 MiB the second is full.
    const size = number < count ? PIECE_SIZE : file.size - PIECE_SIZE * (count - 1);
    const etag = await objects.writePiece(file, number, content, size);
    if (etag === null) throw storageFailure("UPLOAD_INCOMPLETE");
    return etag;
  }

  function ownUpload(fileId: string, userId: string): FileRow {
    const file = files.find(fileId);
    // An unknown id and somebody else's file get the same answer.
    if (file?.user_id !== userId) throw storageFailure("UPLOAD_NOT_FOUND");
    return file;
  }
}
