/*
 * Runs the storage operations on a real temporary folder filled from `FILES`, and compares sums
 * and remaining files. All sizes differ, so a wrong sum hints at the file that was sorted wrongly.
 * The person is "ann" with the environment "open" at work; "ben" and "closed" are there to show
 * where the lines are drawn.
 */
import { globSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { CLEARABLE_BUCKETS, type ClearableBucket } from "#protocol/host/storage.ts";
import { createStorageOperations } from "./operations.ts";

let dataDir: string;
const session = "host/accounts/ann/org/sessions/s1";
/** Files, each as large as its number says. */
const FILES: Record<string, number> = {
  "backend/norvane.db": 1_000,
  "backend/storage/a/file.pdf": 2_000,
  [`${session}/runs.jsonl`]: 300,
  [`${session}/subagents/x/snapshots.json`]: 40,
  [`${session}/snapshots.json`]: 50,
  "host/accounts/ann/org/sessions/s2/files/drawing.png": 60,
  // somebody's own work may be called like a cache, and so may a workspace
  [`${session}/files/Cache/notes.md`]: 70,
  "host/accounts/ann/browser/closed/Default/Cache/data_1": 500,
  "host/accounts/ann/browser/closed/Default/Cookies": 5,
  "host/accounts/ann/browser/closed/Default/Service Worker/CacheStorage/page": 6,
  "host/accounts/ann/browser/open/Default/Code Cache/js/a": 700,
  "host/accounts/ann/browser/environments.json": 8,
  "host/accounts/ben/org/sessions/s9/snapshots.json": 9,
  "host/accounts/ben/browser/closed/Default/Cache/data_1": 11,
  "host/host.log": 12,
  "host/errors.log": 13,
  "host/credentials.json": 14,
  "browser/Default/Cache/data_1": 15,
};

// Every test gets its own folder, because clearing really deletes files.
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), "norvane-storage-"));
  for (const [path, bytes] of Object.entries(FILES)) {
    mkdirSync(dirname(join(dataDir, path)), { recursive: true });
    writeFileSync(join(dataDir, path), "x".repeat(bytes));
  }
});
afterEach(() => rmSync(dataDir, { recursive: true }));

const storage = () =>
  createStorageOperations({
    dataDir,
    states: join(dataDir, "host/checkpoints"),
    person: async () => ({ accountId: "ann", openEnvironments: ["open"] }),
  });
/**
 * Paths relative to the data folder, to be compared with the keys of `FILES`; the added 1 drops
 * the separator.
 */
const files = () =>
  globSync("**", { cwd: dataDir, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(dataDir.length + 1));

test("every byte counts once, and others' things have no name", async () => {
  const { bytes, buckets, browserEnvironments, disk } = await storage().measure();
  expect(bytes).toBe(Object.values(FILES).reduce((sum, size) => sum + size, 0));
  // Conversations are 300 + 60 + 70 in two sessions. Documents count 1, since the database adds
  // bytes but no item. "other" is 8 + 9 + 11 + 14 + 15: ann's list of environments, ben's two
  // files, the credentials and the browser folder outside "host".
  expect(buckets).toEqual({
    documents: { bytes: 3_000, count: 1 },
    conversations: { bytes: 430, count: 2 },
    checkpoints: { bytes: 0, count: 0 },
    modelRequests: { bytes: 90, count: 2 },
    webCache: { bytes: 500, count: 0 },
    log: { bytes: 25, count: 2 },
    other: { bytes: 57, count: 0 },
  });
  // "closed" keeps 5 + 6 without its cache, which went to `webCache`; "open" keeps its 700 bytes
  // of cache.
  expect(browserEnvironments).toEqual({ closed: { bytes: 11, count: 0 }, open: { bytes: 700, count: 0 } });
  expect(disk?.freeBytes).toBeGreaterThan(0);
});

test.each<[ClearableBucket, string[]]>([
  ["webCache", ["host/accounts/ann/browser/closed/Default/Cache/data_1"]],
  ["modelRequests", [`${session}/snapshots.json`, `${session}/subagents/x/snapshots.json`]],
  ["log", ["host/errors.log", "host/host.log"]],
  ["checkpoints", []],
])("clearing %s takes that and nothing else, and says how much it was", async (bucket, gone) => {
  // No folder of checkpoints exists here, so clearing them frees 0 bytes. For `webCache`, the
  // caches of "open" and of ben have to survive.
  const { freedBytes } = await storage().clear(bucket);
  expect(freedBytes).toBe(gone.reduce((sum, path) => sum + FILES[path]!, 0));
  // Both sides are sorted, as the order in which the files are found doesn't matter.
  expect(files().toSorted()).toEqual(
    Object.keys(FILES)
      .filter((path) => !gone.includes(path))
      .toSorted(),
  );
});

test("what people have made can't be cleared", async () => {
  expect(CLEARABLE_BUCKETS).not.toContain("documents");
  // The cast gets a bucket past the types that they would refuse, so the check inside `clear` has
  // to throw. The count afterwards shows that it did so before removing anything.
  await expect(storage().clear("conversations" as ClearableBucket)).rejects.toThrow();
  expect(files()).toHaveLength(Object.keys(FILES).length);
});
