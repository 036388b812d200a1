/*
 * Walks the data folder and sums up what its files take, by kind and by browser environment.
 * `measure` gets the files from `filesBelow`, lets `kindOf` judge each by its path alone, and adds
 * its size to the total and to exactly one bucket or environment. `clear` in operations.ts relies
 * on the same two functions, so a changed rule in `kindOf` also changes what is deleted.
 */
import { lstat, readdir, statfs } from "node:fs/promises";
import { join } from "node:path";
import { type BucketUse, type DiskUse, HOST_BUCKETS, type HostBucket } from "#protocol/host/storage.ts";
import { safeName } from "../core/safeName.ts";

export interface FoundFile {
  path: string;
  /** The way to the file, from the data folder. */
  steps: string[];
  bytes: number;
}

interface Kind {
  bucket: HostBucket;
  /** What one counts in this kind of storage. */
  item?: string | undefined;
  environment?: string | undefined;
}

/** `openEnvironments` have a browser at work, which still needs what it keeps for later. */
export interface Person {
  accountId: string;
  openEnvironments: readonly string[];
}

export async function measure(dataDir: string, person: Person): Promise<DiskUse> {
  // Each bucket starts at zero, so it appears in the answer even when no file belongs to it.
  const buckets = new Map<HostBucket, Counted>(HOST_BUCKETS.map((bucket) => [bucket, counted()]));
  const environments = new Map<string, Counted>();
  const all = counted();
  for await (const { steps, bytes } of filesBelow(dataDir)) {
    const { bucket, item, environment } = kindOf(steps, person);
    add(all, bytes);
    // Files of an environment are left out of the buckets, although their kind says "other". That
    // way buckets and environments together add up to `all`.
    if (environment === undefined) {
      add(buckets.get(bucket)!, bytes, item);
      continue;
    }
    if (!environments.has(environment)) environments.set(environment, counted());
    add(environments.get(environment)!, bytes);
  }
  return {
    bytes: all.bytes,
    disk: await describeDisk(dataDir),
    buckets: Object.fromEntries([...buckets].map(([name, use]) => [name, told(use)])) as DiskUse["buckets"],
    browserEnvironments: Object.fromEntries([...environments].map(([id, use]) => [id, told(use)])),
  };
}

/** Chromium makes them anew. What pages keep to work offline isn't among them. */
const WEB_CACHES = [
  "Cache",
  "Code Cache",
  "GPUCache",
  "GrShaderCache",
  "ShaderCache",
  "GraphiteDawnCache",
  "DawnGraphiteCache",
  "DawnWebGPUCache",
  "component_crx_cache",
];

/** Where a file belongs, by its way from the data folder. Other accounts' things are nobody's to see or to clear. */
export function kindOf(steps: readonly string[], { accountId, openEnvironments }: Person): Kind {
  // "host/accounts/ann/org/sessions/s1/runs.jsonl" gives the area "host", the part "accounts", the
  // account "ann", and a rest that begins with "org".
  const [area, part = "", account, ...rest] = steps;
  if (area === "backend")
    return { bucket: "documents", item: part === "storage" ? steps.join("/") : undefined };
  if (area !== "host") return { bucket: "other" };
  // More than three steps means a file inside a folder of checkpoints, and that folder is the
  // item. A file directly in "checkpoints" is "other".
  if (part === "checkpoints" && steps.length > 3) return { bucket: "checkpoints", item: account };
  if (/^(host|errors)\.log(\.old)?$/.test(part)) return { bucket: "log", item: part };
  if (part !== "accounts" || account !== safeName(accountId)) return { bucket: "other" };
  const [organization = "", kind = "", session] = rest;
  if (organization === "browser" && rest.length > 2) {
    // The file's own name isn't compared, and folders must match exactly: "Service
    // Worker/CacheStorage/page" stays with its environment.
    const isCache = rest.slice(1, -1).some((step) => WEB_CACHES.includes(step));
    // While an environment is open its caches count as its own, which also keeps `clear` away from
    // them.
    return isCache && !openEnvironments.map(safeName).includes(kind)
      ? { bucket: "webCache" }
      : { bucket: "other", environment: kind };
  }
  if (kind !== "sessions" || session === undefined) return { bucket: "other" };
  // Each snapshots.json is an item of its own, at any depth. All other files of a session share
  // one item, so a conversation counts once however many files it has.
  return rest.at(-1) === "snapshots.json"
    ? { bucket: "modelRequests", item: rest.join("/") }
    : { bucket: "conversations", item: `${organization}/${session}` };
}

/** What vanishes meanwhile is left out, and no link is followed. */
export async function* filesBelow(folder: string, steps: string[] = []): AsyncGenerator<FoundFile> {
  const entries = await readdir(join(folder, ...steps), { withFileTypes: true }).catch(() => []);
  // A link is neither a file nor a directory in these entries, so it falls out both here and in
  // the descent below.
  const files = entries.filter((entry) => entry.isFile());
  const found = await Promise.all(
    files.map(async ({ name }) => {
      const path = join(folder, ...steps, name);
      const known = await lstat(path).catch(() => null);
      return known ? [{ path, steps: [...steps, name], bytes: known.size }] : [];
    }),
  );
  // A folder's files are all measured before the first is yielded, so `clear` can remove each one
  // while the walk goes on.
  yield* found.flat();
  for (const entry of entries) if (entry.isDirectory()) yield* filesBelow(folder, [...steps, entry.name]);
}

async function describeDisk(folder: string): Promise<DiskUse["disk"]> {
  const disk = await statfs(folder).catch(() => null);
  // `bavail` leaves out blocks reserved for the system, so this is the room a normal user has.
  return disk && { freeBytes: disk.bavail * disk.bsize, totalBytes: disk.blocks * disk.bsize };
}

interface Counted {
  bytes: number;
  items: Set<string>;
}

const counted = (): Counted => ({ bytes: 0, items: new Set() });

function add(use: Counted, bytes: number, item?: string) {
  use.bytes += bytes;
  if (item !== undefined) use.items.add(item);
}

const told = ({ bytes, items }: Counted): BucketUse => ({ bytes, count: items.size });
