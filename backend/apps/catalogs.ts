/*
 * Reads catalogs from folders or web addresses and hands out their entries and files. Both read
 * and load first bring the lists up to date, at most once an hour unless a refresh is asked for,
 * and then search the sources in the order they were named. A file is read within its announced
 * size, compared with its announced hash and, if small, kept in memory under that hash.
 */
import { createHash } from "node:crypto";
import { open, realpath } from "node:fs/promises";
import { isAbsolute, join, relative } from "node:path";
import { z } from "zod";
import { PACKAGE_KINDS, type PackageEntry, type PackageKind, type SourceCatalog } from "#protocol/api/app.ts";
import { failure } from "../core/failure.ts";
import { requestService } from "../core/serviceRequest.ts";
import { HOUR, SECOND } from "../core/time.ts";
import { appFailure } from "./failures.ts";

const CATALOG_FILE = "catalog.json";
const MAX_CATALOG_BYTES = 2 * 1024 * 1024;
const MAX_PACKAGE_BYTES = 200 * 1024 * 1024;
/** People wait for the first list. */
const LIST_PATIENCE_MS = 5 * SECOND;
const PATIENCE_MS = 60 * SECOND;
/** How small a file is that is kept, as texts are asked for again and again. */
const SMALL_BYTES = 256 * 1024;
/**
 * Nothing is evicted: once 200 files are kept, further ones are read anew each time. With 256 KiB
 * as the largest, that bounds the memory at 50 MiB.
 */
const MOST_KEPT = 200;

const entry = z.object({
  // becomes a folder's name on the computers of people
  id: z.string().regex(/^[a-z0-9][a-z0-9._-]{0,79}$/),
  name: z.string().trim().min(1).max(100),
  description: z.string().max(500).default(""),
  version: z.string().min(1).max(50),
  path: z.string().min(1).max(500),
  size: z.number().int().positive().max(MAX_PACKAGE_BYTES),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});
/**
 * Entries stay unknown here and are checked one by one later, so that a bad one doesn't fail the
 * file. More than 2,000 of one kind do fail it.
 */
const list = z.array(z.unknown()).max(2_000).default([]);
const file = z.object({
  name: z.string().trim().min(1).max(100).optional(),
  ...(Object.fromEntries(PACKAGE_KINDS.map((kind) => [kind, list])) as Record<PackageKind, typeof list>),
});

type Found = Record<PackageKind, (PackageEntry & { path: string })[]>;

/**
 * Both found and problem can be set: after a failed read, found still holds the last good lists.
 */
interface Source {
  /** A folder, or an address that ends in "/". */
  place: string;
  found?: Found;
  problem?: string;
}

export type Catalogs = ReturnType<typeof createCatalogs>;

/**
 * What people can take from elsewhere: lists that whoever runs the installation has named. A list that can't be read
 * leaves the last one standing, and no file counts that isn't the announced one.
 */
export function createCatalogs(places: readonly string[], now: () => number) {
  const sources = places.map((place): Source => ({ place }));
  /** Packages by their hashes. */
  const kept = new Map<string, Uint8Array>();
  // Makes the first call read the lists, whatever the clock says.
  let readAt = -Infinity;
  let reading: Promise<void> | undefined;

  return {
    async read({ refresh = false } = {}): Promise<SourceCatalog> {
      await bringLevel(refresh);
      const kinds = PACKAGE_KINDS.map((kind) => [kind, all(kind).map(({ entry }) => shownOf(entry))]);
      const failed = sources.flatMap(({ place, problem }) =>
        problem ? [{ source: place, reason: problem }] : [],
      );
      return {
        ...(Object.fromEntries(kinds) as Record<PackageKind, PackageEntry[]>),
        has_sources: sources.length > 0,
        failed,
      };
    },

    async load(kind: PackageKind, id: string): Promise<Uint8Array> {
      await bringLevel(false);
      const found = all(kind).find(({ entry }) => entry.id === id);
      if (!found) throw failure("NOT_FOUND");
      const { source, entry } = found;
      // The key is the hash, not the id, so an entry announced with a new hash misses the old
      // bytes by itself.
      const known = kept.get(entry.sha256);
      if (known) return known;
      // The announced size is the limit for reading. The cause goes to the log, and the caller
      // gets a general failure.
      const bytes = await readFrom(source.place, entry.path, entry.size).catch((error) => {
        console.error(`[backend] a package can't be read: ${kind}/${id}`, error);
        throw appFailure("PACKAGE_UNAVAILABLE");
      });
      // Comes before the bytes are kept, so that what is kept under a hash really has it.
      if (createHash("sha256").update(bytes).digest("hex") !== entry.sha256)
        throw appFailure("PACKAGE_DIFFERS");
      if (bytes.length <= SMALL_BYTES && kept.size < MOST_KEPT) kept.set(entry.sha256, bytes);
      return bytes;
    },
  };

  /** Where two have the same id, the first that was named counts. */
  function all(kind: PackageKind) {
    const offered = sources.flatMap((source) =>
      (source.found?.[kind] ?? []).map((entry) => ({ source, entry })),
    );
    return offered.filter(
      ({ entry }, index) => offered.findIndex((each) => each.entry.id === entry.id) === index,
    );
  }

  function bringLevel(isAsked: boolean): Promise<void> {
    // The finished promise stays in place, so calls within the hour wait for a read still under
    // way or go straight on. Read at 10:00, the lists serve until 10:59 and are read again at
    // 11:00.
    if (!isAsked && now() - readAt < HOUR) return reading ?? Promise.resolve();
    // Set before the read ends, so that calls arriving meanwhile join it instead of starting their
    // own. A failed read counts as well, and is tried again after an hour or on a refresh.
    readAt = now();
    reading = Promise.all(sources.map(look)).then(() => undefined);
    return reading;
  }
}

/**
 * Catches its own errors, as one rejected source would otherwise fail the Promise.all over all of
 * them.
 */
async function look(source: Source): Promise<void> {
  try {
    const bytes = await readFrom(source.place, CATALOG_FILE, MAX_CATALOG_BYTES);
    const { name = source.place, ...lists } = file.parse(JSON.parse(new TextDecoder().decode(bytes)));
    const kinds = PACKAGE_KINDS.map((kind) => [
      kind,
      // one bad entry costs nobody the others
      lists[kind].flatMap((given) => {
        const { data } = entry.safeParse(given);
        return data ? [{ ...data, source: name }] : [];
      }),
    ]);
    // Reached only when the whole file has been parsed, so a failure before it leaves the earlier
    // lists untouched.
    source.found = Object.fromEntries(kinds) as Found;
    delete source.problem;
  } catch (error) {
    source.problem = error instanceof Error ? error.message.slice(0, 300) : "unreadable";
  }
}

const shownOf = ({ id, name, description, version, size, sha256, source }: PackageEntry): PackageEntry => ({
  id,
  name,
  description,
  version,
  size,
  sha256,
  source,
});

const isAddress = (place: string) => /^https?:\/\//i.test(place);

/** Nothing beside or above the catalog, wherever its file says that something lies. */
function readFrom(place: string, path: string, maxBytes: number): Promise<Uint8Array> {
  return isAddress(place) ? readAddress(place, path, maxBytes) : readInFolder(place, path, maxBytes);
}

async function readInFolder(folder: string, path: string, maxBytes: number): Promise<Uint8Array> {
  const root = await realpath(folder);
  // Links are resolved before comparing, so a link inside the folder that leads out of it is
  // refused too. From /tmp/shelf, the path ../shelf.json gives the steps "../shelf.json" and
  // fails.
  const found = await realpath(join(root, path));
  const steps = relative(root, found);
  if (steps.startsWith("..") || isAbsolute(steps)) throw new Error("The file lies outside of the catalog.");
  const opened = await open(found);
  try {
    // Size and content are taken from the same open file, so replacing the path in between doesn't
    // matter.
    if ((await opened.stat()).size > maxBytes) throw new Error("The file is too large.");
    return await opened.readFile();
  } finally {
    await opened.close();
  }
}

async function readAddress(place: string, path: string, maxBytes: number): Promise<Uint8Array> {
  // Without the final slash, the last part of the path would be replaced: a.json against /shelf
  // gives /a.json, but against /shelf/ it gives /shelf/a.json.
  const base = new URL(place.endsWith("/") ? place : `${place}/`);
  const url = new URL(path, base);
  const isSafe = url.protocol === "https:" || ["localhost", "127.0.0.1"].includes(url.hostname);
  if (!isSafe) throw new Error("Catalogs are read by https alone.");
  // Compared after resolving, as the path may contain ".." or be a whole address of its own. The
  // slash at the end of the base keeps /shelf-old/ from passing for /shelf/.
  if (!url.href.startsWith(base.href)) throw new Error("The file lies outside of the catalog.");
  const signal = AbortSignal.timeout(path === CATALOG_FILE ? LIST_PATIENCE_MS : PATIENCE_MS);
  // its operator has named it, so that it may lie in their own network
  const answer = await requestService({
    url: url.href,
    method: "GET",
    headers: {},
    signal,
    allowPrivate: true,
  });
  const pieces = new Array<Buffer>();
  let size = 0;
  if (answer.statusCode !== 200) {
    // The body isn't going to be read, so the answer is ended here instead of being left open.
    answer.destroy();
    throw new Error(`HTTP ${answer.statusCode}`);
  }
  for await (const piece of answer) {
    pieces.push(piece as Buffer);
    size += (piece as Buffer).length;
    // Counted as pieces arrive, so an oversized answer is stopped midway and not held in memory
    // whole.
    if (size > maxBytes) throw new Error("The file is too large.");
  }
  return Buffer.concat(pieces);
}
