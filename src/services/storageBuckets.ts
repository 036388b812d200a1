/*
 * Keeps one module-wide map from id to bucket, which registration fills and the other functions
 * read. A bucket is checked and its defaults are filled in before it is stored, so readers find
 * `requiresConfirmation` and `hideFromList` set. Size, items, clearing and export look the id up
 * anew on each call and then run the bucket's own function; an unknown id and a missing function
 * fail with errors of their own.
 */
import {
  type BucketCategory,
  type BucketGroup,
  type BucketItem,
  type BucketSize,
  type ClearOptions,
  type ClearResult,
  defaultConfirmationFor,
  type ExportFile,
  type StorageBucket,
  type StoredBucket,
  validateBucket,
} from "./storage/bucket.ts";

/**
 * Everything that the pages keep on this machine, declared by the features that keep it and shown by the storage
 * manager. A feature registers when its module loads; a refused registration is logged there, and the feature
 * carries on without its entry.
 */

export {
  type BucketItem,
  type BucketSize,
  type ClearOptions,
  type ClearResult,
  type Confirmation,
  type ExportFile,
  type StorageBucket,
  type StoredBucket,
} from "./storage/bucket.ts";

class StorageManagerError extends Error {
  override name = "StorageManagerError";
}

export class BucketAlreadyRegisteredError extends StorageManagerError {
  override name = "BucketAlreadyRegisteredError";
  readonly bucketId: string;

  constructor(bucketId: string) {
    super(`[storage-manager] bucket "${bucketId}" 已注册——重复注册视为编程错误，请先 unregister 或换 id`);
    this.bucketId = bucketId;
  }
}

export class BucketNotFoundError extends StorageManagerError {
  override name = "BucketNotFoundError";
  readonly bucketId: string;

  constructor(bucketId: string) {
    super(`[storage-manager] bucket "${bucketId}" 未注册`);
    this.bucketId = bucketId;
  }
}

/**
 * The functions that a bucket may leave out. `sizeFn` is not among them, since validation refuses
 * a bucket without it.
 */
type Capability = "listFn" | "clearFn" | "exportFn";

export class BucketCapabilityMissingError extends StorageManagerError {
  override name = "BucketCapabilityMissingError";
  readonly bucketId: string;
  readonly capability: Capability;

  constructor(bucketId: string, capability: Capability) {
    super(`[storage-manager] bucket "${bucketId}" 未实现 ${capability}——该桶未声明该能力`);
    this.bucketId = bucketId;
    this.capability = capability;
  }
}

const buckets = new Map<string, StoredBucket>();

/** Adds a bucket, and answers the function that takes it out again. */
export function registerBucket(bucket: StorageBucket): () => void {
  // Both checks come before the map is touched, so a refused registration leaves it as it was.
  validateBucket(bucket);
  if (buckets.has(bucket.id)) throw new BucketAlreadyRegisteredError(bucket.id);
  // A copy: fields that the caller sets on its own object later don't reach the registry. With no
  // confirmation given, the category decides, so a `data` bucket gets `hard` and a `cache` bucket
  // `none`.
  const stored: StoredBucket = {
    ...bucket,
    requiresConfirmation: bucket.requiresConfirmation ?? defaultConfirmationFor(bucket.category),
    hideFromList: bucket.hideFromList ?? false,
  };
  buckets.set(stored.id, stored);
  return () => {
    // a bucket registered later under the same id stays
    if (buckets.get(stored.id) === stored) buckets.delete(stored.id);
  };
}

export interface BucketFilter {
  group?: BucketGroup;
  category?: BucketCategory;
  includeHidden?: boolean;
}

/** The buckets in the order of registration. */
export function listBuckets({ group, category, includeHidden = false }: BucketFilter = {}): StoredBucket[] {
  // Conditions that are given must all hold, and one left out lets every bucket pass. The array is
  // new, but its entries are the stored objects themselves.
  return [...buckets.values()].filter(
    (bucket) =>
      (!group || bucket.group === group) &&
      (!category || bucket.category === category) &&
      (includeHidden || !bucket.hideFromList),
  );
}

export const getBucket = (id: string): StoredBucket | undefined => buckets.get(id);

/**
 * Being async, it turns an unknown id into a rejected promise instead of a throw at the call.
 */
export async function getBucketSize(id: string): Promise<BucketSize> {
  return requireBucket(id).sizeFn();
}

export async function listBucketItems(id: string): Promise<BucketItem[]> {
  return capabilityOf(id, "listFn")();
}

export async function clearBucket(id: string, options: ClearOptions = {}): Promise<ClearResult> {
  return capabilityOf(id, "clearFn")(options);
}

export async function exportBucket(id: string): Promise<ExportFile> {
  return capabilityOf(id, "exportFn")();
}

function requireBucket(id: string): StoredBucket {
  const bucket = buckets.get(id);
  if (!bucket) throw new BucketNotFoundError(id);
  return bucket;
}

function capabilityOf<Name extends Capability>(id: string, name: Name): NonNullable<StoredBucket[Name]> {
  const bucket = requireBucket(id);
  const operation = bucket[name];
  if (!operation) throw new BucketCapabilityMissingError(id, name);
  // Taken off its bucket, the function would lose `this`; binding gives it the stored copy.
  return operation.bind(bucket) as NonNullable<StoredBucket[Name]>;
}
