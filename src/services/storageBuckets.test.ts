/*
 * Checks the bucket registry from outside: what registration refuses, who holds an id, what a
 * listing shows and how a missing operation fails. The registry is state shared by the whole
 * module, so the tests register through one helper that notes how to undo each registration, and a
 * hook undoes them after each test. A second helper supplies a valid data bucket, so a test names
 * just what differs from it.
 */
import { afterEach, expect, test } from "vitest";
import {
  BucketAlreadyRegisteredError,
  BucketCapabilityMissingError,
  BucketNotFoundError,
  clearBucket,
  getBucket,
  getBucketSize,
  listBuckets,
  registerBucket,
  type StorageBucket,
} from "./storageBuckets.ts";

const cleanups: (() => void)[] = [];
// splice(0) empties the list as it hands it over, so no unregistration is carried into the next
// test.
afterEach(() => cleanups.splice(0).forEach((unregister) => unregister()));

const bucket = (changes: Partial<StorageBucket> = {}) =>
  ({
    id: "docs:drafts",
    category: "data",
    group: "business-app",
    displayName: "草稿",
    description: "未同步的修改",
    sizeFn: async () => ({ bytes: 5 }),
    warnings: ["未同步的修改会丢失"],
    ...changes,
  }) as StorageBucket;

function register(changes?: Partial<StorageBucket>) {
  const unregister = registerBucket(bucket(changes));
  cleanups.push(unregister);
  return unregister;
}

// The fourth value is the id that the error must name; rows without it expect the helper's
// `docs:drafts`.
test.each<[string, object, string, string?]>([
  ["a blank id", { id: "  " }, "id", "  "],
  ["no id", { id: undefined }, "id", "<missing>"],
  ["an unknown category", { category: "toString" }, "category"],
  ["an unknown group", { group: "misc" }, "group"],
  ["no size", { sizeFn: undefined }, "sizeFn"],
  ["a list that is no function", { listFn: [] }, "listFn"],
  ["data without warnings", { warnings: undefined }, "warnings"],
  ["data with a blank warning", { warnings: ["x", " "] }, "warnings"],
  ["data cleared without a question", { requiresConfirmation: "none" }, "requiresConfirmation"],
  ["a cache that asks", { category: "cache", requiresConfirmation: "soft" }, "requiresConfirmation"],
])("refuses %s", (_, changes, field, bucketId = "docs:drafts") => {
  expect(() => register(changes)).toThrow(
    expect.objectContaining({ name: "InvalidBucketError", field, bucketId }),
  );
});

test("an id belongs to one bucket at a time, and an old unregistration leaves the new one alone", () => {
  const unregister = register();
  expect(() => register()).toThrow(BucketAlreadyRegisteredError);
  unregister();
  register({ displayName: "new" });
  // Calls the first function a second time, when the id already belongs to another stored object.
  unregister();
  expect(getBucket("docs:drafts")?.displayName).toBe("new");
});

test("lists what is not hidden, with the confirmation of its category", () => {
  register();
  register({ id: "a", category: "cache", group: "cache" });
  register({ id: "b", category: "semi-cache", hideFromList: true });
  const listed = (filter?: Parameters<typeof listBuckets>[0]) =>
    listBuckets(filter).map(({ id, requiresConfirmation }) => `${id} ${requiresConfirmation}`);
  expect(listed()).toEqual(["docs:drafts hard", "a none"]);
  // The group leaves out `a`; `b` kept the helper's group and appears because hidden buckets are
  // asked for.
  expect(listed({ includeHidden: true, group: "business-app" })).toEqual(["docs:drafts hard", "b soft"]);
});

test("operations that a bucket lacks fail by name", async () => {
  register();
  expect(await getBucketSize("docs:drafts")).toEqual({ bytes: 5 });
  await expect(clearBucket("docs:drafts", {})).rejects.toThrow(BucketCapabilityMissingError);
  await expect(clearBucket("docs:drafts", {})).rejects.toMatchObject({ capability: "clearFn" });
  await expect(getBucketSize("gone")).rejects.toThrow(BucketNotFoundError);
});
