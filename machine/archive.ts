import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { finished } from "node:stream/promises";
import { type Entry, fromBufferPromise, openPromise } from "yauzl";

const MEGABYTE = 1024 * 1024;

/** What an honest office file never reaches, unpacked. */
const LIMITS = { entries: 10_000, entryBytes: 64 * MEGABYTE, totalBytes: 2048 * MEGABYTE };

/** A file that somebody gave us can't be unpacked, or would fill memory or disk. */
export class ArchiveFailure extends Error {
  readonly code: "DAMAGED" | "TOO_LARGE";
  constructor(code: ArchiveFailure["code"], cause?: unknown) {
    super(`The archive can't be read: ${code}`, { cause });
    this.code = code;
  }
}

/**
 * A zip file, as office files are, given by its path or its bytes. No entry gives more than it announced, and all
 * together keep to the limits. Its names are only names: none of them becomes a path.
 */
export async function openArchive(source: string | Uint8Array, limits: Partial<typeof LIMITS> = {}) {
  const { entries: maxEntries, entryBytes, totalBytes } = { ...LIMITS, ...limits };
  const options = { autoClose: false, lazyEntries: true };
  const file = await (
    typeof source === "string"
      ? openPromise(source, options)
      : fromBufferPromise(Buffer.from(source.buffer, source.byteOffset, source.byteLength), options)
  ).catch(fail);
  const entries = await readEntries().catch((error) => {
    file.close();
    throw error;
  });

  const archive = {
    names: [...entries.keys()],

    /** Reads an entry; null when there is no such one. */
    async stream(name: string): Promise<Readable | null> {
      const entry = entries.get(name);
      return entry ? await file.openReadStreamPromise(entry).catch(fail) : null;
    },

    async read(name: string): Promise<Uint8Array | null> {
      const stream = await archive.stream(name);
      return stream && (await buffer(stream).catch(fail));
    },

    /** Unpacks all of it once and keeps nothing: before a library gets the file that believes what is announced. */
    async verify() {
      for (const name of archive.names) {
        const stream = (await archive.stream(name))!;
        await finished(stream.resume()).catch(fail);
      }
    },

    close: () => file.close(),
  };
  return archive;

  async function readEntries() {
    const found = new Map<string, Entry>();
    let total = 0;
    try {
      for await (const entry of file.eachEntry()) {
        total += entry.uncompressedSize;
        if (found.size >= maxEntries || entry.uncompressedSize > entryBytes || total > totalBytes)
          throw new ArchiveFailure("TOO_LARGE");
        if (!entry.fileName.endsWith("/")) found.set(entry.fileName, entry);
      }
    } catch (error) {
      fail(error);
    }
    return found;
  }
}

export type Archive = Awaited<ReturnType<typeof openArchive>>;

function fail(error: unknown): never {
  throw error instanceof ArchiveFailure ? error : new ArchiveFailure("DAMAGED", error);
}
