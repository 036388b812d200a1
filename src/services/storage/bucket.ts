/** What a feature tells of the data it keeps on this machine. */
export interface StorageBucket {
  /** A feature prefix and a name, such as "browser:bookmarks"; unique within the page. */
  id: string;
  category: BucketCategory;
  group: BucketGroup;
  displayName: string;
  /** What the bucket holds, in one sentence for the user. */
  description: string;
  sizeFn: () => Promise<BucketSize>;
  listFn?: () => Promise<BucketItem[]>;
  clearFn?: (options: ClearOptions) => Promise<ClearResult>;
  exportFn?: () => Promise<ExportFile>;
  /** How strongly a clearing is confirmed; by default as its category asks. */
  requiresConfirmation?: Confirmation;
  /** What is lost by clearing; required for "data". */
  warnings?: readonly string[];
  /** Whether listings leave the bucket out unless asked for it. */
  hideFromList?: boolean;
}

/** "cache" comes back by itself, "semi-cache" at some cost, "data" never. */
export type BucketCategory = "cache" | "semi-cache" | "data";
export type BucketGroup = (typeof GROUPS)[number];
export type Confirmation = "none" | "soft" | "hard";

export type StoredBucket = StorageBucket &
  Required<Pick<StorageBucket, "requiresConfirmation" | "hideFromList">>;

export interface BucketSize {
  bytes: number;
  itemCount?: number;
}

export interface BucketItem {
  id: string;
  label?: string;
  bytes?: number;
  metadata?: Record<string, unknown>;
}

export interface ClearOptions {
  /** The ids of the only items to clear; absent or empty means all. */
  itemIds?: string[];
  /** Whether to report only what would be cleared. */
  dryRun?: boolean;
}

export interface ClearResult {
  clearedItemCount: number;
  freedBytes: number;
}

export interface ExportFile {
  filename: string;
  data: string | Blob | Uint8Array;
  mimeType: string;
}

class InvalidBucketError extends Error {
  override name = "InvalidBucketError";
  readonly bucketId: string;
  readonly field: string;

  constructor(bucketId: string, field: string, reason: string) {
    super(`[storage-manager] invalid bucket "${bucketId}": field "${field}" — ${reason}`);
    this.bucketId = bucketId;
    this.field = field;
  }
}

const GROUPS = [
  "login",
  "conversation",
  "checkpoint",
  "business-app",
  "browser",
  "media",
  "cache",
  "system",
] as const;

const CONFIRMATION_BY_CATEGORY: Record<BucketCategory, Confirmation> = {
  cache: "none",
  "semi-cache": "soft",
  data: "hard",
};

export function defaultConfirmationFor(category: BucketCategory): Confirmation {
  return CONFIRMATION_BY_CATEGORY[category];
}

/** Raises `InvalidBucketError` for the first thing that is wrong with a definition. */
export function validateBucket(bucket: StorageBucket): void {
  if (typeof bucket !== "object" || bucket === null)
    throw new InvalidBucketError("<unknown>", "<root>", "bucket 必须是对象");

  const refuse = (field: keyof StorageBucket, reason: string): never => {
    throw new InvalidBucketError(String(bucket.id ?? "<missing>"), field, reason);
  };
  const { category, group, requiresConfirmation: given } = bucket;

  if (!isFilledText(bucket.id)) refuse("id", "id 必须是非空字符串");
  if (!Object.hasOwn(CONFIRMATION_BY_CATEGORY, category))
    refuse("category", `category 必须是 'cache' | 'semi-cache' | 'data'，收到 ${JSON.stringify(category)}`);
  if (!GROUPS.includes(group))
    refuse("group", `group 必须是 8 个预定义分组之一，收到 ${JSON.stringify(group)}`);
  if (!isFilledText(bucket.displayName))
    refuse("displayName", "displayName 必须是非空字符串（用户看的中文名）");
  if (!isFilledText(bucket.description))
    refuse("description", "description 必须是非空字符串（一句话用户级说明）");
  if (typeof bucket.sizeFn !== "function")
    refuse("sizeFn", "sizeFn 必填，签名 () => Promise<{ bytes; itemCount? }>");
  for (const field of ["listFn", "clearFn", "exportFn"] as const)
    if (bucket[field] !== undefined && typeof bucket[field] !== "function")
      refuse(field, `${field} 必须是函数或 undefined`);
  if (given !== undefined && !["none", "soft", "hard"].includes(given))
    refuse(
      "requiresConfirmation",
      `requiresConfirmation 必须是 'none' | 'soft' | 'hard'，收到 ${JSON.stringify(given)}`,
    );
  checkWarnings(bucket, refuse);
  checkConfirmation(category, given ?? defaultConfirmationFor(category), refuse);
}

type Refuse = (field: keyof StorageBucket, reason: string) => never;

function checkWarnings({ category, warnings }: StorageBucket, refuse: Refuse): void {
  if (category === "data") {
    if (!Array.isArray(warnings) || warnings.length === 0 || !warnings.every(isFilledText))
      refuse("warnings", "data 类 bucket 必须提供非空 warnings 数组（描述清后会丢什么）");
  } else if (
    warnings !== undefined &&
    !(Array.isArray(warnings) && warnings.every((text) => typeof text === "string"))
  )
    refuse("warnings", "warnings 必须是字符串数组");
}

function checkConfirmation(category: BucketCategory, level: Confirmation, refuse: Refuse): void {
  if (category === "cache" && level !== "none")
    refuse(
      "requiresConfirmation",
      `cache 类必须 requiresConfirmation === 'none'（一键清，无确认），收到 '${level}'`,
    );
  if (category === "semi-cache" && level !== "soft")
    refuse("requiresConfirmation", `semi-cache 类必须 requiresConfirmation === 'soft'，收到 '${level}'`);
  if (category === "data" && level === "none")
    refuse("requiresConfirmation", "data 类不允许 requiresConfirmation === 'none'，必须 'soft' 或 'hard'");
}

const isFilledText = (value: unknown) => typeof value === "string" && value.trim() !== "";
