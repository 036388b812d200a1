/** What Norvane keeps on this computer. */
export interface StorageManagerOperations {
  /** Looks through the whole data folder for what takes room there. */
  measure(): Promise<DiskUse>;
  /** Clears storage, only what nobody has written or made. Answers what that brought. */
  clear(bucket: ClearableBucket): Promise<{ freedBytes: number }>;
}

export interface DiskUse {
  /** How much Norvane keeps in all, whoever uses it on this computer. */
  bytes: number;
  /** Where the data folder lies; null where the system doesn't say. */
  disk: { freeBytes: number; totalBytes: number } | null;
  buckets: Record<HostBucket, BucketUse>;
  /** The person's own, by the ids of their environments. */
  browserEnvironments: Record<string, BucketUse>;
}

export interface BucketUse {
  bytes: number;
  /** How many there are of what one counts there: conversations, folders, files. */
  count: number;
}

export const HOST_BUCKETS = [
  /** Documents, tables and files, as the local backend keeps them. */
  "documents",
  "conversations",
  /** Earlier states of the folders in which agents work. */
  "checkpoints",
  /** What models were sent, in installations of developers. */
  "modelRequests",
  /** Pieces of web pages that come again from the web. */
  "webCache",
  "log",
  /** Whatever else is in the data folder. */
  "other",
] as const;
export type HostBucket = (typeof HOST_BUCKETS)[number];

export const CLEARABLE_BUCKETS = ["checkpoints", "modelRequests", "webCache", "log"] as const;
export type ClearableBucket = (typeof CLEARABLE_BUCKETS)[number];
