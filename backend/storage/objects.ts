import { createHash, randomUUID } from "node:crypto";
import { createReadStream, createWriteStream, existsSync, renameSync } from "node:fs";
import { copyFile, glob, link, mkdir, readdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream as NodeReadableStream } from "node:stream/web";

/** Where a file's content lies. Both are ids of our own making, so no name from outside becomes a path. */
export interface ObjectPlace {
  organization_id: string;
  id: string;
}

/** The contents of the stored files: one folder an organisation, one object a file. */
export function createObjects(folder: string) {
  const pathOf = (place: ObjectPlace) => join(folder, place.organization_id, place.id);
  const piecesOf = (place: ObjectPlace) => `${pathOf(place)}.pieces`;
  removeParts(folder).catch((error) => console.error("[storage] what uploads left can't be removed:", error));

  return {
    /**
     * Takes a content of exactly this size; false when it is shorter or longer. Readers never see half a
     * content. `settle` gets its SHA-256 once it is all there, and puts it in its place by `keep`, or doesn't.
     */
    write: (
      place: ObjectPlace,
      content: ReadableStream | null,
      size: number,
      settle: (sha256: string, keep: () => void) => void,
    ) => receive(pathOf(place), content, size, settle),

    /**
     * Writes one of several pieces of a content, counted from 1; answers its SHA-256, or null when it has another size.
     */
    async writePiece(
      place: ObjectPlace,
      number: number,
      content: ReadableStream | null,
      size: number,
    ): Promise<string | null> {
      let hash: string | null = null;
      await receive(join(piecesOf(place), String(number)), content, size, (sha256, keep) => {
        hash = sha256;
        keep();
      });
      return hash;
    },

    /** Makes one content of its pieces, and of them nothing else. */
    async join(
      place: ObjectPlace,
      count: number,
      size: number,
      settle: (sha256: string, keep: () => void) => void,
    ): Promise<boolean> {
      const pieces = Array.from({ length: count }, (_, index) => join(piecesOf(place), String(index + 1)));
      if (!pieces.every((path) => existsSync(path))) return false;
      const content = Readable.from(
        (async function* () {
          for (const path of pieces) yield* createReadStream(path);
        })(),
        { objectMode: false },
      );
      const isWhole = await receive(pathOf(place), Readable.toWeb(content) as ReadableStream, size, settle);
      await rm(piecesOf(place), { recursive: true, force: true });
      return isWhole;
    },

    read(place: ObjectPlace, range: { start?: number; end?: number } = {}): ReadableStream {
      return Readable.toWeb(createReadStream(pathOf(place), range)) as ReadableStream;
    },

    /** Stores the same content a second time, without taking its space twice where the disk can do that. */
    async duplicate(from: ObjectPlace, to: ObjectPlace) {
      await mkdir(dirname(pathOf(to)), { recursive: true, mode: 0o700 });
      await link(pathOf(from), pathOf(to)).catch(() => copyFile(pathOf(from), pathOf(to)));
    },

    async remove(place: ObjectPlace) {
      await rm(pathOf(place), { force: true });
      await rm(piecesOf(place), { recursive: true, force: true });
    },

    /** Forgets the contents of organisations that are gone. */
    async removeUnless(isThere: (organizationId: string) => boolean) {
      const folders = await readdir(folder).catch(() => []);
      // asked last: an organisation may be founded, and get its first file, at any moment
      for (const name of folders)
        if (!isThere(name)) await rm(join(folder, name), { recursive: true, force: true });
    },
  };
}

/** A backend that ended in the middle of an upload leaves what had come. */
async function removeParts(folder: string): Promise<void> {
  const startedAt = Date.now();
  for await (const part of glob("**/*.part", { cwd: folder })) {
    const path = join(folder, part);
    // uploads of this moment have theirs, too, and end at any time
    const found = await stat(path).catch(() => null);
    if (found && found.mtimeMs < startedAt) await rm(path, { force: true });
  }
}

async function receive(
  path: string,
  content: ReadableStream | null,
  size: number,
  settle: (sha256: string, keep: () => void) => void,
): Promise<boolean> {
  const part = `${path}.${randomUUID()}.part`;
  const hash = createHash("sha256");
  let received = 0;
  await mkdir(dirname(part), { recursive: true, mode: 0o700 });
  try {
    await pipeline(
      content ? Readable.fromWeb(content as NodeReadableStream) : Readable.from([]),
      async function* (pieces: AsyncIterable<Uint8Array>) {
        for await (const piece of pieces) {
          received += piece.length;
          if (received > size) return;
          hash.update(piece);
          yield piece;
        }
      },
      createWriteStream(part, { mode: 0o600 }),
    );
    if (received !== size) return false;
    settle(hash.digest("hex"), () => renameSync(part, path));
    return true;
  } finally {
    await rm(part, { force: true });
  }
}

export type Objects = ReturnType<typeof createObjects>;
