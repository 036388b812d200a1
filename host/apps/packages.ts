/*
 * Fetches packages that the backend's catalog announces and hands them out as files in memory.
 * `load` looks up the entry, downloads the bytes, checks their SHA-256 against the entry and only
 * then opens the archive. Callers read what the package says of itself with `readManifest`.
 */
import { createHash } from "node:crypto";
import { openArchive } from "#machine/archive.ts";
import { APP, type PackageEntry, type PackageKind } from "#protocol/api/app.ts";
import { findSamePath, isSafeSkillPath } from "#protocol/skills/files.ts";
import { HostFailure } from "../core/failure.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";

const MEGABYTE = 1024 * 1024;
/**
 * All files of a package are held in memory together, so higher limits let one load take up more.
 */
const LIMITS = { entries: 5_000, entryBytes: 64 * MEGABYTE, totalBytes: 512 * MEGABYTE };

export interface PackageFile {
  path: string;
  bytes: Uint8Array;
}

export type Packages = ReturnType<typeof createPackages>;

/** What catalogs offer, as the backend lists it. A file counts only when it is the one that was announced. */
export function createPackages(requests: Pick<OwnRequests, "call" | "download">) {
  const catalog = (userId: string, refresh = false) =>
    requests.call(userId, APP.CATALOG, { method: "GET", ...(refresh && { query: { refresh } }) });

  return {
    catalog,

    async load(
      userId: string,
      kind: PackageKind,
      id: string,
      signal?: AbortSignal,
    ): Promise<{ entry: PackageEntry; files: PackageFile[] }> {
      // Looked up again for each load, so an entry that has been withdrawn ends in `NOT_FOUND`
      // before a download.
      const entry = (await catalog(userId))[kind].find((each) => each.id === id);
      if (!entry) throw new HostFailure("NOT_FOUND", "No catalog offers this any more.");
      const bytes = await requests.download(userId, APP.PACKAGE(kind, id), signal && { signal });
      // An entry without a hash matches nothing and is refused as well.
      if (createHash("sha256").update(bytes).digest("hex") !== entry.sha256)
        throw new HostFailure("PACKAGE_DIFFERS", "The file isn't the one that the catalog announced.");
      return { entry, files: await unpack(bytes) };
    },
  };
}

/** Unpacks a package, with names that lead nowhere else, on any system. */
async function unpack(bytes: Uint8Array): Promise<PackageFile[]> {
  const archive = await openArchive(bytes, LIMITS).catch(() => {
    throw new HostFailure("DAMAGED_ARCHIVE", "The archive can't be read.");
  });
  try {
    const { names } = archive;
    // One bad path refuses the whole archive, before a file is read from it.
    const isSafe = names.every(isSafeSkillPath) && !findSamePath(names);
    if (!isSafe) throw new HostFailure("DAMAGED_ARCHIVE", "The archive has names that lead elsewhere.");
    const files = new Array<PackageFile>();
    for (const path of names) files.push({ path, bytes: (await archive.read(path))! });
    return files;
  } finally {
    // Runs after a refusal or a failed read too, so the archive doesn't stay open.
    archive.close();
  }
}

/** A JSON file at the top of a package; nothing where there is none. */
export function readManifest(files: readonly PackageFile[], name: string): unknown {
  // Only the exact path counts: `lib/app.json` is no `app.json`. A missing file gives undefined,
  // while one that isn't valid JSON throws.
  const file = files.find(({ path }) => path === name);
  try {
    return file && JSON.parse(new TextDecoder().decode(file.bytes));
  } catch {
    throw new HostFailure("DAMAGED_ARCHIVE", `${name} can't be read.`);
  }
}
